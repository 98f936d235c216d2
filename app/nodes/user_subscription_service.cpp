#include "nodes/user_subscription_service.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/redaction.h"
#include "nodes/subscription_content_reader.h"
#include "nodes/subscription_download.h"
#include "nodes/subscription_failures.h"
#include "proxy_config/link_parsers.h"
#include "proxy_config/outbound_list.h"
#include "proxy_config/subscription_content.h"
#include "proxy_config/subscription_url.h"

namespace vossik {

namespace {

const QString storageUnavailable = QStringLiteral("chain_storage_unavailable");
const QString exitUnavailable = QStringLiteral("chain_exit_unavailable");
const QString exitUnsupported = QStringLiteral("chain_exit_protocol_unsupported");

void clearChainExits(QList<UserSubscription>& subscriptions) {
    for (UserSubscription& subscription : subscriptions) {
        subscription.chainExitNodeKey.reset();
        subscription.chainExitNodeName.reset();
    }
}

template <class List>
auto findById(List& subscriptions, const QString& id) {
    return std::ranges::find(subscriptions, id, &UserSubscription::id);
}

bool hasChainExit(const QList<UserSubscription>& subscriptions) {
    return std::ranges::any_of(subscriptions, &UserSubscription::hasChainExit);
}

Task<std::optional<ServerNode>> findOnWorker(UserSubscription subscription, QList<ServerNode> nodes) {
    return onWorker([subscription, nodes] { return findChainExitNode(subscription, nodes); });
}

} // namespace

UserSubscriptionService::UserSubscriptionService(SecureStorageService& storage, HttpClient& http,
                                                 Clock& clock, LogLine log, LogLine print)
    : m_storage(storage)
    , m_http(http)
    , m_clock(clock)
    , m_log(std::move(log))
    , m_print(std::move(print)) {}

// --- What is stored ---

Task<> UserSubscriptionService::ensureInitialized() {
    if (!m_isInitialized)
        co_await m_loading.run([this] { return load(); });
}

Task<> UserSubscriptionService::load() {
    const std::optional<QString> stored = co_await m_storage.read(storedNames::userSubscriptions);
    auto [subscriptions, lines] = co_await onWorker([text = stored.value_or(QString())] {
        QStringList lines; // the worker may outlive the log
        QList<UserSubscription> read =
            readUserSubscriptions(text, [&lines](const QString& line) { lines += line; });
        return std::pair(std::move(read), std::move(lines));
    });
    for (const QString& line : lines)
        m_log(line);
    const Task<std::optional<QString>> reading = m_storage.read(storedNames::chainProxyEnabled);
    // One that cannot be read may have been on, and is until the user turns it off.
    const bool isUnreadable = co_await reading.failure() != nullptr;
    const std::optional<QString> isEnabled = isUnreadable ? QStringLiteral("true") : co_await reading;
    // Older releases had no switch: an exit that was chosen was used.
    const bool isDecided = isEnabled.has_value();
    const bool isChainEnabled = isDecided ? *isEnabled == u"true" : hasChainExit(subscriptions);
    if (!isDecided && isChainEnabled) {
        const Task<> writing = writeChainSwitch(true);
        writing.ignoreFailure(); // the next start decides it again
        co_await writing.end();
    }
    m_state = {std::move(subscriptions), isChainEnabled};
    m_isInitialized = true;
    m_changed.emit({});
}

Task<> UserSubscriptionService::change(std::function<void(State&)> change, bool holdsAnyway) {
    co_await ensureInitialized();
    co_await m_changes.add(
        [this, change = std::move(change), holdsAnyway] { return changeNow(change, holdsAnyway); });
}

// All of it or nothing, unless it holds whatever the disk says.
Task<> UserSubscriptionService::changeNow(std::function<void(State&)> change, bool holdsAnyway) {
    State next = m_state;
    change(next);
    const std::exception_ptr failure = co_await write(m_state, next).failure();
    if (failure && !holdsAnyway) {
        if (const std::exception_ptr second = co_await write(next, m_state).failure())
            log(QStringLiteral("cannot restore what was stored: ") + redactSensitiveText(second));
        std::rethrow_exception(failure);
    }
    m_state = std::move(next);
    std::erase_if(m_nodes, [this](const auto& entry) { return !find(entry.first); });
    m_changed.emit({});
    if (failure)
        std::rethrow_exception(failure);
}

// A client that is killed in between finds the chain turned off rather than on without an exit.
Task<> UserSubscriptionService::write(State former, State next) {
    const bool isUnknown = std::exchange(m_isDiskUnknown, true);
    const bool isSwitched = isUnknown || former.isChainEnabled != next.isChainEnabled;
    if (isSwitched && !next.isChainEnabled)
        co_await writeChainSwitch(false);
    if (isUnknown || former.subscriptions != next.subscriptions) {
        Json records = Json::array();
        for (const UserSubscription& subscription : next.subscriptions)
            records.push_back(subscription.toJson());
        co_await m_storage.write(storedNames::userSubscriptions, jsonText(records));
    }
    if (isSwitched && next.isChainEnabled)
        co_await writeChainSwitch(true);
    m_isDiskUnknown = false;
}

Task<> UserSubscriptionService::writeChainSwitch(bool isEnabled) {
    return m_storage.write(storedNames::chainProxyEnabled,
                           isEnabled ? QStringLiteral("true") : QStringLiteral("false"));
}

// By which the user knows it.
static QString nameOf(const QString& link) {
    if (!isShareLink(link))
        return QUrl(link).host();
    const QList<ServerNode> nodes = parseLinkList(link, [](const QString&) {});
    const QString name = nodes.isEmpty() ? QString() : nodes.first().name();
    return name.isEmpty() ? link.section(QStringLiteral("://"), 0, 0).toUpper() : name;
}

bool UserSubscriptionService::isImportable(const QString& link) {
    const QUrl url(link);
    return isShareLink(link) ||
           ((url.scheme() == u"https" || url.scheme() == u"http") && !url.host().isEmpty());
}

Task<> UserSubscriptionService::import(QString link) {
    co_await ensureInitialized();
    const auto known = std::ranges::find(m_state.subscriptions, link, &UserSubscription::url);
    const bool isNew = known == m_state.subscriptions.end();
    const auto now = std::chrono::duration_cast<std::chrono::microseconds>(m_clock.now().time_since_epoch());
    const QString id = isNew ? QStringLiteral("chain-%1").arg(now.count()) : known->id;
    if (isNew)
        co_await add({.id = id, .url = link, .name = nameOf(link), .addedAt = utcDateTime(m_clock.now())});
    std::exception_ptr failure;
    try {
        if ((co_await refresh(id)).isEmpty())
            throw FormatError(QStringLiteral("empty subscription"));
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (!failure)
        co_return;
    if (isNew) {
        const Task<> removal = remove(id);
        removal.ignoreFailure(); // the first failure is what the user has to know
        co_await removal.end();
    }
    std::rethrow_exception(failure);
}

Task<> UserSubscriptionService::add(UserSubscription subscription) {
    return change([subscription](State& state) { state.subscriptions += subscription; });
}

Task<> UserSubscriptionService::remove(QString id) {
    return change([id](State& state) {
        state.subscriptions.removeIf([&id](const auto& subscription) { return subscription.id == id; });
    });
}

const UserSubscription* UserSubscriptionService::find(const QString& id) const {
    const auto found = findById(m_state.subscriptions, id);
    return found == m_state.subscriptions.end() ? nullptr : &*found;
}

// --- Their nodes ---

QList<std::pair<UserSubscription, ServerNode>> UserSubscriptionService::nodes() const {
    QList<std::pair<UserSubscription, ServerNode>> all;
    for (const UserSubscription& subscription : m_state.subscriptions)
        for (const ServerNode& node : nodesOf(subscription.id))
            all.emplaceBack(subscription, node);
    return all;
}

QList<ServerNode> UserSubscriptionService::nodesOf(const QString& id) const {
    const auto found = m_nodes.find(id);
    return found == m_nodes.end() ? QList<ServerNode>() : found->second;
}

Task<QList<ServerNode>> UserSubscriptionService::refresh(QString id) {
    co_await ensureInitialized();
    const UserSubscription* found = find(id);
    if (!found)
        throw StateError(QStringLiteral("there is no such subscription"));
    const QString name = found->name;
    try {
        const QList<ServerNode> nodes = co_await fetch(*found);
        if (nodes.isEmpty())
            co_return nodes;
        const auto note = [id, count = nodes.size(), now = utcDateTime(m_clock.now())](State& state) {
            // It may have been removed meanwhile.
            const auto subscription = findById(state.subscriptions, id);
            if (subscription == state.subscriptions.end())
                return;
            subscription->nodeCount = count;
            subscription->lastUpdatedAt = now;
        };
        // Both are only shown: the nodes are there whatever the disk says.
        if (const std::exception_ptr failure = co_await change(note, true).failure())
            log(QStringLiteral("cannot store the number of nodes: ") + redactSensitiveText(failure));
        if (find(id)) {
            m_nodes[id] = nodes;
            m_changed.emit({});
        }
        log(QStringLiteral("Parsed %1 nodes from %2").arg(nodes.size()).arg(name));
        co_return nodes;
    } catch (const std::exception&) {
        log(QStringLiteral("Failed to fetch subscription %1: %2")
                .arg(name, redactSensitiveText(std::current_exception())));
        throw;
    }
}

Task<QList<ServerNode>> UserSubscriptionService::fetch(UserSubscription subscription) {
    const QString url = trimmed(subscription.url);
    if (isShareLink(url))
        co_return co_await onWorker([url, print = m_print] {
            const QList<ServerNode> nodes = parseLinkList(url, print);
            prepareKeys(nodes);
            return nodes;
        });
    const HttpResponse response = co_await m_http.send(
        subscriptionRequest(url, {{QStringLiteral("User-Agent"), subscriptionUserAgent.toString()}}));
    if (response.status < 200 || response.status > 299)
        throw Error(QStringLiteral("the server answers with status %1").arg(response.status));
    if (response.body.isEmpty())
        co_return QList<ServerNode>();
    const QString text = co_await subscriptionText(response.body);
    const SubscriptionContent content =
        co_await readSubscriptionContent(text, nodesOf(subscription.id), m_log, m_print);
    using enum EmptySubscription;
    // Such as the page on which a hotel asks for the room number.
    if (content.emptyAnswer == webPage || content.emptyAnswer == jsonAnswer ||
        content.emptyAnswer == unreadable)
        throw SubscriptionEmpty(*content.emptyAnswer);
    co_return content.nodes;
}

Task<> UserSubscriptionService::refreshAll() {
    co_await ensureInitialized();
    std::exception_ptr firstFailure;
    const QList<UserSubscription> subscriptions = m_state.subscriptions;
    for (const UserSubscription& subscription : subscriptions) {
        if (!find(subscription.id))
            continue; // removed meanwhile
        if (const std::exception_ptr failure = co_await refresh(subscription.id).failure()) {
            log(QStringLiteral("Refresh failed for %1: %2")
                    .arg(subscription.name, redactSensitiveText(failure)));
            if (!firstFailure)
                firstFailure = failure;
        }
    }
    if (firstFailure)
        std::rethrow_exception(firstFailure);
}

// --- The chain ---

bool UserSubscriptionService::isChainExitActive() const {
    return m_state.isChainEnabled && hasChainExit(m_state.subscriptions);
}

Task<> UserSubscriptionService::ensureChainStateLoaded() {
    try {
        co_await ensureInitialized();
    } catch (const std::exception&) {
        throw ChainProxyException(storageUnavailable, QStringLiteral("Unable to load encrypted chain-proxy "
                                                                     "state: ") +
                                                          redactSensitiveText(std::current_exception()));
    }
}

Task<> UserSubscriptionService::selectChainExit(QString subscriptionId, ServerNode node) {
    co_await ensureChainStateLoaded();
    if (!isChainSafe(node))
        throw ChainProxyException(
            exitUnsupported, QStringLiteral("Selected personal node is not a supported TCP chain exit."));
    co_await change([subscriptionId, name = node.name(), key = chainExitKeyOf(node)](State& state) {
        const auto subscription = findById(state.subscriptions, subscriptionId);
        if (subscription == state.subscriptions.end())
            throw ChainProxyException(exitUnavailable,
                                      QStringLiteral("The selected personal chain exit no longer exists."));
        clearChainExits(state.subscriptions);
        subscription->chainExitNodeKey = key;
        subscription->chainExitNodeName = name;
        state.isChainEnabled = true;
    });
}

Task<> UserSubscriptionService::disableChain() {
    co_await ensureChainStateLoaded();
    co_await change(switchChainOff);
}

Task<> UserSubscriptionService::leaveChain() {
    return change(switchChainOff, true);
}

void UserSubscriptionService::switchChainOff(State& state) {
    clearChainExits(state.subscriptions);
    state.isChainEnabled = false;
}

Task<std::optional<ServerNode>>
UserSubscriptionService::resolveChainExit(OutboundChainCapabilities capabilities) {
    co_await ensureChainStateLoaded();
    if (!m_state.isChainEnabled)
        co_return std::nullopt;
    const auto chosen = std::ranges::find_if(m_state.subscriptions, &UserSubscription::hasChainExit);
    if (chosen == m_state.subscriptions.end())
        throw ChainProxyException(
            exitUnavailable,
            QStringLiteral("Chain proxy is enabled but no personal exit selection is available."));
    const UserSubscription subscription = *chosen;
    if (!supportsFailClosedChain(capabilities))
        throw ChainProxyException(
            QStringLiteral("chain_core_unsupported"),
            QStringLiteral("The loaded core does not support fail-closed two-hop TCP chaining."));

    std::optional<ServerNode> node = co_await findOnWorker(subscription, nodesOf(subscription.id));
    if (!node) {
        QList<ServerNode> fetched;
        try {
            fetched = co_await refresh(subscription.id);
        } catch (const std::exception&) {
            throw ChainProxyException(exitUnavailable,
                                      QStringLiteral("Unable to refresh the selected personal chain exit: ") +
                                          redactSensitiveText(std::current_exception()));
        }
        node = co_await findOnWorker(subscription, fetched);
    }
    if (!node)
        throw ChainProxyException(exitUnavailable,
                                  QStringLiteral("The selected personal chain exit no longer exists."));
    if (!isChainSafe(*node))
        throw ChainProxyException(
            exitUnsupported, QStringLiteral("The selected personal node is not a supported TCP chain exit."));
    co_return node;
}

} // namespace vossik
