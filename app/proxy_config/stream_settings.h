// The blocks of an outbound that tell the core over which transport and security layer to carry it.
#pragma once

#include "proxy_config/server_node.h"

namespace vossik {

// The transport settings of a node; reading fails with a TypeError when one that must be a text is not.
struct TransportSettings {
    explicit TransportSettings(const Json& settings);

    std::optional<QString> host;
    std::optional<QString> path;
    std::optional<QString> serviceName;
    std::optional<QString> mode;
    std::optional<bool> multiMode;
    const Json* headers;
};

// The transport, "tcp" when the node names none.
QString networkOf(const ServerNode& node);
// Writes the block of a transport other than plain TCP.
void putTransport(Json& stream, const QString& network, const TransportSettings& transport);

// What the setting "security" asks for, in lower case. "xtls", an older name, is "tls".
QString wantedSecurity(const Json& settings);
// Whether the setting "tls" asks for it, as a flag or in words.
bool isTlsWanted(const Json& settings);
// Whether the node asks for the server's certificate to go unchecked.
bool isInsecure(const Json& settings);

struct TlsInputs {
    std::optional<std::int64_t> handshakeRace;
    std::optional<QString> serverName;
    bool insecure = false;
    std::optional<QStringList> alpn;
    std::optional<QString> fingerprint;
};

// None when there is nothing to say.
std::optional<Json> tlsSettings(const TlsInputs& inputs);

// A FormatError when the node has no public key to check the server by.
void requireRealityPublicKey(const ServerNode& node, const QString& protocol);
Json realitySettings(const Json& settings, const std::optional<QString>& serverName,
                     const std::optional<QStringList>& alpn);

// "reality" or "tls" with its block, for the protocols that never go without either.
void putSecurity(Json& stream, const ServerNode& node, const QString& protocol);

} // namespace vossik
