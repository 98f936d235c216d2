#include "proxy_config/server_node.h"

#include "base/error.h"
#include "base/text.h"
#include "proxy_config/morvane_outbound.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/outbound_list.h"
#include "proxy_config/proxy_config.h"
#include "proxy_config/socket_options.h"
#include "proxy_config/standard_outbounds.h"
#include "proxy_config/tarrick_outbound.h"

#include <QCryptographicHash>
#include <mutex>

namespace vossik {

namespace {

struct Protocol {
    const char16_t* type;
    Json (*buildOutbound)(const ServerNode&);
};

constexpr Protocol protocols[] = {
    {u"vmess", buildVmessOutbound},         {u"trojan", buildTrojanOutbound},
    {u"vless", buildVlessOutbound},         {u"shadowsocks", buildShadowsocksOutbound},
    {u"hysteria2", buildHysteria2Outbound}, {u"wireguard", buildWireguardOutbound},
    {u"tuic", buildTuicOutbound},           {u"anytls", buildAnytlsOutbound},
    {u"morvane", buildMorvaneOutbound},     {u"tarrick", buildTarrickOutbound},
};

const Protocol* findProtocol(QStringView type) {
    const auto found = std::find_if(std::begin(protocols), std::end(protocols),
                                    [&](const Protocol& protocol) { return type == protocol.type; });
    return found == std::end(protocols) ? nullptr : found;
}

// All that makes up a node whose settings give no outbound.
QString fieldsText(const ServerNodeFields& fields) {
    const auto orNull = [](const std::optional<QString>& text) { return text ? Json(*text) : Json(); };
    return canonicalJsonText(
        Json::array({fields.name, fields.server, fields.port, fields.type, orNull(fields.credential),
                     orNull(fields.alterId), orNull(fields.network), orNull(fields.method), fields.settings,
                     *fields.tvCaps}));
}

// A vmess link keeps under "id" what is the user's, the same for every node of an account.
std::optional<QString> ownIdKey(const ServerNode& node) {
    auto key = ServerNode::nodeIdKey(node.settings());
    if (key == QStringLiteral("id:") + trimmed(node.credential().value_or(QString())))
        key.reset();
    return key;
}

} // namespace

struct ServerNode::Record {
    ServerNodeFields fields;
    std::shared_ptr<NodeProbeResults> probeResults;

