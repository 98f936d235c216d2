// The service's word over its clients: the policies that it publishes, the switch by which it stops them, and
// newer versions.
#pragma once

#include "bundles/bundle_fetcher.h"
#include "bundles/post_update_cleanup.h"
#include "bundles/update_service.h"
#include "connection/connect_failure_message.h"
#include "shell/services/node_services.h"
#include "shell/services/rule_services.h"
#include "tunnel/startup_recovery.h"

namespace vossik {

struct PolicyServices {
private:
    const ClientPlace& m_place;
    StorageServices& m_storage;
    CoreServices& m_core;
    ServiceRoad& m_road;
    AccountServices& m_account;
    NodeServices& m_nodes;
    RuleServices& m_rules;
    const std::function<Task<bool>()> m_disconnect;
    const std::function<Task<bool>()> m_finishCleanup;
    Clock& m_clock = m_storage.clock;
    const LogLine& m_log = m_storage.log;

public:
    // `disconnect` ends the connection, `finishCleanup` goes on with that; true when nothing of it is left.
    PolicyServices(const ClientPlace& place, StorageServices& storage, CoreServices& core, ServiceRoad& road,
                   AccountServices& account, NodeServices& nodes, RuleServices& rules,
                   std::function<Task<bool>()> disconnect, std::function<Task<bool>()> finishCleanup)
        : m_place(place)
        , m_storage(storage)
        , m_core(core)
        , m_road(road)
        , m_account(account)
        , m_nodes(nodes)
        , m_rules(rules)
        , m_disconnect(std::move(disconnect))
        , m_finishCleanup(std::move(finishCleanup)) {}

    CoreBundles coreBundles{m_core.bindings, m_log};
    BundleRuntimeService runtime{{.core = coreBundles,
                                  .clock = m_clock,
                                  .sessionKeyHexProvider = [this] { return sessionKeyHex(); },
                                  .disconnectHandler = [this] { return endConnection(); },
                                  .log = m_log}};
    BundleFetcher fetcher{{.accountBound = m_storage.accountBound,
                           .calls = m_road.api,
                           .core = coreBundles,
                           .runtime = runtime,
                           .preferences = m_storage.preferences,
                           .clock = m_clock,
                           .random = m_storage.random,
                           .supportFolder = m_place.supportFolder,
                           .buildChannel = product::buildChannel.toString(),
                           .log = m_log}};
    UpdateService updates{{.calls = m_road.api,
                           .preferences = m_storage.preferences,
                           .clock = m_clock,
                           .runtimeInfo = m_core.runtimeInfo,
                           .machine = m_storage.readMachine,
                           .log = m_log}};
    PostUpdateCleanup cleanup{
        {.preferences = m_storage.preferences,
         .supportFolder = m_place.supportFolder,
         .currentBuildId = currentBuildId(),
         .pendingReconnectKey = pendingTunReconnectKey(),
         .clearProviderClientCaches = [this] { return forgetRules(); },
         .clearSubscriptionCache = [this] { return m_nodes.subscriptions.clearCache({}); },
         .clearRoutingRuleCache = [this] { return m_rules.routing.leaveAccount(); },
         .log = m_log}};

    // Brings back what the service decided about the signed-in account, without asking it.
    Task<> initAuthenticatedBundleRuntime();
    // And then asks it, again and again.
    Task<> follow();
    // None while the service lets the client connect.
    std::optional<ServicePause> pause() const;
    // Whether it is paused, also by the newest word of the service: that of an earlier run may be outdated.
    Task<bool> isStillPaused();

private:
    static QString currentBuildId();
    Task<QString> sessionKeyHex();
    Task<> endConnection();
    Task<> forgetRules();

    const Subscription m_networkReturn = m_road.isOnline.observe([this](bool isOnline) {
        if (isOnline)
            fetcher.retryNow();
    });
};

} // namespace vossik
