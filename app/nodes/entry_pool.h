// Reaches the account's nodes at the entries that the service lists for them: goes on to the next one when an
// entry fails, and back to a better one that works again.
#pragma once

#include "foundation/account_bound.h"
#include "foundation/airport_config.h"
#include "foundation/secure_storage.h"
#include "foundation/service_calls.h"
#include "identity/session_generation.h"
#include "nodes/entry_failure.h"
#include "nodes/entry_page_cache.h"
#include "nodes/entry_pool_state.h"

#include <deque>

namespace vossik {

// None of this fails: without a list, the nodes are dialled at their own addresses.
class EntryPool final : public AccountBound {
public:
    struct Services {
        AccountBoundList& accountBound;
        ServiceCalls& calls;
        SecureStorageService& storage;
        AirportConfig& airport;
        const SessionGeneration& session;
        std::function<QString()> accountId;
        // Beside a running tunnel.
        std::function<Task<ProbeOutcome>(ServerNode)> probe;
        Clock& clock;
        LogLine log;
        JournalLine journal;
    };
    explicit EntryPool(Services services);

    // --- The way to a node ---

    // The node at its best entry that works.
    Task<ServerNode> rewriteForConnect(ServerNode node);
    // The same for a latency test, which says nothing of it in the log and binds no later connect to it.
    Task<ServerNode> rewriteForProbe(ServerNode node);
    Task<bool> isEntryPoolMapped(ServerNode node);
    void reportFailure(EntryFailure failure);
    // The connection works, and has for a while.
    void noteHealthy(const ServerNode& node, const ServerNode& dialled);
    // Looks, when it is time, whether a better entry works again. Gives its address when the next connect
    // dials that.
    Task<std::optional<QString>> failBack(ServerNode node);
    // After a sleep of the computer, or when its network has returned: better entries are tried with the next
    // look.
    void startAfresh();

    // --- The list ---

    // The reason is for the log. "subscription" asks for the whole list, since the nodes may be others.
    Task<> requestRefresh(QString reason);
    void onVersionSignal(const QString& version);
    // Behind a hidden window it asks only for what the service says is new.
    void setVisible(bool isVisible);

    Task<> leaveAccount() override;

private:
    struct Place {
        QString host; // as the list has it
        QString pool;
    };
    struct EntryEngagement {
        QString endpoint;
        std::chrono::nanoseconds since;
        bool isReported = false;
    };

    // Also drops a list that the service has withdrawn.
    void syncScope();
    void resetState();
    const Json* providerDecision() const;
    bool isServiceEnabled(const char* action) const;
    bool isCurrent(std::uint64_t run);
    Task<> ensureLoaded();
    Task<> load();
    Task<> runRefresh(QString reason);
    Task<Json> ask(bool isPaged, bool isFresh);
    // Whether there is something new to store.
    Task<bool> accept(Json answer, bool isPaged, QString reason);
    bool isInForce(const EntryPoolManifest& manifest) const;
    void install(EntryPoolManifest manifest, bool isReprobe);
    Task<> store(std::uint64_t run);
    Task<> forgetStored();
    Task<> flushProbeReports();
    void addSample(const Place& place, const ServerNode& node, const EntryPoolMember& member, Json result);

    std::optional<Place> find(const ServerNode& node) const;
    std::optional<EntryPoolMember> dialledMember(const QString& pool, const ServerNode& node,
                                                 const ServerNode& dialled);
    void log(const QString& line) const { m_services.log(QStringLiteral("[EntryPool] ") + line); }

    const Services m_services;
    QString m_scope; // airport and account; empty for nobody
    std::uint64_t m_session = 0;
    std::uint64_t m_run = 0; // grows with each reset
    bool m_isLoaded = false;
    std::optional<EntryPoolManifest> m_manifest;
    EntryPoolState m_state;
    EntryPageCache m_pageCache;
    std::deque<Json> m_samples; // for the service
    std::map<QString, EntryEngagement> m_engagements;
    std::optional<std::chrono::nanoseconds> m_soughtAt; // because the service named another version
    SingleFlight<> m_loading;
    SingleFlight<> m_refreshing;
    Serial m_storing;
    Timer m_timer;
    bool m_isVisible = true;
};

} // namespace vossik
