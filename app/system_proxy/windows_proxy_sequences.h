// Captures the proxy settings of Windows, sets our own proxy and proves it, and puts back what was there.
#pragma once

#include "system_proxy/desktop_proxy_records.h"
#include "system_proxy/windows_system_proxy.h"

namespace vossik {

class WindowsProxySequences {
public:
    // `records` learns which writes are under way.
    WindowsProxySequences(WindowsSystemProxy& proxy, DesktopProxyRecords& records, Clock& clock,
                          std::function<QStringList()> apiUrls, LogLine log);

    Task<InternetSettingsSnapshot> captureSettings(LocalPorts ports);

    // `snapshot` is what the record holds.
    Task<> apply(InternetSettingsSnapshot snapshot, LocalPorts ports);
    Task<SystemProxyState> observe();
    // What was set last is our proxy at other ports than these.
    bool leadsElsewhere(LocalPorts ports) const;
    // Somebody has changed what we set.
    Task<bool> isChanged();
    // When the settings are no longer ours.
    void forgetApplied() { m_applied.clear(); }

    // `ports` are those that the settings were pointed at. Whatever somebody changes meanwhile stays, and the
    // restore fails. Gives the names of dial-up and VPN entries that could not be given back: nothing waits
    // for them.
    Task<QStringList> restoreSnapshot(InternetSettingsSnapshot snapshot, LocalPorts ports);
    // Takes a proxy of ours out of dial-up and VPN entries without a record, as far as they can be read.
    Task<> disableOwnedEntries(LocalPorts ports);

private:
    using Config = WinInetConnectionConfig;
    struct Connections {
        QList<Config> configs;
        bool isIncomplete = false;
    };

    Task<Connections> readAllConnections();
    Task<> writeValues(QString bypass, QString endpoint);
    Task<> refreshIgnoringFailure();
    Task<> verifyApplied();
    Task<QStringList> valueMismatches();
    Task<bool> hasConnectionMismatch();
    Task<> restoreNetwork(WindowsProxyRestorePlanner planner);
    Task<> demandUnchanged(RegistryValues values, WinInetConnectionConfig live);
    WindowsProxyRestorePlanner::LanPlan planNetwork(const WindowsProxyRestorePlanner& planner,
                                                    const Config& live, const RegistryValues& values) const;
    Task<bool> restoreEntry(WindowsProxyRestorePlanner planner, QString name);
    Task<> restoreLegacyValues(RegistryValues plan, RegistryValues whenPlanned, std::optional<Config> record);

    WindowsSystemProxy& m_proxy;
    DesktopProxyRecords& m_records;
    Clock& m_clock;
    const std::function<QStringList()> m_apiUrls;
    const LogLine m_log;
    QList<Config> m_applied; // for the present connection, the network (LAN) first
};

} // namespace vossik
