// Short ways to write down nodes in tests.
#pragma once

#include "base/error.h"
#include "proxy_config/server_node.h"

namespace vossik {

inline Json json(const QString& text) {
    return parseJsonOrThrow(text.toUtf8());
}

// A node "N" at h:443 with the credential "secret".
inline ServerNode makeNode(const QString& type, const QString& settings = QStringLiteral("{}"),
                           const std::optional<QString>& network = {}) {
    return ServerNode({.name = QStringLiteral("N"),
                       .server = QStringLiteral("h"),
                       .port = 443,
                       .type = type,
                       .credential = QStringLiteral("secret"),
                       .network = network,
                       .settings = json(settings)});
}

// What the call fails with, or nothing.
template <class F>
QString failureOf(F&& call) {
    try {
        call();
    } catch (const std::exception&) {
        return errorText(std::current_exception());
    }
    return {};
}

} // namespace vossik
