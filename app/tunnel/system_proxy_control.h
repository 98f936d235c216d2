// What a connection does with the system's proxy settings.
#pragma once

#include "system_proxy/system_proxy.h"

namespace vossik {

// The promises are those of SystemProxy.
class SystemProxyControl {
public:
    virtual ~SystemProxyControl() = default;
    virtual Task<> enable(LocalPorts ports) = 0;
    virtual Task<> disable(LocalPorts ports) = 0;
    virtual Task<bool> recover(LocalPorts ports) = 0;
    virtual Task<SystemProxyState> observe() = 0;
    virtual QStringList takeLostEntries() = 0;
};

class RealSystemProxyControl final : public SystemProxyControl {
public:
    explicit RealSystemProxyControl(SystemProxy& proxy)
        : m_proxy(proxy) {}

    Task<> enable(LocalPorts ports) override { return m_proxy.enable(ports); }
    Task<> disable(LocalPorts ports) override { return m_proxy.disable(ports); }
    Task<bool> recover(LocalPorts ports) override { return m_proxy.recover(ports); }
    Task<SystemProxyState> observe() override { return m_proxy.observe(); }
    QStringList takeLostEntries() override { return m_proxy.takeLostEntries(); }

private:
    SystemProxy& m_proxy;
};

} // namespace vossik