    // What was computed is kept, also when it is a failure.
    struct Kept {
        std::optional<QString> text;
        std::exception_ptr failure;
    };
    const QString& kept(Kept& slot, const std::function<QString()>& compute) const {
        const std::scoped_lock guard(mutex);
        if (!slot.text && !slot.failure) {
            try {
                slot.text = compute();
            } catch (const std::exception&) {
                slot.failure = std::current_exception();
            }
        }
        if (slot.failure)
            std::rethrow_exception(slot.failure);
        return *slot.text;
    }
    mutable std::mutex mutex;
    mutable Kept identityKey;
    mutable Kept fieldsKey;
    mutable Kept outboundTag;
};

ServerNode::ServerNode(ServerNodeFields fields)
    : ServerNode(std::move(fields), std::make_shared<NodeProbeResults>()) {}

ServerNode::ServerNode(ServerNodeFields fields, std::shared_ptr<NodeProbeResults> probeResults) {
    if (!fields.tvCaps)
        fields.tvCaps = normaliseTvCaps(member(fields.settings, "tvCaps"));
    auto record = std::make_shared<Record>();
    record->fields = std::move(fields);
    record->probeResults = std::move(probeResults);
    m_record = std::move(record);
}

ServerNode ServerNode::withFields(ServerNodeFields fields) const {
    return {std::move(fields), m_record->probeResults};
}

const ServerNodeFields& ServerNode::fields() const {
    return m_record->fields;
}

NodeProbeResults& ServerNode::probeResults() const {
    return *m_record->probeResults;
}

Json ServerNode::toMap() const {
    Json map = settings();
    const auto putText = [&](const char* name, const QString& text) {
        if (!trimmed(text).isEmpty() && isBlankValue(member(map, name)))
            map[name] = text;
    };
    if (!tvCaps().isEmpty())
        map["tvCaps"] = tvCaps();
    if (!trimmed(name()).isEmpty())
        map["name"] = name();
    putText("type", type());
    putText("server", server());
    if (port() > 0 && !firstMember(map, {"port"}))
        map["port"] = port();
    putText("uuid", trimmed(credential().value_or(QString())));
    return map;
}

Json ServerNode::toOutbound() const {
    const Protocol* protocol = findProtocol(type());
    if (!protocol)
        return Json::object();
    Json outbound = protocol->buildOutbound(*this);
    if (!tvCaps().isEmpty())
        outbound["tvCaps"] = tvCaps();
    return outbound;
}

Json ServerNode::toProxyConfig() const {
    Json outbound = toOutbound();
    if (outbound.empty())
        throw StateError(QStringLiteral("proxy node has no supported outbound configuration"));
    applyIpStrategy(*this, outbound);
    fillBlanks(*this, outbound);
    return outbound;
}

QString ServerNode::identityKey() const {
    return m_record->kept(m_record->identityKey, [this] {
        Json identity;
        const auto coredId = asText(member(settings(), "cored_id"));
        const auto ipVersion = readIpVersion(*this);
        identity["cored_id"] = coredId ? Json(*coredId) : Json();
        identity["ip_version"] = ipVersion ? Json(*ipVersion) : Json();
        identity["outbound"] = toOutbound();
        return canonicalJsonText(identity);
    });
}

QString ServerNode::comparisonKey() const {
    try {
        return identityKey();
    } catch (const std::exception&) {
        return m_record->kept(m_record->fieldsKey, [this] { return fieldsText(fields()); });
    }
}

bool operator==(const ServerNode& a, const ServerNode& b) {
    return a.m_record == b.m_record || a.comparisonKey() == b.comparisonKey();
}

std::size_t qHash(const ServerNode& node, std::size_t seed) {
    return qHash(node.comparisonKey(), seed);
}

bool ServerNode::isSameNode(const ServerNode& a, const ServerNode& b) {
    const auto coredIdA = readOptionalText(member(a.settings(), "cored_id"));
    const auto coredIdB = readOptionalText(member(b.settings(), "cored_id"));
    if (coredIdA && coredIdB)
        return coredIdA == coredIdB;
    const auto idA = ownIdKey(a);
    const auto idB = ownIdKey(b);
    if (idA && idB)
        return idA == idB;
    return a.type() == b.type() && a.server() == b.server() && a.port() == b.port() &&
           a.credential() == b.credential() && (a.credential() || a.name() == b.name());
}

std::optional<ServerNode> ServerNode::findRefreshed(const QList<ServerNode>& nodes, const ServerNode& node) {
    std::optional<ServerNode> found;
    for (const ServerNode& candidate : nodes) {
        if (!isSameNode(node, candidate))
            continue;
        if (found)
            return std::nullopt;
        found = candidate;
    }
    return found;
}

std::optional<QString> ServerNode::nodeIdKey(const Json& settings) {
    for (const char* name : {"node_id", "nodeId", "id"}) {
        if (const auto id = readOptionalText(member(settings, name)))
            return QString::fromLatin1(name) + u':' + *id;
    }
    return std::nullopt;
}

QString ServerNode::nameOf(const Json& map) {
    for (const char* name : {"name", "tag", "ps", "remarks"}) {
        if (auto text = readOptionalText(member(map, name)))
            return *text;
    }
    return QStringLiteral("Unknown");
}

QStringList ServerNode::normaliseTvCaps(const Json* value) {
    constexpr qsizetype mostNames = 16;
    constexpr qsizetype longestName = 64;
    QStringList names;
    if (!value || !value->is_array() ||
        !std::all_of(value->begin(), value->end(), [](const Json& element) { return element.is_string(); }))
        return names;
    for (const Json& element : *value) {
        const QString name = textForm(element);
        if (!name.isEmpty() && name.size() <= longestName && !names.contains(name))
            names += name;
        if (names.size() == mostNames)
            break;
    }
    return names;
}

bool ServerNode::isSupportedType(QStringView type) {
    return findProtocol(type) != nullptr;
}

bool ServerNode::isNoticeNode() const {
    const QString lower = name().toLower();
    for (const char16_t* marker : {u"剩余流量", u"套餐到期", u"期至", u"重置", u"官网", u"traffic", u"expire",
                                   u"reset", u"website", u"距离下次", u"防止失联"}) {
        if (lower.contains(QStringView(marker)))
            return true;
    }
    return false;
}

bool ServerNode::shouldDrop(const LogLine& log) const {
    if (!isSupportedType(type())) {
        log(QStringLiteral("[Sub] dropping node \"%1\": unsupported protocol \"%2\"").arg(name(), type()));
        return true;
    }
    return isNoticeNode();
}

QString outboundTagForNode(const ServerNode& node) {
    return node.m_record->kept(node.m_record->outboundTag, [&node] {
        const QByteArray digest =
            QCryptographicHash::hash(jsonBytes(node.toOutbound()), QCryptographicHash::Sha256);
        return QStringLiteral("p_") + QString::fromLatin1(digest.toHex().first(8));
    });
}

} // namespace vossik
