// What the native core says that it supports and how it is doing.
#pragma once

#include "core_bridge/rust_ffi_bindings.h"

namespace vossik {

struct RoutingCapabilities {
    bool ipIfNonMatch = false;
    bool regex = false;
    bool tunRuleRouting = false;
    bool hotReload = false;
    bool hotReloadFile = false;

    bool operator==(const RoutingCapabilities&) const = default;
};

struct OutboundChainCapabilities {
    QString schemaVersion;
    bool supported = false;
    QString configField;
    std::int64_t maxHops = 0;
    bool tcp = false;
    bool udp = false;
    bool failClosed = false;

    bool operator==(const OutboundChainCapabilities&) const = default;
};

// Both take the core's capabilities, or none of them.
RoutingCapabilities routingCapabilities(const std::optional<Json>& capabilities);
OutboundChainCapabilities outboundChainCapabilities(const std::optional<Json>& capabilities);

// The ports to try after a connect: those that the core has told, then the configured ones, each once.
QList<int> localListenerPorts(QList<int> discovered, int socksPort, int httpPort);

class CoreCapabilities {
public:
    // `checkGeo` gets each record that `runtimeCapabilities` reads.
    CoreCapabilities(RustFfiBindings& bindings, LogLine log, std::function<void(const Json&)> checkGeo = {});

    // The last good record when the core gives none now.
    std::optional<Json> runtimeStatus();
    std::optional<Json> runtimeCapabilities(bool isVerbose);
    // None when the core gives none now.
    std::optional<Json> presentCapabilities(bool isVerbose = false);

    // These two are read afresh, without a line in the log.
    std::optional<Json> cachedCapabilities();
    bool mixedInboundSupported();

private:
    void checkContract(const char* source, const Json& record, bool isForced = false);

    RustFfiBindings& m_bindings;
    const LogLine m_log;
    const std::function<void(const Json&)> m_checkGeo;
    std::optional<Json> m_runtimeStatus;
    std::optional<Json> m_capabilities;
    QString m_contractSignature;
};

} // namespace vossik
