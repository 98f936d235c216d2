#include "bundles/kill_switch_authority.h"

#include "base/text.h"

namespace vossik {

KillSwitchAuthority::KillSwitchAuthority(CoreBundles& core, BundleRuntimeService& runtime,
                                         BundleAccount& account, LogLine log)
    : m_core(core)
    , m_runtime(runtime)
    , m_account(account)
    , m_log(std::move(log)) {}

Task<> KillSwitchAuthority::journalKernelPolicy() {
    const std::optional<KillSwitchOwner> owner = m_runtime.currentKillSwitchOwner();
    if (m_account.hasAuthScope() && owner && !m_account.holds(*owner))
        co_await record(*owner, "kernel policy journal write failed");
}

Task<bool> KillSwitchAuthority::applyServerKillSwitchState(std::optional<KillSwitchState> state) {
    if (!state || state->isEngaged)
        co_return true;
    const std::uint64_t generation = m_account.generation();
    co_await endNamelessSwitches(*state);
    if (generation != m_account.generation())
        co_return false;
    const std::optional<KillSwitchOwner> held = m_runtime.currentKillSwitchOwner();
    // One that does not stop this client now may do so at another node.
    const std::optional<KillSwitchOwner> owner = held ? held : m_account.journaledSwitch();
    if (!owner || !state->evaluatedScopes.contains(owner->scope))
        co_return true;
    co_return co_await clear(*owner, *state) || !held;
}

// The core clears only a switch that it is told the name of.
Task<> KillSwitchAuthority::endNamelessSwitches(KillSwitchState state) {
    const auto covers = [&state](const std::optional<QString>& scope) {
        const QString name = trimmed(scope.value_or(QString()));
        return state.evaluatedScopes.contains(name.isEmpty() ? QStringLiteral("global") : name);
    };
    const std::optional<KillSwitchPolicy> held = m_runtime.status().value().killSwitchPolicy;
    if (m_runtime.isKillSwitchEngaged() && !m_runtime.currentKillSwitchOwner() &&
        covers(held ? held->scope : std::nullopt))
        m_runtime.releaseUnlessReported();
    if (m_runtime.isKillSwitchEngaged())
        co_return;
    Envelopes journal = m_account.journal();
    std::erase_if(journal, [&covers](const Json& envelope) {
        return isEngagedKillSwitch(envelope) && !killSwitchOwner(envelope) &&
               covers(textOf(member(*member(envelope, "payload"), "scope")));
    });
    co_await m_account.setJournal(std::move(journal), "cleared journal write failed");
}

Task<bool> KillSwitchAuthority::clear(KillSwitchOwner owner, KillSwitchState state) {
    const Json* const capability = m_core.bundleRuntimeCapability();
    const bool clearsWhileStopped = capability && boolOf(member(*capability, "offline_remote_clear")) == true;
    if (!m_core.clearsKillSwitches() || (!clearsWhileStopped && !m_runtime.status().value().running)) {
        log(QStringLiteral("remote clear requires a newer kernel"));
        m_runtime.markRemoteClearNeedsNewerCore();
        co_return false;
    }
    const std::uint64_t generation = m_account.generation();
    if (!co_await m_runtime.installSessionKey() || generation != m_account.generation())
        co_return false;

    const BundleRuntimeService::Clearing clearing = m_runtime.clearRemoteKillSwitch(owner);
    if (clearing.code == 0 || clearing.code == 2)
        log(QStringLiteral("remote kill switch cleared by signed server state"));
    if (clearing.code == 0) {
        co_await pruneKillSwitchJournal();
        if (generation == m_account.generation())
            co_await journalKernelPolicy(); // another switch may have stood behind it
        co_return true;
    }
    if (clearing.code == 2)
        co_return co_await clearJournaledKillSwitch(owner);
    // The core holds the switch for somebody else, maybe for the account before.
    const auto& other = clearing.other;
    if (clearing.code == 1 && !m_runtime.status().value().running && other &&
        state.evaluatedScopes.contains(other->scope)) {
        const std::optional<bool> isMeant = m_account.ownerMatchesScope(*other);
        if (isMeant == false)
            co_return co_await clearJournaledKillSwitch(owner);
        if (isMeant && co_await record(*other, "durable owner journal write failed") &&
            generation == m_account.generation())
            m_runtime.applyJournaledKillSwitch(journalEnvelope(*other));
    }
    log(QStringLiteral("authoritative remote kill-switch clear rejected: rc=%1").arg(clearing.code));
    co_return false;
}

// Releases what only our own record still holds.
Task<bool> KillSwitchAuthority::clearJournaledKillSwitch(KillSwitchOwner owner) {
    if (!m_account.holds(owner))
        co_return false;
    m_runtime.acknowledgeRemoteClear(owner);
    co_await pruneKillSwitchJournal();
    co_return true;
}

Task<bool> KillSwitchAuthority::record(KillSwitchOwner owner, const char* failure) {
    Envelopes journal = m_account.journal();
    std::erase_if(journal, isEngagedKillSwitch);
    journal.push_back(journalEnvelope(owner));
    return m_account.setJournal(std::move(journal), failure);
}

Task<> KillSwitchAuthority::pruneKillSwitchJournal() {
    Envelopes journal = m_account.journal();
    std::erase_if(journal, [](const Json& envelope) { return payloadKind(envelope) == killSwitchKind; });
    co_await m_account.setJournal(std::move(journal), "cleared journal write failed");
}

} // namespace vossik
