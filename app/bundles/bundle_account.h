// What the client keeps of the policy bundles of the signed-in account, in memory and on the disk: the
// envelopes that the core has confirmed, and how far it has asked the service.
#pragma once

#include "bundles/bundle_runtime_service.h"
#include "bundles/confirmed_journal.h"
#include "foundation/preferences_store.h"

namespace vossik {

class BundleAccount {
public:
    BundleAccount(BundleRuntimeService& runtime, PreferencesStore& preferences, const QString& supportFolder,
                  Clock& clock, LogLine log);

    // Ends when all that was kept of this account is known again, and its kill switch holds. The same account
    // once more changes nothing.
    Task<> setAuthScope(QString account, QString airportId);
    // Of what is kept only an engaged kill switch stays. Never fails.
    Task<> clearAuthScope();
    bool hasAuthScope() const { return !m_scopeDigest.isEmpty(); }
    // Who waited for something looks whether the account is still the same.
    std::uint64_t generation() const { return m_generation; }
    // Ends when `setAuthScope` has; nothing below may be used before.
    Task<> restored() const;

    const Envelopes& journal() const { return m_journal; }
    // Holds at once. False when the disk does not have it; then the log says so, with `failure`, and the next
    // call tries again, also with the same journal.
    Task<bool> setJournal(Envelopes journal, const char* failure);
    bool holds(const KillSwitchOwner& owner) const;
    std::optional<KillSwitchOwner> journaledSwitch() const;

    // Those of the kinds, with 0 for what was never asked for.
    BundleCursors resolveCursors(const QStringList& kinds) const;
    // The reason is for the log.
    Task<> setCursors(BundleCursors cursors, const char* reason);
    // Makes the service send all of this kind again.
    void forgetCursor(const QString& kind) { m_cursors.erase(kind); }

    // Whether a switch of this scope is for this client; none when nobody here can tell.
    std::optional<bool> ownerMatchesScope(const KillSwitchOwner& owner) const;
    // Whether the envelope stops this client. One for another node does not: the core looks at the node when
    // the client connects.
    bool stopsClient(const Json& envelope) const;

    // The service may have stopped this client by a switch that the core does not have: it is asked for it
    // again.
    bool isKillSwitchConfirmationPending = false;

private:
    Task<> restorePersistedSinceSeq(std::uint64_t generation);
    void change(const QString& account, const QString& airportId, const QString& scope);
    QString keyOf(const char* name) const { return QLatin1StringView(name) + u'.' + m_scopeDigest; }
    void log(const QString& line) const { m_log(QStringLiteral("[BundleFetcher] ") + line); }

    BundleRuntimeService& m_runtime;
    PreferencesStore& m_preferences;
    Clock& m_clock;
    const LogLine m_log;
    ConfirmedJournal m_files;

    QString m_account;
    QString m_airportId;
    QString m_scopeDigest; // names the account and the airport without telling them
    std::uint64_t m_generation = 0;
    std::optional<Task<>> m_restoring;
    Envelopes m_journal;
    std::uint64_t m_journalVersion = 0;
    std::uint64_t m_storedVersion = 0;
    BundleCursors m_cursors;
};

} // namespace vossik
