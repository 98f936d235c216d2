#include "identity/installation_identifier.h"

#include "base/text.h"
#include "foundation/crypto.h"
#include "foundation/identifiers.h"

#include <algorithm>

namespace vossik {

namespace {

QString withoutControls(const QString& text) {
    QString clean;
    std::ranges::copy_if(text, std::back_inserter(clean),
                         [](QChar character) { return character >= u' ' && character != u'\x7F'; });
    return trimmed(clean);
}

} // namespace

InstallationIdentifier::InstallationIdentifier(SecureStorageService& storage, RandomSource& random,
                                               ReadMachineIds readMachineIds, LogLine log)
    : m_storage(storage)
    , m_random(random)
    , m_readMachineIds(std::move(readMachineIds))
    , m_log(std::move(log)) {}

Task<QString> InstallationIdentifier::get() {
    if (m_current.isEmpty())
        m_current = co_await m_reading.run([this] { return readOrMake(); });
    co_return m_current;
}

Task<QString> InstallationIdentifier::readOrMake() {
    const QString stored = (co_await m_storage.read(storedNames::deviceId)).value_or(QString());
    QString identifier = withoutControls(stored);
    if (identifier.isEmpty())
        identifier = co_await make();
    else if (identifier != stored)
        m_log(QStringLiteral("[DeviceManager] Cleaned deviceId"));
    if (identifier != stored)
        co_await m_storage.write(storedNames::deviceId, identifier);
    co_return identifier;
}

Task<QString> InstallationIdentifier::make() {
    MachineIds machine = co_await m_readMachineIds();
    if (isPlaceholderHardwareUuid(machine.firmwareUuid)) {
        m_log(QStringLiteral("[DeviceManager] Ignoring placeholder hardware UUID for device id"));
        machine.firmwareUuid.clear();
    }
    if (machine.firmwareUuid.isEmpty() && machine.machineIdHash.isEmpty())
        co_return randomUuid(m_random);
    const QString parts = machine.firmwareUuid + u':' + machine.machineIdHash;
    co_return CryptoService::sha256Text(parts.toUtf8());
}

bool isPlaceholderHardwareUuid(QStringView uuid) {
    const QString text = trimmed(uuid).toUpper();
    if (text == u"03000200-0400-0500-0006-000700080009" || text == u"00020003-0004-0005-0006-000700080009")
        return true;
    const QString digits = QString(text).remove(u'-');
    return digits == QString(32, u'0') || digits == QString(32, u'F');
}

} // namespace vossik
