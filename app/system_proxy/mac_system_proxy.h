// Gives a Mac its own proxy settings back, service by service, where they still are as an earlier run set
// them.
#pragma once

#include "base/command_runner.h"
#include "base/json.h"
#include "system_proxy/system_proxy.h"

namespace vossik {

class MacSystemProxy {
public:
    MacSystemProxy(CommandRunner& commands, LogLine log);

    // `current` are the ports of this run, which a saved setting may name by mistake.
    Task<> restoreSnapshot(Json snapshot, LocalPorts current);

private:
    struct ServiceProxy {
        bool isEnabled = false;
        QString server;
        std::optional<std::int64_t> port;
    };
    struct AutomaticProxy {
        bool isScriptOn = false;
        QString scriptUrl;
        bool isDiscoveryOn = false;
    };
    struct ProxyKind;

    Task<> restoreProxyKind(ProxyKind kind, std::optional<std::int64_t> ownPort, Json entries,
                            LocalPorts current);
    Task<> restoreAutomaticProxy(Json snapshot, std::optional<std::int64_t> httpPort);
    Task<> restoreBypassDomains(Json entries, std::optional<QStringList> owned);
    Task<ServiceProxy> readServiceProxy(QString service, QString command);
    Task<AutomaticProxy> readAutomaticProxy(QString service);
    Task<QString> runNetworksetup(QStringList arguments);

    CommandRunner& m_commands;
    const LogLine m_log;
};

} // namespace vossik
