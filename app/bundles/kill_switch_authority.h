// Decides when the service's kill switch ends: only when the service itself says so, in an answer that it has
// sealed, and the core agrees on which switch that is.
#pragma once

#include "bundles/bundle_account.h"

namespace vossik {

class KillSwitchAuthority {
public:
    KillSwitchAuthority(CoreBundles& core, BundleRuntimeService& runtime, BundleAccount& account,
                        LogLine log);

    // Writes down the switch that the core enforces, so that it holds after a restart too.
    Task<> journalKernelPolicy();
    // Clears the switch that holds if the state says that there is none. False when that did not work: then
    // the rest of the answer waits too.
    Task<bool> applyServerKillSwitchState(std::optional<KillSwitchState> state);

private:
    Task<> endNamelessSwitches(KillSwitchState state);
    Task<bool> clear(KillSwitchOwner owner, KillSwitchState state);
    Task<bool> clearJournaledKillSwitch(KillSwitchOwner owner);
    // In place of all engaged ones: there is one switch at a time.
    Task<bool> record(KillSwitchOwner owner, const char* failure);
    Task<> pruneKillSwitchJournal();
    void log(const QString& line) const { m_log(QStringLiteral("[BundleFetcher] ") + line); }

    CoreBundles& m_core;
    BundleRuntimeService& m_runtime;
    BundleAccount& m_account;
    const LogLine m_log;
};

} // namespace vossik
