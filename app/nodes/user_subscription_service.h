// The subscriptions that the user brought himself: keeps them, fetches their nodes, and knows which node is
// the exit of the chain.
#pragma once

#include "base/async/notifier.h"
#include "core_bridge/core_capabilities.h"
#include "foundation/http_client.h"
#include "foundation/secure_storage.h"
#include "nodes/chain_exit.h"

namespace vossik {

// All that changes or reads what is stored waits for the first load, and fails when that fails.
class UserSubscriptionService {
public:
    UserSubscriptionService(SecureStorageService& storage, HttpClient& http, Clock& clock, LogLine log,
                            LogLine print);

    // Loads what is stored, once; after a failure the next call tries again.
    Task<> ensureInitialized();
    bool isInitialized() const { return m_isInitialized; }

    const QList<UserSubscription>& subscriptions() const { return m_state.subscriptions; }
    // Those fetched since the start, in the order of their subscriptions.
    QList<std::pair<UserSubscription, ServerNode>> nodes() const;
    // Told after each change of the subscriptions, their nodes or the chain.
    [[nodiscard]] Subscription observe(std::function<void()> observer) {
        return m_changed.listen([observer = std::move(observer)](const auto&) { observer(); });
    }

    // Whether a text that the user entered can name nodes: a web address, or a link to a node.
    static bool isImportable(const QString& link);
    // Fetches the nodes behind it, as a new subscription unless there is one with this link. Fails when there
    // are none, and leaves no new one behind.
    Task<> import(QString link);
    Task<> add(UserSubscription subscription);
    Task<> remove(QString id);
    // Fetches the nodes anew. After a failure, which it throws, those of before stay. An answer without nodes
    // gives none and changes nothing either.
    Task<QList<ServerNode>> refresh(QString id);
    // Those of all subscriptions. Tries each, and then throws the first failure.
    Task<> refreshAll();

    // --- The chain ---

    bool isChainEnabled() const { return m_state.isChainEnabled; }
    // Whether a connection made now would go through an exit of the user's.
    bool isChainExitActive() const;
    // Chooses the exit and turns the chain on. Fails with a ChainProxyException for a node that cannot be
    // one; after any failure all is as before.
    Task<> selectChainExit(QString subscriptionId, ServerNode node);
    Task<> disableChain();
    // For another user of this computer: it is off from here on, also when the disk refuses that and this
    // fails.
    Task<> leaveChain();
    // The exit for a connection; none while the chain is off. When it cannot be used this fails with a
    // ChainProxyException, and then there must be no connection: traffic never leaves by another way.
    Task<std::optional<ServerNode>> resolveChainExit(OutboundChainCapabilities capabilities);

private:
    struct State {
        QList<UserSubscription> subscriptions;
        bool isChainEnabled = false;
    };

    Task<> load();
    Task<> ensureChainStateLoaded();
    Task<> change(std::function<void(State&)> change, bool holdsAnyway = false);
    Task<> changeNow(std::function<void(State&)> change, bool holdsAnyway);
    static void switchChainOff(State& state);
    Task<> write(State former, State next);
    Task<> writeChainSwitch(bool isEnabled);
    Task<QList<ServerNode>> fetch(UserSubscription subscription);
    const UserSubscription* find(const QString& id) const;
    QList<ServerNode> nodesOf(const QString& id) const;
    void log(const QString& line) const { m_log(QStringLiteral("[UserSubscriptionService] ") + line); }

    SecureStorageService& m_storage;
    HttpClient& m_http;
    Clock& m_clock;
    const LogLine m_log;
    const LogLine m_print;

    bool m_isInitialized = false;
    SingleFlight<> m_loading;
    State m_state;
    bool m_isDiskUnknown = false;                 // it has refused some of a former state
    std::map<QString, QList<ServerNode>> m_nodes; // by the id of their subscription
    Serial m_changes;
    Stream<std::monostate> m_changed;
};

} // namespace vossik
