// The outbound of the tarrick protocol and the checks of its key material; all fail with a FormatError.
#pragma once

#include "proxy_config/server_node.h"

namespace vossik {

Json buildTarrickOutbound(const ServerNode& node);

// 64 lower-case hexadecimal digits.
QString tarrickPublicKeyHex(const Json& tls);
// 1 to 16 lower-case hexadecimal digits.
std::optional<QString> tarrickShortIdHex(const Json& tls);
QStringList tarrickTransportPref(const Json* value);

// Base64 of either alphabet, with or without padding, as lower-case hexadecimal.
QString base64UrlToHex(const QString& text);

} // namespace vossik
