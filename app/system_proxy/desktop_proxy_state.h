// Decides at each enable and disable what to remember, to set and to give back.
#pragma once

#include "system_proxy/mac_system_proxy.h"
#include "system_proxy/proxy_rules.h"
#include "system_proxy/windows_proxy_sequences.h"

namespace vossik {

class DesktopProxyState {
public:
    explicit DesktopProxyState(const SystemProxy::Services& services);

    Task<> enable(LocalPorts ports);
    // False when nothing usable was stored; then a proxy at `ports` is off all the same. What is stored stays
    // until it has been given back.
    Task<bool> restore(LocalPorts ports);
    // Gives the user's settings back once more when ours stand there again: a program that took our place
    // while we were connected puts them back when it ends.
    Task<> restoreAgain();
    Task<SystemProxyState> observe();
    void stopNotifying();
    // The dial-up and VPN entries that could not be given back since the last call.
    QStringList takeLostEntries() { return std::exchange(m_lostEntries, {}); }

private:
    void printTime(const char* step, std::chrono::nanoseconds since) const;
    Task<bool> moveTo(LocalPorts ports);
    Task<> captureBeforeWrite(LocalPorts ports);
    Task<QSet<QString>> findDeadProxies(InternetSettingsSnapshot snapshot);
    Task<bool> isDead(QList<ProxyServerString::Endpoint> endpoints);
    void noteLostEntries(const QStringList& names);
    Task<> restoreRecord(DesktopProxyRecords::Record record, LocalPorts ports);
    Task<bool> disableOwnedProxy(LocalPorts ports);

    // All that only Windows has.
    struct Windows {
        Windows(const SystemProxy::Services& services, DesktopProxyRecords& records);
        WindowsSystemProxy proxy;
        WindowsProxySequences sequences;
    };

    const SystemProxy::Services m_services;
    DesktopProxyRecords m_records;
    std::unique_ptr<Windows> m_windows;
    MacSystemProxy m_mac;
    LocalPorts m_wantedPorts; // as asked for last
    // The user's other programs: maybe not yet at the client's start, nor any more at the session's end.
    bool m_doOthersRun = false;
    bool m_isRecordDone = false; // given back, but the disk has not let go of it
    std::optional<DesktopProxyRecords::Record> m_givenBack;
    QStringList m_lostEntries;
};

} // namespace vossik
