// The one record by which the whole client speaks of a proxy server.
#pragma once

#include "base/json.h"
#include "base/log_line.h"

#include <QList>
#include <QStringList>
#include <memory>
#include <optional>

namespace vossik {

// What a node is made of.
struct ServerNodeFields {
    QString name;
    // Host name or address to dial, as given.
    QString server;
    std::int64_t port = 0;
    QString type;
    // UUID, password or private key, by the type.
    std::optional<QString> credential;
    std::optional<QString> alterId;
    std::optional<QString> network;
    std::optional<QString> method;
    // An object: every key of the source and those that its parser added.
    Json settings = Json::object();
    // As `ServerNode::normaliseTvCaps` gives it; read from the settings' "tvCaps" when not given.
    std::optional<QStringList> tvCaps;
};

// What the last latency test found out about a node.
struct NodeProbeResults {
    std::optional<std::int64_t> latencyMs; // -1 after a failed test
    std::optional<std::int64_t> coldLatencyMs;
    std::optional<std::int64_t> warmLatencyMs;
    bool usedColdFallback = false;
    bool usedFallbackTarget = false;
    std::optional<QString> probeTarget;
    std::optional<QString> probeTargetLabel;
    bool probeDegraded = false;
    bool targetSideFailure = false;
};

// Never changes once made, so that it may be used on any thread; copies are cheap. The probe results alone
// can change: they are shared by all copies, also changed ones, and belong to the UI thread.
class ServerNode {
public:
    explicit ServerNode(ServerNodeFields fields);
    // A node with other fields that shares this one's probe results.
    ServerNode withFields(ServerNodeFields fields) const;

    const ServerNodeFields& fields() const;
    const QString& name() const { return fields().name; }
    const QString& server() const { return fields().server; }
    std::int64_t port() const { return fields().port; }
    const QString& type() const { return fields().type; }
    const std::optional<QString>& credential() const { return fields().credential; }
    const std::optional<QString>& alterId() const { return fields().alterId; }
    const std::optional<QString>& network() const { return fields().network; }
    const std::optional<QString>& method() const { return fields().method; }
    const Json& settings() const { return fields().settings; }
    const QStringList& tvCaps() const { return *fields().tvCaps; }
    NodeProbeResults& probeResults() const;

    // The form in which node lists are stored.
    Json toMap() const;
    bool hasSettings() const { return !settings().empty(); }

    // The core's compact outbound; empty for an unsupported type. Throws a FormatError or TypeError when the
    // settings do not make a usable one.
    Json toOutbound() const;
    // The outbound with the node's IP strategy; a StateError for an unsupported type.
    Json toProxyConfig() const;

    // Canonical text of what the node is to the core. Throws what `toOutbound` throws.
    QString identityKey() const;
    // Nodes are equal when their identity keys are; those without one, when all their fields are. Never
    // throw.
    friend bool operator==(const ServerNode& a, const ServerNode& b);
    friend std::size_t qHash(const ServerNode& node, std::size_t seed);

    // Whether `b` is node `a` after a refresh of the list.
    static bool isSameNode(const ServerNode& a, const ServerNode& b);
    // The one node of the list that is the same as `node`; none when there is none or more than one.
    static std::optional<ServerNode> findRefreshed(const QList<ServerNode>& nodes, const ServerNode& node);

    static std::optional<QString> nodeIdKey(const Json& settings);
    static QString nameOf(const Json& map);
    static QStringList normaliseTvCaps(const Json* value);

    static bool isSupportedType(QStringView type);
    // Whether the entry only announces traffic, expiry or a website.
    bool isNoticeNode() const;
    // Whether the node has no place in a list; an unsupported type is told to `log`.
    bool shouldDrop(const LogLine& log) const;

private:
    friend QString outboundTagForNode(const ServerNode& node);
    struct Record;
    ServerNode(ServerNodeFields fields, std::shared_ptr<NodeProbeResults> probeResults);
    QString comparisonKey() const;

    std::shared_ptr<const Record> m_record;
};

std::size_t qHash(const ServerNode& node, std::size_t seed = 0);

// The key under which a node's live traffic rates are found. Throws what `toOutbound` throws.
QString outboundTagForNode(const ServerNode& node);

} // namespace vossik
