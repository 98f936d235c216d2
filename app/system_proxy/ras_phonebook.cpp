#include "system_proxy/ras_phonebook.h"

#include "foundation/failures.h"

#include <cstring>

namespace vossik {

QStringList rasEntryNames(const RasEnumeration& enumerate) {
    constexpr std::uint32_t bufferTooSmall = 603;
    constexpr std::uint32_t largestBuffer = 4 * 1024 * 1024;
    // RASENTRYNAMEW: its size, the name, flags and the phone book's path.
    constexpr std::uint32_t recordSize = 1048, nameOffset = 4, nameUnits = 257;

    std::uint32_t bytes = 0, count = 0;
    std::uint32_t result = enumerate(nullptr, &bytes, &count);
    for (int attempt = 0; attempt < 3; ++attempt) {
        if (result == 0 && count == 0)
            return {};
        if ((result != 0 && result != bufferTooSmall) || bytes == 0 || bytes > largestBuffer)
            throw WindowsWinInetException(QStringLiteral("RAS enumeration failed: %1").arg(result));
        const std::uint32_t records = (bytes + recordSize - 1) / recordSize;
        QByteArray buffer(qsizetype(records) * recordSize, 0);
        bytes = std::uint32_t(buffer.size());
        std::memcpy(buffer.data(), &recordSize, sizeof recordSize);
        result = enumerate(buffer.data(), &bytes, &count);
        if (result != 0)
            continue;
        if (count > records)
            throw WindowsWinInetException(QStringLiteral("Invalid RAS count"));
        QStringList names;
        for (std::uint32_t i = 0; i < count; ++i) {
            char16_t name[nameUnits + 1] = {};
            std::memcpy(name, buffer.constData() + i * recordSize + nameOffset, 2 * nameUnits);
            if (const QString text = QString::fromUtf16(name); !text.isEmpty() && !names.contains(text))
                names += text;
        }
        return names;
    }
    throw WindowsWinInetException(QStringLiteral("RAS entries changed repeatedly during read"));
}

} // namespace vossik
