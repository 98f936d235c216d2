#include "base/machine.h"

#include "base/async/flow.h"
#include "base/async/worker.h"

#include <QSysInfo>

namespace vossik {

using namespace std::chrono_literals;

QString operatingSystemVersion(); // of the system's own file

Task<MachineFacts> readMachineFacts(Clock& clock, LogLine log) {
    MachineFacts facts;
#ifdef Q_OS_WIN
    facts.operatingSystem = QStringLiteral("windows");
#else
    facts.operatingSystem = QStringLiteral("linux");
#endif
    facts.operatingSystemVersion = operatingSystemVersion();
    facts.hostName = QSysInfo::machineHostName();
    facts.profileFolder = qEnvironmentVariable("USERPROFILE");
    if (facts.profileFolder.isEmpty())
        facts.profileFolder = qEnvironmentVariable("HOME");
    facts.systemId = QString::fromLatin1(QSysInfo::machineUniqueId());
    const std::optional<QByteArray> table =
        co_await waitAtMost(clock, onWorker([] { return smbiosTable(); }), 3s);
    if (table)
        facts.firmwareUuid = readSmbiosUuid(*table, log);
    co_return facts;
}

QString readSmbiosUuid(QByteArrayView table, const LogLine& log) {
    constexpr qsizetype header = 8;
    constexpr qsizetype uuidOffset = 8;
    constexpr qsizetype uuidSize = 16;
    constexpr int systemInformation = 1;
    constexpr int endOfTable = 127;
    const auto at = [table](qsizetype i) { return static_cast<std::uint8_t>(table[i]); };
    if (table.size() < header + 4)
        return {};
    if (at(1) < 2 || (at(1) == 2 && at(2) < 6)) {
        log(QStringLiteral(
                "[SmbiosUuid] pre-2.6 SMBIOS version %1.%2; UUID formatting assumes 2.6+ byte order")
                .arg(at(1))
                .arg(at(2)));
    }
    for (qsizetype start = header; start + 4 <= table.size();) {
        const int type = at(start);
        const qsizetype length = at(start + 1);
        if (type == endOfTable || length < 4 || start + length > table.size())
            return {};
        if (type == systemInformation && length >= uuidOffset + uuidSize + 1) {
            const QByteArray uuid = table.sliced(start + uuidOffset, uuidSize).toByteArray();
            if (uuid == QByteArray(uuidSize, '\0') || uuid == QByteArray(uuidSize, '\xFF'))
                return {};
            // The first three groups are stored with their lowest byte first.
            QString text;
            for (const int i : {3, 2, 1, 0, -1, 5, 4, -1, 7, 6, -1, 8, 9, -1, 10, 11, 12, 13, 14, 15})
                text += i < 0 ? QStringLiteral("-") : QString::fromLatin1(uuid.mid(i, 1).toHex().toUpper());
            return text;
        }
        const qsizetype end = table.indexOf(QByteArrayView("\0\0", 2), start + length);
        if (end < 0)
            return {};
        start = end + 2;
    }
    return {};
}

} // namespace vossik
