/*
 * Holds the rules of one airport and session in memory, fills them from the disk first and then
 * from the service, and tells observers when their content changes. What is held belongs to a
 * scope of airport, session generation and number. Loading and refreshing take the scope before
 * they wait and compare it afterwards, so that an answer for a former scope is dropped instead of
 * stored. A refresh goes through ensureLoaded(), runRefresh() and adopt(), which puts the rules in
 * force before it saves them.
 */
#include "rule_subscriptions/routing_rules.h"

#include "base/text.h"

namespace vossik {

using namespace std::chrono_literals;

// The cache and the query are built from m_services, since the parameter has been moved from by
// then.
RoutingRules::RoutingRules(Services services)
    : AccountBound(services.accountBound)
    , m_services(std::move(services))
    , m_cache(m_services.supportFolder, m_services.clock, m_services.log)
    , m_query({.calls = m_services.calls,
               .downloads = m_services.downloads,
               .geo = m_services.geo,
               .isLegacy = m_services.isLegacy,
               .clock = m_services.clock,
               .log = m_services.log}) {}

// --- Whose rules they are ---

QString RoutingRules::airportId() const {
    return trimmed(m_services.airport.effectiveAirportId());
}

RoutingRulesScope RoutingRules::currentScope() {
    // A changed airport or session is noticed here, at the next call, which drops the rules held
    // and lets the disk be read again.
    if (!m_scope || m_scope->airportId != airportId() ||
        m_scope->sessionGeneration != m_services.session.current()) {
        m_isLoaded = false;
        beginScope();
    }
    return *m_scope;
}

void RoutingRules::beginScope() {
    // The number sets apart two scopes with the same airport and session: leaveAccount() takes it
    // from 4 to 5, say, and work begun under 4 no longer passes isScopeCurrent().
    m_scope = RoutingRulesScope{airportId(), m_services.session.current(), m_scope ? m_scope->number + 1 : 0};
    m_rules.reset();
    m_query.forgetFailure();
}

// m_scope may lag behind until currentScope() runs, so the live airport and session are compared
// as well.
bool RoutingRules::isScopeCurrent(const RoutingRulesScope& scope) const {
    return scope == m_scope && scope.airportId == airportId() &&
           scope.sessionGeneration == m_services.session.current();
}

std::optional<RoutingRulesPack> RoutingRules::currentPack() {
    // Called for its effect: rules of a former airport or session are dropped before they could be
    // returned.
    currentScope();
    return m_rules ? std::optional(m_rules->pack) : std::nullopt;
}

void RoutingRules::resetForAirportChange() {
    m_isLoaded = false;
    m_refresh.reset();
    beginScope();
}

Task<> RoutingRules::leaveAccount() {
    m_refresh.reset();
    beginScope();
    co_await m_cache.clear();
}

// --- Getting them ---

Task<> RoutingRules::ensureLoaded() {
    const RoutingRulesScope scope = currentScope();
    if (m_isLoaded)
        co_return;
    // Callers that come while the disk is being read wait for the same task. A load begun for
    // another scope is not joined.
    if (!m_loading || m_loading->scope != scope)
        m_loading = Running<void>{scope, load(scope)};
    co_await m_loading->task;
}

Task<> RoutingRules::load(RoutingRulesScope scope) {
    std::optional<KeptRules> rules =
        co_await m_cache.loadFromDisk(scope.airportId, [this, scope] { return isScopeCurrent(scope); });
    if (!isScopeCurrent(scope))
        co_return;
    if (rules)
        log(QStringLiteral("cached pack loaded (version=%1, %2 min old)")
                .arg(rules->pack.version)
                .arg(std::chrono::floor<std::chrono::minutes>(m_services.clock.now() - rules->pack.fetchedAt)
                         .count()));
    m_rules = std::move(rules);
    // Set even when the disk had nothing, so that it is not read again within this scope.
    m_isLoaded = true;
}

Task<std::optional<RoutingRulesPack>> RoutingRules::refresh(bool isForced) {
    co_await ensureLoaded();
    const RoutingRulesScope scope = currentScope();
    if (!isForced && m_rules && m_rules->pack.isFresh(m_services.clock.now()))
        co_return m_rules->pack;
    // A forced caller also joins a request that is under way; a finished one is replaced.
    if (!isRefreshing(scope))
        m_refresh = Running<Pack>{scope, runRefresh(scope)};
    co_return co_await m_refresh->task;
}

Task<> RoutingRules::renew() {
    co_await ensureLoaded();
    if (isRefreshing(currentScope()))
        co_await m_refresh->task.end();
    // With its time cleared the pack no longer counts as fresh, so refresh(false) does not return
    // early with it.
    if (m_rules)
        m_rules->pack.fetchedAt = {};
    co_await refresh(false);
}

bool RoutingRules::isRefreshing(const RoutingRulesScope& scope) const {
    return m_refresh && m_refresh->scope == scope && !m_refresh->task.isFinished();
}

Task<std::optional<RoutingRulesPack>> RoutingRules::runRefresh(RoutingRulesScope scope) {
    try {
        const std::optional<QString> token = co_await m_services.accessToken();
        if (isScopeCurrent(scope) && token && !token->isEmpty()) {
            RoutingRulesRefreshOutcome outcome = co_await m_query.ask(scope.airportId, m_rules);
            if (isScopeCurrent(scope))
                co_await adopt(scope, std::move(outcome));
        }
    } catch (const Error& error) {
        log(QStringLiteral("refresh failed: ") + error.text());
    }
    // Reads what the present scope holds, so after a switch of airport the old rules are not
    // returned. Without a token, or after an error, this is what was there before.
    co_return currentPack();
}

// The former pack is taken by value so that its version, airport and time can be made equal; what
// still differs is content. A step from version 7 to 8 with the same lists is thus no change.
static bool hasSameRules(const RoutingRulesPack& pack, RoutingRulesPack former) {
    former.version = pack.version;
    former.airportId = pack.airportId;
    former.fetchedAt = pack.fetchedAt;
    return former == pack;
}

Task<> RoutingRules::adopt(RoutingRulesScope scope, RoutingRulesRefreshOutcome outcome) {
    if (outcome.isNotModified && m_rules) {
        // In memory alone: the next start asks again.
        m_rules->pack.fetchedAt = std::chrono::floor<std::chrono::microseconds>(m_services.clock.now());
        co_return;
    }
    if (!outcome.rules)
        co_return;
    const RoutingRulesPack former = m_rules ? m_rules->pack : RoutingRulesPack();
    // Stored before the observers are told, so that one who calls currentPack() gets the new
    // rules.
    m_rules = std::move(outcome.rules);
    if (!hasSameRules(m_rules->pack, former))
        m_changes.emit({});
    // They are in force although the disk may refuse them.
    const Task<> saving = m_cache.saveCache(*m_rules, [this, scope] { return isScopeCurrent(scope); });
    saving.ignoreFailure();
    co_await saving.end();
    co_await checkReferences();
}

Task<> RoutingRules::checkReferences() {
    const Pack pack = currentPack();
    if (!pack || pack->fetchedAt == m_checkedPack)
        co_return;
    // Marked before the wait, so that a second call in the meantime does not ask about the same
    // pack.
    m_checkedPack = pack->fetchedAt;
    try {
        if (!co_await m_services.geo.diffPackReferences(*pack))
            m_checkedPack = {}; // the core knows its data once it has connected
    } catch (const Error& error) {
        log(QStringLiteral("geo capability diff failed: ") + error.text());
    }
}

Task<std::optional<RoutingRulesPack>> RoutingRules::rulesForConnect() {
    co_await ensureLoaded();
    const RoutingRulesScope scope = currentScope();
    if (!m_rules && isRefreshing(scope)) {
        // A copy of the task, since m_refresh may be reset or replaced during the wait.
        const Task<Pack> running = m_refresh->task;
        if (!co_await LimitedAwaiter(m_services.clock, running, 3s)) {
            log(QStringLiteral("cold-start connect: in-flight refresh still running after 3s; proceeding "
                               "with null rules"));
        } else if (const Pack pack = currentPack(); pack && isScopeCurrent(scope)) {
            log(QStringLiteral(
                    "cold-start connect: awaited in-flight refresh, got %1 direct + %2 proxy entries")
                    .arg(pack->directDomains.size() + pack->directIps.size())
                    .arg(pack->proxyDomains.size()));
            co_return pack;
        }
    }
    // Reached with rules at hand, after the 3 s have run out, or when no refresh brought any. A
    // request still running is joined, and fresh rules cause none.
    refresh(false).detach();
    co_return currentPack();
}

} // namespace vossik
