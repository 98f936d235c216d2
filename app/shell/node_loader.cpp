/*
 * Loads the account's nodes, one load at a time, and shows them in the node list. An ordinary load
 * takes what loadCached() gives and, if that came from the cache, starts a refresh behind it; a
 * forced one fetches at once. Each load carries the RequestScope in which it began, and nodes that
 * arrive after that scope has passed are dropped. Failures are sorted into cancellation, refusal,
 * end of session and the rest, and end up as text in the list, notices or callbacks. Running
 * numbers let older work see that newer work has overtaken it.
 */
#include "shell/node_loader.h"

#include "base/error_as.h"
#include "connection/connect_failure_message.h"
#include "foundation/redaction.h"

namespace vossik {

using namespace std::chrono_literals;

namespace {

// What a failure means for the account.
struct Meaning {
    bool isCancellation = false;
    std::optional<SubscriptionAccessReason> refusal;
    std::optional<SessionEnd> sessionEnd;
};

// Rethrows the failure to sort it by type, so the pointer must hold one. Any other standard
// exception gives an empty Meaning, which the callers treat as an ordinary error.
Meaning meaningOf(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const RequestScopeChanged&) {
        return {.isCancellation = true};
    } catch (const SessionGenerationChanged&) {
        return {.isCancellation = true};
    } catch (const SubscriptionUnavailable& unavailable) {
        return {.refusal = unavailable.reason};
    } catch (const EncryptedHttpException& refused) {
        return {.sessionEnd = sessionEndIn(refused)};
    } catch (const std::exception&) {
        return {};
    }
}

UiText refusalText(SubscriptionAccessReason reason) {
    return reason == SubscriptionAccessReason::quotaExceeded ? &AppLocalizations::trafficAllowanceUsedUp
                                                             : &AppLocalizations::subscriptionExpiredRenew;
}

UiText emptyAnswerText(EmptySubscription answer) {
    switch (answer) {
        using enum EmptySubscription;
    // Leaves the switch for the general text at the end.
    case nothing:
        break;
    case webPage:
        return {u"收到的是网页而不是节点，当前网络可能需要先登录",
                u"A web page came in place of the servers. This network may ask you to sign in first."};
    case jsonAnswer:
    case unreadable:
        return {u"收到的节点列表无法读取", u"The list of servers that came cannot be read."};
    case unsupportedNodes:
        return {u"此版本不支持收到的节点，请更新客户端",
                u"This version cannot use the servers that came. Update the client."};
    }
    return {u"服务没有返回任何节点", u"The service sent no servers."};
}

const UiText refreshFailed(u"刷新失败", u"Refresh failed");

} // namespace

NodeLoader::NodeLoader(Services services)
    : m_services(std::move(services)) {}

bool NodeLoader::hasNodes() const {
    const auto& nodes = m_services.nodes.shown().nodes;
    // The list can be null as well as empty; both count as having no nodes.
    return nodes && !nodes->isEmpty();
}

Task<LoadNodesResult> NodeLoader::begin(std::function<Task<LoadNodesResult>(RequestScope)> load) {
    const RequestScope current = scope();
    // Lets only the newest load end the refreshing state. If load 1 is forgotten and load 2
    // begins, m_loads is 2, so the end of load 1 changes nothing and the list stays marked until
    // load 2 ends.
    const std::uint64_t number = ++m_loads;
    m_loadingFor = current;
    m_services.nodes.setRefreshing(true);
    const LoadNodesResult result = co_await m_loading.run([&] { return load(current); });
    if (number == m_loads)
        m_services.nodes.setRefreshing(false);
    co_return result;
}

Task<LoadNodesResult> NodeLoader::loadNodes() {
    if (m_loadingFor && !m_loadingFor->isCurrent())
        m_loading.forget(); // nobody wants what it brings
    if (m_loading.running())
        co_return LoadNodesResult{};
    co_return co_await begin([this](RequestScope scope) { return run(scope, false); });
}

Task<LoadNodesResult> NodeLoader::reloadNodes() {
    const RequestScope wanted = scope();
    // Loops because another load may have begun by the time this one resumes. Each round asks for
    // the account refresh to be repeated and waits for the running load, whose outcome is not used
    // here.
    while (m_loadingFor && m_loadingFor->isCurrent()) {
        const auto running = m_loading.running();
        if (!running)
            break;
        m_services.repeatAccountRefresh();
        co_await running->end();
        if (!wanted.isCurrent())
            co_return LoadNodesResult{.hasFailed = true};
    }
    m_loading.forget();
    co_return co_await begin([this](RequestScope scope) { return run(scope, true); });
}

// Never ends when the loader goes.
Task<> NodeLoader::pause(std::chrono::milliseconds time) {
    const Completer<> end;
    m_pause = m_services.clock.after(time, [end] { end.complete(); });
    return end.task();
}

