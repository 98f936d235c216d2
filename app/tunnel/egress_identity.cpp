#include "tunnel/egress_identity.h"

#include "base/text.h"
#include "foundation/crypto.h"

#include <QRegularExpression>

namespace vossik {

namespace {

QString joined(const QStringList& parts) {
    return parts.join(QChar(0));
}

QString digest(const QString& text) {
    return CryptoService::sha256Text(text.toUtf8());
}

QString keyedDigest(const QString& key, const char* label, const QString& value) {
    return QString::fromLatin1(
        CryptoService::hmacSha256(joined({QString::fromLatin1(label), value}).toUtf8(), key.toUtf8())
            .toHex());
}

// Of VMess and VLESS nodes "id" often holds the account's own credential, which all of them share.
std::optional<QString> panelId(const ServerNode& node, const char* name) {
    std::optional<QString> id = readOptionalText(member(node.settings(), name));
    if (id && QLatin1StringView(name) == QLatin1StringView("id") &&
        *id == trimmed(node.credential().value_or(QString())))
        return std::nullopt;
    return id;
}

QString fingerprint(const ServerNode& node) {
    try {
        return node.identityKey();
    } catch (const std::exception&) {
        // A node that the core cannot take has a reference all the same.
        return jsonText({{"protocol", node.type()},
                         {"address", node.server()},
                         {"port", node.port()},
                         {"uuid", node.credential().value_or(QString())},
                         {"raw", node.settings()}});
    }
}

} // namespace

std::optional<EgressScope> deriveEgressScope(const std::optional<QString>& accountDigest,
                                             const QString& airportId, const QString& deviceId) {
    const QString key = trimmed(deviceId);
    const QString account = trimmed(accountDigest.value_or(QString()));
    const QString airport = trimmed(airportId);
    if (key.isEmpty() || account.isEmpty() || airport.isEmpty())
        return std::nullopt;
    EgressScope scope{
        .installationKey = key,
        .accountScope = keyedDigest(key, "tolvenar-egress-account-scope-v1", account),
        .airportScope = keyedDigest(key, "tolvenar-egress-airport-scope-v1", airport),
        .scopeId = {},
    };
    const QString installation =
        keyedDigest(key, "tolvenar-egress-installation-scope-v1", QStringLiteral("self"));
    scope.scopeId =
        QStringLiteral("sha256:") + digest(joined({QStringLiteral("tolvenar-egress-scope-v1"),
                                                   scope.accountScope, scope.airportScope, installation}));
    return scope;
}

QString stableNodeId(const ServerNode& node, const EgressScope& scope) {
    QString name = joined({QStringLiteral("tolvenar-egress-node-v1"), node.type(), node.server(),
                           QString::number(node.port()), node.name()});
    for (const char* key : {"cored_id", "node_id", "id"})
        if (const std::optional<QString> id = panelId(node, key)) {
            name = joined({QStringLiteral("tolvenar-egress-panel-node-v1"), *id});
            break;
        }
    return keyedDigest(scope.installationKey, "tolvenar-egress-stable-node-id-v1", trimmed(name));
}

QString nodeIdentityKey(const ServerNode& node) {
    static const QRegularExpression plain(QStringLiteral("\\A[A-Za-z0-9.:_-]{1,112}\\z"));
    for (const char* key : {"cored_id", "node_id", "nodeId", "id"})
        if (const std::optional<QString> id = panelId(node, key); id && plain.match(*id).hasMatch())
            return QString::fromLatin1(key) + u':' + *id;
    return QStringLiteral("sha256:") + digest(fingerprint(node));
}

} // namespace vossik
