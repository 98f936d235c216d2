#include "nodes/subscription_service.h"

#include "base/async/worker.h"
#include "base/error_as.h"
#include "foundation/redaction.h"
#include "foundation/refusals.h"

#include <QFile>

namespace vossik {

namespace {

bool isRefusal(const std::exception_ptr& failure) {
    return errorAs<SubscriptionUnavailable>(failure) != nullptr;
}

bool isRateLimit(const std::exception_ptr& failure) {
    const auto* error = errorAs<EncryptedHttpException>(failure);
    return error && error->httpStatus == 429;
}

} // namespace

SubscriptionService::SubscriptionService(Services services)
    : AccountBound(services.accountBound)
    , m_services(std::move(services))
    , m_cache(m_services.session, m_services.airport, m_services.clock, m_services.random)
    , m_storedNodes(m_services.readKeyBundle, m_services.storage, m_services.clock, m_services.log,
                    m_services.print)
    , m_source(m_services.readSubscription, m_cache, m_services.preferences, m_services.log)
    , m_download(m_services.http, m_services.storage, m_services.log)
    , m_backoff(m_services.clock, m_services.random) {}

// --- Fetching ---

Task<QList<ServerNode>> SubscriptionService::fetchNodes(bool forceRefresh) {
    if (m_cache.isOfOtherAirport()) {
        log(QStringLiteral("airport changed in-memory: %1 -> %2, clearing subscription cache")
                .arg(m_cache.airportId(), m_services.airport.effectiveAirportId()));
        co_await clearCache({.includeSnapshot = true});
    }
    const FetchScope scope = m_cache.currentScope();
    if (m_flight && m_flight->scope == scope && !m_flight->task.isFinished()) {
        const Flight running = *m_flight;
        if (!forceRefresh || running.forceRefresh) {
            log(QStringLiteral("coalescing concurrent fetchNodes onto in-flight request (forceRefresh=%1, "
                               "inflightForce=%2)")
                    .arg(jsonText(forceRefresh), jsonText(running.forceRefresh)));
            co_return co_await running.task;
        }
        log(QStringLiteral(
            "forced fetchNodes waiting out in-flight non-forced request, then re-issuing a forced fetch"));
        co_await running.task.end();
        scope.ensureCurrent();
        co_return co_await fetchNodes(true);
    }
    const Task<QList<ServerNode>> task = runFetch(scope, forceRefresh);
    m_flight = Flight{scope, forceRefresh, task};
    co_await task.end();
    // What it gave is not kept longer than others need it.
    if (m_flight && m_flight->task.isFinished())
        m_flight.reset();
    co_return co_await task;
}

Task<QList<ServerNode>> SubscriptionService::runFetch(FetchScope scope, bool forceRefresh) {
    m_fetchFailure = {};
    if (m_backoff.isActive()) {
        const QList<ServerNode> nodes = co_await expiredNodes(scope);
        const Error failure = retryLater(u"Subscription temporarily unavailable");
        m_fetchFailure = std::make_exception_ptr(failure);
        if (nodes.isEmpty())
            throw Error(failure);
        log(QStringLiteral("in backoff window (%1s remaining); serving cached nodes instead of network call")
                .arg(m_backoff.remainingSeconds()));
        co_return nodes;
    }

    if (!forceRefresh) {
        const QList<ServerNode> nodes = co_await getCachedNodes();
        scope.ensureCurrent();
        if (!nodes.isEmpty())
            co_return nodes;
    }
    std::exception_ptr failure;
    for (bool isSecondTry = false;; isSecondTry = true) {
        const Task<QList<ServerNode>> fetching = fetchAnew(scope, forceRefresh);
        failure = co_await fetching.failure();
        if (!failure)
            co_return co_await fetching;
        scope.ensureCurrent();
        // The airport's configuration was replaced under the request, but the nodes are still wanted.
        if (isSecondTry || !isCancellation(failure))
            break;
    }
    if (isRefusal(failure)) {
        co_await clearCache({.keepVersion = true, .includeSnapshot = true}); // the next one may bring access
        std::rethrow_exception(failure);
    }
    if (isRateLimit(failure)) {
        m_backoff.recordRateLimit();
        failure = std::make_exception_ptr(retryLater(u"Rate limited"));
    }
    log(QStringLiteral("fetch failed: ") + redactSensitiveText(failure));
    const QList<ServerNode> nodes = co_await expiredNodes(scope);
    const auto* empty = errorAs<SubscriptionEmpty>(failure);
    if (nodes.isEmpty() && empty && empty->answer == EmptySubscription::nothing)
        co_return nodes;
    m_fetchFailure = failure;
    if (nodes.isEmpty())
        std::rethrow_exception(failure);
    co_return nodes;
}

Task<QList<ServerNode>> SubscriptionService::fetchAnew(FetchScope scope, bool forceRefresh) {
    const QString source = co_await m_source.resolveSubscriptionSource(scope, forceRefresh);
    if (source.startsWith(rawContentPrefix))
        co_return co_await accept(scope, {.text = source.sliced(rawContentPrefix.size())});
    if (isShareLink(source))
        co_return co_await accept(scope, {.text = source});
    co_return co_await download(scope, source);
}

Task<QList<ServerNode>> SubscriptionService::download(FetchScope scope, QString source) {
    const QString identity = subscriptionIdentity(source, scope.airportId());
    const std::optional<SubscriptionBody> cached = m_cache.cachedBodyFor(identity);
    DirectDownloadResult result =
        co_await m_download.downloadDirect(scope, source, cached ? cached->entityTag : std::nullopt);
    QStringView refusal = u"Rate limited";
    scope.ensureCurrent();
    if (result.isNotModified) {
        // It may have expired meanwhile.
        if (const std::optional<SubscriptionBody> kept = m_cache.cachedBodyFor(identity)) {
            m_cache.touchCachedBody();
            log(QStringLiteral("reusing cached subscription via 304 (%1 bytes)").arg(kept->text.size()));
            co_return co_await accept(scope, {kept->text, result.entityTag, identity});
        }
        log(QStringLiteral("warn: 304 with empty cache; retrying without If-None-Match"));
        result = co_await m_download.downloadDirect(scope, source, std::nullopt);
        refusal = u"Rate limited on retry";
        scope.ensureCurrent();
    }
    if (result.isRateLimited) {
        m_backoff.recordRateLimit();
        log(QStringLiteral("429 received; backoff window started for %1s").arg(m_backoff.remainingSeconds()));
        throw retryLater(refusal);
    }
    if (!result.body) {
        m_backoff.recordTransientFailure();
        throw Error(QStringLiteral("Failed to download subscription"));
    }
    co_return co_await accept(scope, {*result.body, result.entityTag, identity});
}

Task<QList<ServerNode>> SubscriptionService::accept(FetchScope scope, SubscriptionBody body) {
    const SubscriptionContent content =
        co_await readSubscriptionContent(body.text, m_cache.nodes(true), m_services.log, m_services.print);
    scope.ensureCurrent();
    m_backoff.reset();
    if (content.emptyAnswer) {
        // What is remembered would have no nodes for hours.
        co_await m_source.forget();
        throw SubscriptionEmpty(*content.emptyAnswer);
    }
    const QString text = body.text;
    const auto now = m_services.clock.now();
    if (!body.identity.isEmpty())
        log(QStringLiteral("subscription cached in memory (%1 bytes, identity=%2%3)")
                .arg(text.size())
                .arg(body.identity.first(24), body.entityTag ? QStringLiteral(", etag=present") : QString()));
    m_cache.writeBodySlot(std::move(body), now);
    m_cache.storeNodes(content.nodes, now);
    m_cache.markCurrent();
    // Nobody has to wait for the disk.
    m_unstored = Unstored{scope, text, content.nodes};
    if (!m_isStoring)
        storeWaiting().detach();
    co_return content.nodes;
}

Task<> SubscriptionService::storeWaiting() {
    m_isStoring = true;
    while (m_unstored) {
        const FetchScope scope = m_unstored->scope;
        const Task<> writing =
            m_storedNodes.writeNodeCache(scope, std::move(m_unstored->content), std::move(m_unstored->nodes));
        m_unstored.reset();
        co_await writing.end();
        try {
            co_await writing;
        } catch (const std::exception&) {
            if (scope.isCurrent())
                log(QStringLiteral("cannot store the nodes: ") +
                    redactSensitiveText(std::current_exception()));
        }
    }
    m_isStoring = false;
}

Error SubscriptionService::retryLater(QStringView reason) const {
    return Error(QStringLiteral("%1; retry in %2s")
                     .arg(reason)
                     .arg(std::max<qint64>(m_backoff.remainingSeconds(), 1)));
}

// --- What is cached ---

Task<SubscriptionService::Loaded> SubscriptionService::fastLoad() {
    const QList<ServerNode> cached = co_await getCachedNodes(true);
    if (cached.isEmpty()) {
        log(QStringLiteral("fast load: no cache, fetching from network"));
        co_return {co_await fetchNodes()};
    }
    log(QStringLiteral("fast load: returning %1 cached nodes, expired=%2")
            .arg(cached.size())
            .arg(jsonText(m_cache.isNodesStale() || m_cache.isOutdated())));
    co_return {cached, true};
}

Task<QList<ServerNode>> SubscriptionService::expiredNodes(FetchScope scope) {
    QList<ServerNode> nodes = co_await getCachedNodes(true);
    scope.ensureCurrent();
    co_return nodes;
}

Task<QList<ServerNode>> SubscriptionService::getCachedNodes(bool allowExpired) {
    // Who comes while another one reads the disk finds in memory what that one has read.
    const Lock::Guard guard = co_await m_reading.acquire();
    try {
        co_return co_await readCachedNodes(allowExpired);
    } catch (const std::exception&) {
        log(QStringLiteral("getCachedNodes error: ") + redactSensitiveText(std::current_exception()));
    }
    co_return QList<ServerNode>();
}

Task<QList<ServerNode>> SubscriptionService::readCachedNodes(bool allowExpired) {
    if (m_cache.isOfOtherAirport()) {
        log(QStringLiteral("cached nodes belong to another airport: %1 -> %2, clearing")
                .arg(m_cache.airportId(), m_services.airport.effectiveAirportId()));
        m_cache.dropContents();
        co_return QList<ServerNode>();
    }
    if (const QList<ServerNode> nodes = m_cache.nodes(allowExpired); !nodes.isEmpty()) {
        log(QStringLiteral("using cached nodes from memory: %1 nodes").arg(nodes.size()));
        co_return nodes;
    }
    const FetchScope scope = m_cache.currentScope();
    if (allowExpired || !m_cache.isOutdated()) {
        const std::optional<StoredNodes::Record> stored =
            co_await m_storedNodes.readNodeCache(scope, allowExpired);
        scope.ensureCurrent();
        if (stored) {
            m_cache.storeNodes(stored->nodes, stored->storedAt);
            m_cache.writeBodySlot({.text = stored->content}, stored->storedAt);
            co_return stored->nodes;
        }
    }
    const std::optional<SubscriptionBody> body = m_cache.body(allowExpired);
    if (!body || body->text.isEmpty())
        co_return QList<ServerNode>();
    log(QStringLiteral("parsing nodes from memory cached subscription"));
    const SubscriptionContent content =
        co_await readSubscriptionContent(body->text, {}, m_services.log, m_services.print);
    scope.ensureCurrent();
    if (!content.nodes.isEmpty())
        m_cache.storeNodes(content.nodes, m_services.clock.now());
    co_return content.nodes;
}

// --- Changes ---

void SubscriptionService::notifySubscriptionVersion(const QString& version) {
    if (version.isEmpty())
        return;
    if (version == m_version) {
        if (m_fetchFailure && !m_backoff.isActive()) // its list could not be had the last time
            m_versionChanged.emit(version);
        return;
    }
    const QString former = std::exchange(m_version, version);
    if (former.isEmpty()) {
        log(QStringLiteral("subscription version recorded (first): ") + version);
        return;
    }
    log(QStringLiteral("subscription version changed: %1 → %2; evicting cache").arg(former, version));
    m_cache.markOutdated();
    m_flight.reset();
    m_versionChanged.emit(version);
}

Task<> SubscriptionService::clearCache(Clearing what) {
    m_cache.clear();
    m_flight.reset();
    m_backoff.reset();
    m_unstored.reset();
    if (!what.keepVersion)
        m_version.clear();

    const Task<> source = m_source.forget();
    std::optional<Task<>> stored;
    if (what.includeSnapshot)
        stored = m_storedNodes.remove();
    // Files and entries of the first releases.
    const Task<bool> entry = m_services.preferences.remove(QStringLiteral("nodes_last_update"));
    const Task<bool> file = onWorker([path = m_services.supportFolder + QStringLiteral("/subscription.txt")] {
        return QFile::remove(path);
    });
    co_await source;
    co_await entry.end();
    if (co_await file)
        log(QStringLiteral("cleared legacy disk cache"));
    try {
        if (stored)
            co_await *stored;
    } catch (const std::exception&) {
        log(QStringLiteral("cannot remove the stored nodes: ") +
            redactSensitiveText(std::current_exception()));
    }
}

} // namespace vossik
