// Follows the policy bundles in the core, and holds the kill switch by which the service stops its clients.
// Once engaged, the switch stays so whatever the core tells later, until the service clears it or the account
// changes. One for a single node holds only while the client is at that node.
#pragma once

#include "base/async/notifier.h"
#include "bundles/bundle_status.h"
#include "core_bridge/core_bundles.h"

namespace vossik {

struct KillSwitchEvent {
    bool isEngaged = false;
    std::optional<KillSwitchPolicy> policy;

    QString text() const;
};

class BundleRuntimeService {
public:
    struct Services {
        CoreBundles& core;
        Clock& clock;
        // The secret under which the core keeps bundles from one start to the next, in hexadecimal. May fail.
        std::function<Task<QString>()> sessionKeyHexProvider;
        // Ends the connection, because the service stops this client.
        std::function<Task<>()> disconnectHandler;
        LogLine log;
    };
    explicit BundleRuntimeService(Services services);

    // Asks the core now, and every second from here on.
    void startPeriodicPoll();
    const BundleRuntimeStatus& refreshStatus();

    const Notifier<BundleRuntimeStatus>& status() const { return m_status; }
    bool isKillSwitchEngaged() const { return m_status.value().killSwitchEngaged; }
    // Tells when the switch engages and when it is released, and again when only a newer core can release it.
    const Stream<KillSwitchEvent>& killSwitch() const { return m_killSwitch; }
    // The service has cleared the switch, and this core cannot do it.
    bool remoteClearNeedsNewerCore() const { return m_remoteClearNeedsNewerCore; }
    // The switch that holds, when it is known well enough to be cleared.
    std::optional<KillSwitchOwner> currentKillSwitchOwner() const;
    // The one node that it stops, "<host>:<port>"; empty when none holds, or one for all.
    QString onlyStoppedNode() const;

    // While the result lives, an engaging switch ends no connection: whoever makes one looks at it himself.
    [[nodiscard]] std::shared_ptr<const void> suppressDisconnect();

    // For whom the core judges the policies. What is not given stays as it was.
    struct ClientIdentity {
        std::optional<QString> authAccountHash = {};
        std::optional<QString> airportId = {};
        std::optional<QString> nodeId = {}; // "<host>:<port>"
    };
    int updateClientIdentity(const ClientIdentity& changes);
    const QString& nodeId() const { return m_nodeId; }
    // When the account is left.
    void forgetClient();

    // These answer the core's code, see `CoreBundles`.
    Task<int> loadMany(Json envelopes);
    Task<int> activate(QString bundleId);
    // False when the core does not take the key, without which it clears no switch.
    Task<bool> installSessionKey();
    // Makes the core ready to take the confirmed bundles again.
    Task<bool> recoverBundleSession();

    // --- The kill switch, as `KillSwitchAuthority` decides ---

    struct Clearing {
        int code = 0; // 0 cleared, 1 another one holds, 2 cleared but for our record
        std::optional<KillSwitchOwner> other = {}; // that one, if the core names it
    };
    Clearing clearRemoteKillSwitch(const KillSwitchOwner& owner);
    // Engages the switch of an envelope that was confirmed earlier.
    void applyJournaledKillSwitch(const Json& envelope);
    // The core has no such switch any more.
    void acknowledgeRemoteClear(const KillSwitchOwner& owner);
    void releaseKillSwitchForScopeChange();
    // From here on it holds only while the core reports one.
    void releaseUnlessReported();
    void markRemoteClearNeedsNewerCore();

private:
    std::optional<BundleRuntimeStatus> readStatus();
    void applyStatus(BundleRuntimeStatus status, bool mayRelease = false);
    template <class Policy>
    void logNewPolicies(const ActivePolicies<Policy>& former, const ActivePolicies<Policy>& present) const;
    void release();
    Task<> endConnection();
    void log(const QString& line) const { m_services.log(QStringLiteral("[BundleRuntime] ") + line); }

    const Services m_services;
    Notifier<BundleRuntimeStatus> m_status;
    Stream<KillSwitchEvent> m_killSwitch;
    bool m_remoteClearNeedsNewerCore = false;
    std::weak_ptr<const void> m_suppression;
    QString m_authAccountHash;
    QString m_airportId;
    QString m_nodeId;
    Timer m_poll;
};

} // namespace vossik
