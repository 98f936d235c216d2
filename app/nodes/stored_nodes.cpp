#include "nodes/stored_nodes.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/crypto.h"
#include "foundation/failures.h"
#include "proxy_config/clash_node.h"
#include "proxy_config/subscription_content.h"

namespace vossik {

namespace {

using Time = std::chrono::system_clock::time_point;

constexpr int formVersion = 2; // the first one had "user_id" in place of "account_owner"

// Whose nodes these are.
struct SubscriptionCacheIdentity {
    QString airportId;
    QString account;
    QString deviceId;
    QString tokenHash;

    bool isComplete() const { return !account.isEmpty() && !deviceId.isEmpty() && !tokenHash.isEmpty(); }
};

SubscriptionCacheIdentity cacheIdentity(const std::optional<KeyBundle>& bundle) {
    if (!bundle)
        return {};
    const QByteArray token = trimmed(bundle->sessionToken.value_or(QString())).toUtf8();
    return {bundle->scope.airportId, trimmed(bundle->accountOwner), trimmed(bundle->scope.deviceId),
            token.isEmpty() ? QString() : CryptoService::sha256Text(token)};
}

QString textIn(const Json& record, const char* name) {
    return textOf(member(record, name)).value_or(QString());
}

bool isWrittenFor(const SubscriptionCacheIdentity& owner, const Json& record) {
    const Json* account = member(record, "account_owner");
    if (!account && intOf(member(record, "v")) == 1)
        account = member(record, "user_id");
    const bool isDeviceRight =
        !record.contains("device_id") || trimmed(textIn(record, "device_id")) == owner.deviceId;
    return textOf(account) == owner.account && isDeviceRight &&
           textIn(record, "token_sha256") == owner.tokenHash;
}

QList<ServerNode> storedNodesIn(const Json& record, const LogLine& print) {
    QList<ServerNode> nodes;
    const Json* entries = member(record, "nodes");
    if (!entries || !entries->is_array())
        return nodes;
    for (const Json& entry : *entries)
        if (entry.is_object())
            nodes += fromClashConfig(entry, print);
    nodes.removeIf([&print](const ServerNode& node) { return node.shouldDrop(print); });
    prepareKeys(nodes);
    return nodes;
}

struct Reading {
    enum Outcome { usable, tooOld, foreign, useless } outcome = useless;
    StoredNodes::Record record;
};

// On a worker.
Reading readRecord(const QString& text, const SubscriptionCacheIdentity& owner, Time now, bool allowExpired,
                   const LogLine& print) {
    const std::optional<Json> record = parseJson(text);
    if (!record)
        return {};
    const std::optional<std::int64_t> version = intOf(member(*record, "v"));
    if (!version || *version < 1 || *version > formVersion || !isWrittenFor(owner, *record) ||
        textIn(*record, "airport_id") != owner.airportId)
        return {Reading::foreign};

    const QDateTime storedAt = QDateTime::fromString(textIn(*record, "cached_at"), Qt::ISODateWithMs);
    if (!storedAt.isValid())
        return {};
    const Time time{std::chrono::milliseconds(storedAt.toMSecsSinceEpoch())};
    // The clock may have been set back since.
    if (!allowExpired && (time > now || now - time > std::chrono::minutes(30)))
        return {Reading::tooOld};
    QString content = textIn(*record, "content");
    QList<ServerNode> nodes = parseSubscriptionContentOnWorker(content, print);
    if (nodes.isEmpty())
        nodes = storedNodesIn(*record, print);
    return {nodes.isEmpty() ? Reading::useless : Reading::usable,
            {std::move(nodes), std::move(content), time}};
}

// On a worker.
QString recordText(const SubscriptionCacheIdentity& owner, Time now, const QString& content,
                   const QList<ServerNode>& nodes) {
    Json maps = Json::array();
    for (const ServerNode& node : nodes)
        if (node.hasSettings())
            maps.push_back(node.toMap());
    return jsonText({{"v", formVersion},
                     {"airport_id", owner.airportId},
                     {"account_owner", owner.account},
                     {"device_id", owner.deviceId},
                     {"token_sha256", owner.tokenHash},
                     {"cached_at", utcDateTime(now).toString(Qt::ISODateWithMs)},
                     {"content", content},
                     {"nodes", std::move(maps)}});
}

} // namespace

StoredNodes::StoredNodes(ReadKeyBundle readKeyBundle, SecureStorageService& storage, Clock& clock,
                         LogLine log, LogLine print)
    : m_readKeyBundle(std::move(readKeyBundle))
    , m_storage(storage)
    , m_clock(clock)
    , m_log(std::move(log))
    , m_print(std::move(print)) {}

Task<std::optional<StoredNodes::Record>> StoredNodes::readNodeCache(FetchScope scope, bool allowExpired) {
    if (m_tried && m_tried->isCurrent())
        co_return std::nullopt;
    const std::optional<QString> text = co_await readText();
    const SubscriptionCacheIdentity owner = cacheIdentity(co_await m_readKeyBundle());
    scope.ensureCurrent();
    if (!owner.isComplete() || owner.airportId != scope.airportId())
        co_return std::nullopt;
    m_tried = scope;
    if (!text || text->isEmpty())
        co_return std::nullopt;

    const Time now = m_clock.now();
    Reading reading = co_await onWorker([text = *text, owner, now, allowExpired, print = m_print] {
        return readRecord(text, owner, now, allowExpired, print);
    });
    scope.ensureCurrent();
    if (reading.outcome == Reading::tooOld)
        m_tried.reset();
    if (reading.outcome == Reading::foreign)
        co_await removeForeign(scope, *text);
    if (reading.outcome != Reading::usable)
        co_return std::nullopt;
    log(QStringLiteral("using stored nodes: %1 nodes, %2 min old")
            .arg(reading.record.nodes.size())
            .arg(std::chrono::floor<std::chrono::minutes>(now - reading.record.storedAt).count()));
    co_return std::move(reading.record);
}

Task<> StoredNodes::writeNodeCache(FetchScope scope, QString content, QList<ServerNode> nodes) {
    scope.ensureCurrent();
    const SubscriptionCacheIdentity owner = cacheIdentity(co_await m_readKeyBundle());
    scope.ensureCurrent();
    if (!owner.isComplete() || owner.airportId != scope.airportId())
        co_return;
    const QString text =
        co_await onWorker([owner, now = m_clock.now(), content = std::move(content),
                           nodes = std::move(nodes)] { return recordText(owner, now, content, nodes); });
    co_await m_writes.update<std::optional<QString>>(
        scope, [this] { return readText(); }, [text](const auto&) { return std::optional(text); },
        [this](std::optional<QString> text) { return writeText(std::move(text)); });
}

Task<> StoredNodes::remove() {
    m_tried.reset();
    return m_writes.add([this] { return writeText(std::nullopt); });
}

// Another one may have been written since.
Task<> StoredNodes::removeForeign(FetchScope scope, QString foreign) {
    co_await m_writes.update<std::optional<QString>>(
        scope, [this] { return readText(); },
        [foreign](const auto& text) { return text == foreign ? std::nullopt : text; },
        [this](std::optional<QString> text) { return writeText(std::move(text)); });
}

Task<std::optional<QString>> StoredNodes::readText() {
    return m_storage.read(storedNames::subscriptionNodesSnapshot);
}

Task<> StoredNodes::writeText(std::optional<QString> text) {
    if (text)
        return m_storage.write(storedNames::subscriptionNodesSnapshot, *std::move(text));
    return m_storage.remove(storedNames::subscriptionNodesSnapshot);
}

} // namespace vossik
