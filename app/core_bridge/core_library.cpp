#include "core_bridge/core_library.h"

#include "base/text.h"

namespace vossik {

std::optional<QByteArray> takeBytes(char* text, void (*release)(char*)) {
    if (!text)
        return std::nullopt;
    const QByteArray copy(text);
    release(text);
    return copy;
}

std::optional<QString> takeText(char* text, void (*release)(char*)) {
    const std::optional<QByteArray> bytes = takeBytes(text, release);
    if (!bytes)
        return std::nullopt;
    const std::optional<QString> decoded = decodeUtf8(*bytes);
    if (!decoded)
        throw FormatError(QStringLiteral("a text of the core is not UTF-8"));
    return decoded;
}

} // namespace vossik