Task<> NodeLoader::loadFirst() {
    const RequestScope wanted = scope();
    co_await loadNodes();
    if (hasNodes())
        co_return;
    co_await pause(750ms);
    // Looked at again after the wait, since the account may have changed or another load may have
    // filled the list.
    if (!wanted.isCurrent() || hasNodes())
        co_return;
    co_await reloadNodes();
    if (wanted.isCurrent() && !hasNodes())
        m_services.log(QStringLiteral("[RootShell] Initial node recovery remained empty; leaving the "
                                      "explicit refresh action available"));
}

Task<LoadNodesResult> NodeLoader::run(RequestScope scope, bool isForced) {
    // Remembered so that the load clears only the refusal it began with. If there was none and
    // noteRefusal() sets one during the fetch, the two differ and the new one stays.
    const std::optional<SubscriptionAccessReason> refusal = m_refusal.value();
    const auto forgetRefusal = [this, refusal] {
        if (m_refusal.value() == refusal) // else it is newer than this load
            m_refusal.set({});
    };
    m_failure = {};
    // Kept for later because co_await is not allowed inside a catch block.
    std::exception_ptr failure;
    // Adds 1 for a forced load and 0 otherwise. m_fetches only grows and shows refreshBehind()
    // that a forced load has begun since; m_runningFetches goes down again and shows whether one
    // is still under way.
    m_fetches += isForced;
    m_runningFetches += isForced;
    try {
        SubscriptionService::Loaded loaded;
        if (isForced) {
            m_services.forgetBackoff();
            loaded.nodes = co_await m_services.fetch();
        } else {
            loaded = co_await m_services.loadCached();
        }
        m_runningFetches -= isForced;
        if (!scope.isCurrent())
            co_return LoadNodesResult{.hasFailed = true};
        forgetRefusal();
        const bool hasNodes = !loaded.nodes.isEmpty();
        show(std::move(loaded.nodes));
        if (loaded.isCached)
            refreshBehind().detach();
        co_return LoadNodesResult{.hasNodes = hasNodes};
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    m_runningFetches -= isForced;
    // Must come before handle(), which sets the refusal anew if this very failure is one.
    if (scope.isCurrent())
        forgetRefusal();
    co_await handle(failure, scope);
    co_return LoadNodesResult{.hasFailed = true};
}

void NodeLoader::show(QList<ServerNode> nodes) {
    const QString lastUsed = m_services.settings.current().lastUsedNode;
    // A copy, because the list replaces its selection in the next step.
    const std::optional<ServerNode> before = m_services.nodes.shown().selected;
    m_services.nodes.show(std::move(nodes), lastUsed);
    const std::optional<ServerNode>& now = m_services.nodes.shown().selected;
    // Counts as a rename only if the node selected before was the one stored as last used. With "A
    // 1" stored and selected before, and "A 01" selected now, the setting becomes "A 01"; had the
    // selected node not matched the setting, it would stay as it is.
    if (before && findByName({*before}, lastUsed) && now->name() != before->name()) {
        m_services.settings.setLastUsedNode(now->name()).ignoreFailure(); // by which the next start finds it
        m_services.usedNodeRenamed();
    }
}

Task<> NodeLoader::refreshBehind() {
    // A forced fetch brings the same nodes, so this refresh gives way to it.
    if (m_runningFetches > 0) {
        log(QStringLiteral("Background refresh deferred — forced loadNodes already in flight"));
        co_return;
    }
    if (std::exchange(m_isRefreshingBehind, true))
        co_return;
    log(QStringLiteral("Background refresh started"));
    const RequestScope scope = this->scope();
    // If this was 3 at the start and a reload has made it 4, the answer is discarded, even when
    // the reload has already ended.
    const std::uint64_t fetches = m_fetches;
    std::exception_ptr failure;
    try {
        const QList<ServerNode> nodes = co_await m_services.fetch();
        m_isRefreshingBehind = false;
        if (fetches != m_fetches || !scope.isCurrent()) {
            log(QStringLiteral("Background refresh superseded by forced refresh, discarding %1 nodes")
                    .arg(nodes.size()));
        } else if (!nodes.isEmpty()) {
            // Reached only with nodes in hand: an empty answer leaves those from the cache on
            // show.
            show(nodes);
            log(QStringLiteral("Background refresh completed: %1 nodes").arg(nodes.size()));
        }
        co_return;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    m_isRefreshingBehind = false;
    const Meaning meaning = meaningOf(failure);
    if (meaning.isCancellation || !scope.isCurrent())
        co_return;
    if (meaning.refusal) {
        co_await revokeAccess(*meaning.refusal, scope);
        co_return;
    }
    // Other failures only reach the log, not the list or a notice, because the cached nodes are
    // still there to use.
    log(QStringLiteral("Background refresh failed: ") + redactSensitiveText(failure));
    if (meaning.sessionEnd)
        m_services.sessionEnded(*meaning.sessionEnd);
}

NodeLoader::Failure NodeLoader::describe(const std::exception_ptr& failure, const QString& scenario) {
    const UserVisibleError visible = m_services.errors.describeUserVisibleError(failure, scenario);
    // An empty answer has its own text, which says what came instead; the trace id is kept in both
    // cases.
    const auto* empty = errorAs<SubscriptionEmpty>(failure);
    return {empty ? emptyAnswerText(empty->answer) : failureMessage(failure, visible.message),
            visible.traceId};
}

Task<> NodeLoader::handle(std::exception_ptr failure, RequestScope scope) {
    const Meaning meaning = meaningOf(failure);
    if (meaning.isCancellation || !scope.isCurrent())
        co_return;
    // Returns with m_failure still empty, so refreshNow() adds no second message to the one that
    // revokeAccess() gives.
    if (meaning.refusal) {
        co_await revokeAccess(*meaning.refusal, scope);
        co_return;
    }
    m_failure = describe(failure, QStringLiteral("node-refresh"));
    // With nodes on show, the failure does not replace them; refreshNow() can still tell it from
    // m_failure.
    if (!hasNodes())
        m_services.nodes.showLoadError(m_failure.message, m_failure.traceId);
    log(QStringLiteral("Failed to load nodes: ") + redactSensitiveText(failure));
    if (meaning.sessionEnd)
        m_services.sessionEnded(*meaning.sessionEnd);
}

Task<> NodeLoader::revokeAccess(SubscriptionAccessReason reason, RequestScope scope) {
    // Set before the teardown is awaited, so observers learn of the refusal without waiting for
    // the connection to end.
    m_refusal.set(reason);
    if (!hasNodes())
        m_services.nodes.showLoadError(refusalText(reason));
    const TeardownResult result = co_await m_services.revokeAccess();
    if (!scope.isCurrent())
        co_return; // the next account has nothing to do with it
    // An expected plan silences only this warning; the refusal and the teardown happen all the
    // same.
    if (!m_isPlanExpected)
        m_services.notices.emit({SnackBarKind::warning, refusalText(reason)});
    if (result.error || result.isStillConnected) {
        log(QStringLiteral("Revoked access tunnel teardown incomplete: error=%1, stillConnected=%2")
                .arg(result.error.value_or(QStringLiteral("null")),
                     result.isStillConnected ? QStringLiteral("true") : QStringLiteral("false")));
        const QString traceId = m_services.errors.newTraceId(QStringLiteral("access-revoked"));
        m_services.notices.emit({SnackBarKind::error, withTraceIdLine(refreshFailed, traceId)});
    }
    log(QStringLiteral("Subscription access unavailable: ") + name(reason));
}

Task<LoadNodesResult> NodeLoader::refreshConfig() {
    // Joins a load under way for the same scope and returns its result; refreshNow() is not
    // started then.
    if (m_loadingFor && m_loadingFor->isCurrent())
        if (const auto running = m_loading.running())
            co_return co_await *running;
    m_loading.forget();
    co_return co_await begin([this](RequestScope scope) { return refreshNow(scope); });
}

Task<LoadNodesResult> NodeLoader::refreshNow(RequestScope scope) {
    Failure configuration;
    try {
        co_await m_services.refreshAirport();
    } catch (const std::exception&) {
        // A failed configuration does not stop the refresh: it is kept, and the account and nodes
        // are still asked for.
        configuration = describe(std::current_exception(), QStringLiteral("airport-config-refresh"));
        log(QStringLiteral("refreshConfig failed: ") + redactSensitiveText(std::current_exception()));
    }
    co_await m_services.reloadAccount();
    if (!scope.isCurrent())
        co_return LoadNodesResult{.hasFailed = true};
    const LoadNodesResult result = co_await run(scope, true);
    if (!scope.isCurrent())
        co_return result;
    // A failure of the nodes goes before one of the configuration, so the user gets one message at
    // most from here. A fetch that fell back on cached nodes has not failed as a load, so its
    // cause is looked up separately and told only if there is nothing else to say.
    Failure told = m_failure.message.isEmpty() ? configuration : m_failure;
    if (const std::exception_ptr failure = m_services.fetchFailure();
        failure && !result.hasFailed && told.message.isEmpty())
        told = describe(failure, QStringLiteral("node-refresh"));
    if (!told.message.isEmpty())
        m_services.notices.emit({SnackBarKind::error, withTraceIdLine(told.message, told.traceId)});
    else if (!result.hasFailed)
        m_services.notices.emit({SnackBarKind::success, UiText(u"已刷新", u"Refreshed")});
    co_return result;
}

} // namespace vossik
