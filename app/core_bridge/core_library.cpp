/*
 * Copies a text of the core before releasing it, so its memory is given back even when the bytes
 * are no UTF-8.
 */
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
    return bytes ? decodeUtf8(*bytes) : std::nullopt;
}

} // namespace vossik
