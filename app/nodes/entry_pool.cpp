#include "nodes/entry_pool.h"

#include "api/provider_selection.h"
#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/product_settings.h"
#include "foundation/redaction.h"
#include "identity/account_identifier.h"
#include "nodes/entry_address.h"

#include <algorithm>

namespace vossik {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using std::chrono::system_clock;

static constexpr qsizetype largestSnapshot = 33'558'528;
static constexpr std::size_t mostSamples = 64;

namespace {

struct StoredList {
    bool isOfScope = false;
    std::optional<EntryPoolManifest> manifest; // none when it cannot be used
};

StoredList readList(const QString& text, const QString& scope) {
    const std::optional<Json> record = parseJson(text);
    const Json* const snapshot = record ? member(*record, "snapshot") : nullptr;
    if (!snapshot || textOf(member(*record, "scope")) != scope)
        return {};
    const system_clock::time_point fetchedAt{
        milliseconds(asInt(member(*snapshot, "fetched_at")).value_or(0))};
    return {true, EntryPoolManifest::fromJson(*snapshot, fetchedAt, true)};
}

QString endpointOf(const EntryPoolMember& member, const ServerNode& node) {
    return member.addr + u':' + QString::number(portOf(member, node));
}

} // namespace

EntryPool::EntryPool(Services services)
    : AccountBound(services.accountBound)
    , m_services(std::move(services))
    , m_state(m_services.clock) {}

// --- Whose list it is ---

void EntryPool::syncScope() {
    const QString account = accountScopeOf(m_services.accountId());
    const QString scope =
        account.isEmpty() ? QString() : jsonText({m_services.airport.effectiveAirportId(), account});
    if (scope != m_scope || m_session != m_services.session.current()) {
        resetState();
        m_scope = scope;
        m_session = m_services.session.current();
    }
    if (m_manifest && providerDecision() && !isServiceEnabled("entry.pool") &&
        !isServiceEnabled("entry.pool.page")) {
        resetState();
        m_isLoaded = true;
        forgetStored().ignoreFailure();
    }
}

void EntryPool::resetState() {
    ++m_run;
    m_isLoaded = false;
    m_manifest.reset();
    m_state.reset();
    m_pageCache.clear();
    m_samples.clear();
    m_engagements.clear();
    m_soughtAt.reset();
    m_loading.forget();
    m_refreshing.forget();
}

Task<> EntryPool::leaveAccount() {
    resetState();
    m_scope.clear();
    m_timer.cancel();
    co_await forgetStored();
}

Task<> EntryPool::forgetStored() {
    return m_storing.add([this] { return m_services.storage.remove(storedNames::entryPoolSnapshot); });
}

bool EntryPool::isCurrent(std::uint64_t run) {
    syncScope();
    return run == m_run && !m_scope.isEmpty();
}

// None before the service has told what it offers.
const Json* EntryPool::providerDecision() const {
    const std::optional<AirportProfile>& profile = m_services.airport.current();
    return profile && profile->providerApiSelection ? &*profile->providerApiSelection : nullptr;
}

bool EntryPool::isServiceEnabled(const char* action) const {
    const Json* const selection = providerDecision();
    const Json* const actions = selection ? member(*selection, "authenticated_read_actions") : nullptr;
    return actions && takesChanges(*selection) && actions->is_array() &&
           std::ranges::find(*actions, Json(action)) != actions->end();
}

// --- The list ---

Task<> EntryPool::ensureLoaded() {
    syncScope();
    if (m_isLoaded || m_scope.isEmpty())
        co_return;
    co_await m_loading.run([this] { return load(); });
    syncScope();
}

Task<> EntryPool::load() {
    const std::uint64_t run = m_run;
    try {
        const std::optional<QString> text = co_await m_storing.add(
            [this] { return m_services.storage.read(storedNames::entryPoolSnapshot); });
        StoredList stored;
        if (text && isCurrent(run))
            stored = co_await onWorker([text = *text, scope = m_scope] { return readList(text, scope); });
        if (!isCurrent(run))
            co_return;
        m_isLoaded = true;
        if (!stored.isOfScope)
            co_return;
        std::optional<EntryPoolManifest>& manifest = stored.manifest;
        if (manifest && isInForce(*manifest)) {
            log(QStringLiteral("restored %1 pools / %2 hosts from cache")
                    .arg(manifest->pools.size())
                    .arg(manifest->hosts.size()));
            install(std::move(*manifest), false);
            co_return;
        }
        if (manifest)
            log(QStringLiteral("cached candidate set expired (older than 7d) — discarded"));
        co_await forgetStored();
    } catch (const std::exception&) {
        log(QStringLiteral("cache restore failed: ") + redactSensitiveText(std::current_exception()));
    }
}

// An old list leads to entries that may be gone.
bool EntryPool::isInForce(const EntryPoolManifest& manifest) const {
    return m_services.clock.now() - manifest.fetchedAt <= 7 * 24h;
}

void EntryPool::install(EntryPoolManifest manifest, bool isReprobe) {
    m_state.applyManifest(manifest);
    if (isReprobe)
        m_state.resetBackoff();
    m_manifest = std::move(manifest);
}

Task<> EntryPool::store(std::uint64_t run) {
    try {
        const QString text = co_await onWorker([scope = m_scope, manifest = *m_manifest] {
            const QByteArray record = jsonBytes({{"scope", scope}, {"snapshot", manifest.toJson()}});
            if (record.size() > largestSnapshot)
                throw StateError(QStringLiteral("entry cache exceeds aggregate budget"));
            return QString::fromUtf8(record);
        });
        co_await m_storing.add([this, run, text] {
            return isCurrent(run) ? m_services.storage.write(storedNames::entryPoolSnapshot, text)
                                  : afterOthers();
        });
    } catch (const std::exception&) {
        log(QStringLiteral("cache operation failed: ") + redactSensitiveText(std::current_exception()));
    }
}

void EntryPool::onVersionSignal(const QString& version) {
    syncScope();
    if (m_scope.isEmpty() || (m_manifest && isInForce(*m_manifest) && m_manifest->version == version))
        return;
    // Every answer of the service names one, also while the list itself cannot be had, and gateways may not
    // agree about it.
    const std::chrono::nanoseconds now = m_services.clock.steady();
    if (m_soughtAt && now - *m_soughtAt < 1min)
        return;
    m_soughtAt = now;
    requestRefresh(QStringLiteral("version-header")).detach();
}

void EntryPool::setVisible(bool isVisible) {
    if (std::exchange(m_isVisible, isVisible) == isVisible || !isVisible)
        return;
    m_state.resetBackoff();
    requestRefresh(QStringLiteral("foreground")).detach();
}

Task<> EntryPool::requestRefresh(QString reason) {
    if (const std::optional<Task<>> running = m_refreshing.running()) {
        co_await running->end();
        if (reason != QStringLiteral("subscription"))
            co_return;
    }
    co_await m_refreshing.run([this, reason] { return runRefresh(reason); });
}

Task<> EntryPool::runRefresh(QString reason) {
    co_await ensureLoaded();
    const std::uint64_t run = m_run;
    if (!isCurrent(run))
        co_return;
    // From the first one on, for as long as this account is signed in.
    if (!m_timer.isActive())
        m_timer = m_services.clock.every(10min, [this] {
            if (m_isVisible)
                requestRefresh(QStringLiteral("timer")).detach();
        });
    co_await flushProbeReports();
    const bool isPaged = isServiceEnabled("entry.pool.page");
    if (!isCurrent(run) || (!isPaged && !isServiceEnabled("entry.pool")))
        co_return;
    Json answer;
    try {
        answer = co_await ask(isPaged, reason == QStringLiteral("subscription"));
    } catch (const std::exception&) {
        log(QStringLiteral("refresh(%1) failed: %2")
                .arg(reason, redactSensitiveText(std::current_exception())));
        co_return;
    }
    if (isCurrent(run) && co_await accept(std::move(answer), isPaged, reason) && isCurrent(run))
        co_await store(run);
}

Task<Json> EntryPool::ask(bool isPaged, bool isFresh) {
    if (isPaged)
        return m_pageCache.downloadPaged(
            isFresh, [this, run = m_run] { return isCurrent(run) && isServiceEnabled("entry.pool.page"); },
            [this](Json parameters) {
                return m_services.calls.request(QStringLiteral("entry.pool.page"), std::move(parameters));
            });
    return m_services.calls.request(
        QStringLiteral("entry.pool"),
        {{"known_version", isFresh || !m_manifest ? QString() : m_manifest->version}});
}

Task<bool> EntryPool::accept(Json answer, bool isPaged, QString reason) {
    const std::uint64_t run = m_run;
    const bool isReprobe = boolOf(member(answer, "reprobe")).value_or(false);
    const system_clock::time_point now = m_services.clock.now();
    if (boolOf(member(answer, "unchanged")).value_or(false)) {
        if (!m_manifest || asText(member(answer, "version")) != m_manifest->version)
            co_return false;
        EntryPoolManifest same = *m_manifest;
        same.fetchedAt = now;
        same.probePolicy = EntryProbePolicy::parse(member(answer, "probe")).value_or(same.probePolicy);
        install(std::move(same), isReprobe);
        co_return true;
    }
    std::optional<EntryPoolManifest> manifest = co_await onWorker([answer = std::move(answer), now, isPaged] {
        return EntryPoolManifest::fromJson(answer, now, isPaged);
    });
    if (!isCurrent(run))
        co_return false;
    if (!manifest) {
        m_services.journal(QStringLiteral("entry-pool"),
                           QStringLiteral("unparseable entry.pool payload (reason=%1)").arg(reason));
        co_return false;
    }
    const bool isNew = !m_manifest || m_manifest->version != manifest->version;
    log(QStringLiteral("candidate set %1 reason=%2 pools=%3 hosts=%4 truncated=%5")
            .arg(isNew ? QStringLiteral("updated") : QStringLiteral("reloaded"), reason)
            .arg(manifest->pools.size())
            .arg(manifest->hosts.size())
            .arg(jsonText(manifest->isTruncated)));
    install(std::move(*manifest), isReprobe);
    co_return true;
}

Task<> EntryPool::flushProbeReports() {
    if (m_samples.empty())
        co_return;
    Json samples = Json::array();
    for (Json& sample : std::exchange(m_samples, {}))
        samples.push_back(std::move(sample));
    const std::size_t count = samples.size();
    const std::uint64_t run = m_run;
    try {
        const Json answer = co_await m_services.calls.request(QStringLiteral("entry.probe"),
                                                              {{"samples", std::move(samples)}});
        const QString version = readOptionalText(member(answer, "pool_version")).value_or(QString());
        if (isCurrent(run) && !version.isEmpty())
            onVersionSignal(version);
    } catch (const std::exception&) {
        log(QStringLiteral("probe report failed (%1 samples dropped): %2")
                .arg(count)
                .arg(redactSensitiveText(std::current_exception())));
    }
}

// --- The way to a node ---

std::optional<EntryPool::Place> EntryPool::find(const ServerNode& node) const {
    if (!m_manifest || !isInForce(*m_manifest))
        return std::nullopt;
    QString host = originHost(node).trimmed().toLower();
    if (host.startsWith(u'[') && host.endsWith(u']'))
        host = host.sliced(1, host.size() - 2).trimmed();
    const QString port = QString::number(originPort(node));
    const QString withPort =
        (host.contains(u':') ? QStringLiteral("[%1]:%2") : QStringLiteral("%1:%2")).arg(host, port);
    for (const QString& name : {withPort, host})
        if (const auto found = m_manifest->hosts.find(name); found != m_manifest->hosts.end())
            return Place{name, found->second};
    return std::nullopt;
}

Task<ServerNode> EntryPool::rewriteForConnect(ServerNode node) {
    co_await ensureLoaded();
    const std::optional<Place> place = find(node);
    if (!place)
        co_return atOrigin(node);
    const std::optional<EntryPoolMember> entry = m_state.currentMember(place->pool);
    if (!entry) {
        log(QStringLiteral("host=%1 pool=%2 all members failed — keeping the subscription address")
                .arg(place->host, place->pool));
        co_return atOrigin(node);
    }
    const QString endpoint = endpointOf(*entry, node);
    EntryEngagement& engagement = m_engagements[place->pool];
    if (engagement.endpoint != endpoint)
        engagement = {endpoint, m_services.clock.steady()};
    log(QStringLiteral("host=%1 pool=%2 addr=%3 priority=%4 reason=%5")
            .arg(place->host, place->pool, entry->addr)
            .arg(entry->priority)
            .arg(m_state.isDegraded(place->pool) ? QStringLiteral("degraded") : QStringLiteral("primary")));
    co_return rewriteNode(node, *entry);
}

Task<ServerNode> EntryPool::rewriteForProbe(ServerNode node) {
    co_await ensureLoaded();
    const std::optional<Place> place = find(node);
    const std::optional<EntryPoolMember> entry =
        place ? m_state.peekCurrentMember(place->pool) : std::nullopt;
    co_return entry ? rewriteNode(node, *entry) : node;
}

Task<bool> EntryPool::isEntryPoolMapped(ServerNode node) {
    co_await ensureLoaded();
    co_return find(node) || isAtEntry(node);
}

std::optional<EntryPoolMember> EntryPool::dialledMember(const QString& pool, const ServerNode& node,
                                                        const ServerNode& dialled) {
    const QString address = nameOfServer(dialled);
    for (const EntryPoolMember& entry : m_state.members(pool))
        if (entry.addr == address && portOf(entry, node) == dialled.port())
            return entry;
    return std::nullopt;
}

void EntryPool::addSample(const Place& place, const ServerNode& node, const EntryPoolMember& member,
                          Json result) {
    Json sample = {{"host", place.host},
                   {"pool_id", place.pool},
                   {"addr", member.addr},
                   {"port", portOf(member, node)},
                   {"sampled_at", unixSeconds(m_services.clock.now())},
                   {"client_region", nullptr},
                   {"loss_ppm", nullptr}};
    sample.update(result);
    if (m_samples.size() == mostSamples)
        m_samples.pop_front();
    m_samples.push_back(std::move(sample));
}

void EntryPool::reportFailure(EntryFailure failure) {
    syncScope();
    const std::optional<Place> place = find(failure.node);
    if (!place)
        return;
    const EntryFailureClass type = classify(failure);
    const bool isLocal = type.scope == QStringLiteral("local");
    // A connect that failed early does not tell what it dialled.
    const bool isKnown = failure.dialled || isAtEntry(failure.node);
    const std::optional<EntryPoolMember> blamed =
        isKnown ? dialledMember(place->pool, failure.node, failure.dialled.value_or(failure.node))
                : m_state.currentMember(place->pool);
    if (!blamed) {
        // The node's own address has failed too, so none of them can be told from the others.
        if (!isLocal && !m_state.currentMember(place->pool))
            m_state.forgetFailures(place->pool);
        return;
    }
    if (!isLocal) {
        // It may be listed twice: by its own port, and by that of the node.
        const QString endpoint = endpointOf(*blamed, failure.node);
        for (const EntryPoolMember& entry : m_state.members(place->pool))
            if (endpointOf(entry, failure.node) == endpoint)
                m_state.markFailed(place->pool, entry);
        m_engagements.erase(place->pool);
    }
    Json diagnostic = type.toJson();
    diagnostic["client_version"] = product::version.toString();
    if (failure.coreVersion)
        diagnostic["core_version"] = *failure.coreVersion;
    diagnostic["mode"] = failure.tunnelMode;
    if (!failure.attemptId.isEmpty())
        diagnostic["attempt_id"] = failure.attemptId;
    if (failure.duration)
        diagnostic["elapsed_ms"] = failure.duration->count();
    addSample(*place, failure.node, *blamed,
              {{"success", false},
               {"rtt_ms", nullptr},
               {"error_code", isLocal ? QStringLiteral("config_invalid") : failure.kind},
               {"selected", true},
               {"diagnostic", std::move(diagnostic)}});
    if (isLocal)
        return;
    const std::optional<EntryPoolMember> next = m_state.currentMember(place->pool);
    log(QStringLiteral("entry failed pool=%1 addr=%2 next=%3")
            .arg(place->pool, blamed->addr, next ? next->addr : QStringLiteral("dns-fallback")));
}

void EntryPool::noteHealthy(const ServerNode& node, const ServerNode& dialled) {
    syncScope();
    const std::optional<Place> place = find(node);
    const std::optional<EntryPoolMember> entry = place ? m_state.currentMember(place->pool) : std::nullopt;
    if (!entry || dialledMember(place->pool, node, dialled) != entry)
        return;
    const QString endpoint = endpointOf(*entry, node);
    const std::chrono::nanoseconds now = m_services.clock.steady();
    EntryEngagement& engagement = m_engagements[place->pool];
    if (engagement.endpoint != endpoint)
        engagement = {endpoint, now};
    if (engagement.isReported || now - engagement.since < 10min)
        return;
    engagement.isReported = true;
    addSample(*place, node, *entry,
              {{"success", true}, {"rtt_ms", nullptr}, {"error_code", nullptr}, {"selected", true}});
    log(QStringLiteral("engaged pool=%1 addr=%2 after %3 min")
            .arg(place->pool, entry->addr)
            .arg((now - engagement.since) / 1min));
}

Task<std::optional<QString>> EntryPool::failBack(ServerNode node) {
    syncScope();
    const std::uint64_t run = m_run;
    const std::optional<Place> place = find(node);
    if (!place || !m_state.isProbeDue(place->pool))
        co_return std::nullopt;
    std::optional<EntryPoolMember> promoted;
    for (const EntryPoolMember& entry : m_state.betterMembers(place->pool)) {
        ProbeOutcome result;
        try {
            result = co_await m_services.probe(rewriteNode(node, entry));
        } catch (const std::exception&) {
            log(QStringLiteral("probe threw (treated inconclusive): ") +
                redactSensitiveText(std::current_exception()));
        }
        if (!isCurrent(run))
            co_return std::nullopt;
        const bool isConfiguration =
            result.stage == QStringLiteral("build") || result.reason == QStringLiteral("config");
        if (!result.success && (!result.provesFailure() || isConfiguration))
            continue;
        Json sample = {{"success", result.success},
                       {"rtt_ms", result.rttMs ? Json(*result.rttMs) : Json()},
                       {"error_code", result.success || !result.reason ? Json() : Json(*result.reason)},
                       {"selected", false}};
        if (!result.success)
            sample["diagnostic"] = {{"stage", result.stage.value_or(QStringLiteral("unknown"))},
                                    {"reason", result.reason.value_or(QStringLiteral("unclassified"))},
                                    {"scope", "path"},
                                    {"client_version", product::version.toString()}};
        addSample(*place, node, entry, std::move(sample));
        if (!result.success)
            m_state.markFailed(place->pool, entry);
        else if (!promoted)
            promoted = m_state.recordProbeSuccess(place->pool, entry);
    }
    m_state.advanceBackoff(place->pool);
    if (!promoted)
        co_return std::nullopt;
    log(QStringLiteral("failback pool=%1 addr=%2 priority=%3")
            .arg(place->pool, promoted->addr)
            .arg(promoted->priority));
    co_return promoted->addr;
}

void EntryPool::startAfresh() {
    m_state.resetBackoff();
}

} // namespace vossik
