#include "system_proxy/desktop_proxy_state.h"

#include "base/async/worker.h"
#include "base/local_listener.h"

namespace vossik {

DesktopProxyState::Windows::Windows(const SystemProxy::Services& services, DesktopProxyRecords& records)
    : proxy(*services.windows, services.commands, services.log)
    , sequences(proxy, records, services.clock, services.apiUrls, services.log) {}

DesktopProxyState::DesktopProxyState(const SystemProxy::Services& services)
    : m_services(services)
    , m_records(services.preferences, services.recordCopyPath, services.clock)
    , m_windows(services.windows ? std::make_unique<Windows>(services, m_records) : nullptr)
    , m_mac(services.commands, services.log) {}

Task<> DesktopProxyState::enable(LocalPorts ports) {
    if (!m_windows) {
        m_services.log(QStringLiteral("[OrmicCore] The system proxy is set on Windows alone"));
        co_return;
    }
    m_wantedPorts = ports;
    if (!co_await onWorker([&settings = *m_services.windows] { return settings.areOfDesktopUser(); }))
        throw StateError(QStringLiteral("The client runs as another Windows user than your programs"));
    m_doOthersRun = true;
    if (co_await moveTo(ports))
        co_return;
    const auto begin = m_services.clock.steady();
    m_services.print(QStringLiteral("[OrmicCore] _setSystemRoute(true): BEGIN"));
    co_await captureBeforeWrite(ports);
    m_givenBack.reset();
    printTime("snapshot captured in", begin);
    const auto record = m_records.read();
    if (!record || !record->windows)
        throw StateError(QStringLiteral("Missing pre-write Windows proxy snapshot"));
    const auto beginOfWrites = m_services.clock.steady();
    co_await m_windows->sequences.apply(*record->windows, ports);
    printTime("_setWindowsRoute in", beginOfWrites);
    co_await m_records.ensureOwner(ports);
    printTime("TOTAL", begin);
}

void DesktopProxyState::printTime(const char* step, std::chrono::nanoseconds since) const {
    m_services.print(QStringLiteral("[OrmicCore] _setSystemRoute(true): %1 %2ms")
                         .arg(QLatin1StringView(step))
                         .arg((m_services.clock.steady() - since) / std::chrono::milliseconds(1)));
}

// Where our proxy is set, it stays set while its ports change, so that nothing gets past it meanwhile. False
// when that cannot be: then the way leads over the user's own settings.
Task<bool> DesktopProxyState::moveTo(LocalPorts ports) {
    try {
        co_await m_records.open();
        const auto record = m_isRecordDone ? std::nullopt : m_records.read();
        if (!record || !record->windows || record->windows->applied.isEmpty() || record->owner == ports ||
            co_await m_windows->sequences.observe() != SystemProxyState::healthy)
            co_return false;
        InternetSettingsSnapshot snapshot = *record->windows;
        snapshot.moveOwnedProxy(ports);
        co_await m_records.write(snapshot, ports);
        co_await m_windows->sequences.apply(snapshot, ports);
        co_return true;
    } catch (const FormatError&) {
        co_return false;
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[OrmicCore] The system proxy could not go to other ports: ") +
                       errorText(std::current_exception()));
    }
    co_await restore(ports);
    co_return false;
}

Task<> DesktopProxyState::captureBeforeWrite(LocalPorts ports) {
    co_await m_records.open();
    if (!m_isRecordDone && !m_records.isEmpty()) {
        bool isUsable = false;
        try {
            const auto record = m_records.read();
            isUsable =
                record->windows && record->owner == ports && !co_await m_windows->sequences.isChanged();
        } catch (const FormatError&) {
            // The restore knows what to do then.
        }
        // The first snapshot is the user's own: a later one would show our settings. What he has changed
        // since is his too.
        if (isUsable)
            co_return;
        co_await restore(ports);
    }
    InternetSettingsSnapshot snapshot = co_await m_windows->sequences.captureSettings(ports);
    const QString server = snapshot.values[InternetSetting::ProxyServer].trimmedText();
    if (ProxyServerString::pointsToOwnedProxy(server, ports))
        m_services.log(QStringLiteral("[OrmicCore] proxy_capture_self_residue port=%1").arg(ports.http));
    const auto removeOurs = [this, &snapshot](LocalPorts owned) {
        for (WinInetConnectionConfig& config : snapshot.connections)
            if (config.connection && pointsToOwnedProxy(config, owned))
                config = m_records.formerEntry(config);
        snapshot.removeOwnedProxy(owned, m_services.apiUrls());
    };
    removeOurs(ports);
    // A former run may have left its proxy behind at other ports, whose record is lost.
    for (const WinInetConnectionConfig& config : QList(snapshot.connections)) {
        const auto endpoints = ProxyServerString::parseEndpoints(config.server);
        if (BypassList::hasOwnedEntries(config.bypass) && co_await isDead(endpoints))
            removeOurs({.http = endpoints.first().port, .socks = endpoints.first().port});
    }
    co_await m_records.write(std::move(snapshot), ports);
    m_isRecordDone = false;
}

// Proxies on this computer that take no connections: their programs have ended.
Task<QSet<QString>> DesktopProxyState::findDeadProxies(InternetSettingsSnapshot snapshot) {
    QSet<QString> servers{snapshot.values[InternetSetting::ProxyServer].trimmedText()};
    for (const WinInetConnectionConfig& config : snapshot.connections)
        servers += config.server;
    QSet<QString> dead;
    for (const QString& server : servers)
        if (co_await isDead(ProxyServerString::parseEndpoints(server)))
            dead += server;
    if (!dead.isEmpty())
        m_services.log(QStringLiteral("[OrmicCore] proxy_dead_loopback count=%1").arg(dead.size()));
    co_return dead;
}

Task<bool> DesktopProxyState::isDead(QList<ProxyServerString::Endpoint> endpoints) {
    for (const ProxyServerString::Endpoint& endpoint : endpoints)
        if (!isLoopbackHost(endpoint.host) || co_await takesConnections(m_services.clock, endpoint.port) ||
            co_await takesConnections(m_services.clock, endpoint.port, QStringLiteral("::1")))
            co_return false;
    co_return !endpoints.isEmpty();
}

Task<bool> DesktopProxyState::restore(LocalPorts ports) {
    co_await m_records.open();
    std::optional<DesktopProxyRecords::Record> record;
    QString corruption;
    try {
        if (!m_isRecordDone)
            record = m_records.read();
    } catch (const FormatError& error) {
        corruption = error.text();
    }
    if (!corruption.isEmpty()) {
        // It will never be readable: kept, it would refuse every connection from now on.
        m_services.log(QStringLiteral("[OrmicCore] Corrupt composite proxy state: ") + corruption);
        m_services.journal(QStringLiteral("desktop-proxy-recovery"),
                           QStringLiteral("composite desktop proxy state unreadable: ") + corruption);
    }
    if (m_records.isOrphan())
        m_services.log(QStringLiteral("[OrmicCore] Orphan legacy snapshot without owner, clearing"));
    try {
        if (record)
            co_await restoreRecord(*record, ports);
        else if (co_await disableOwnedProxy(m_records.ownerPortsOr(ports)))
            m_services.log(QStringLiteral("[OrmicCore] proxy_orphan_disabled_by_port platform=windows"));
    } catch (const std::exception&) {
        const QString what = record ? QStringLiteral("Composite proxy recovery failed: ")
                             : corruption.isEmpty()
                                 ? QStringLiteral("Safe proxy disable failed; keeping recovery debt: ")
                                 : QStringLiteral("Safe proxy disable after corrupt composite state failed; "
                                                  "keeping recovery debt: ");
        m_services.log(QStringLiteral("[OrmicCore] ") + what + errorText(std::current_exception()));
        throw;
    }
    // Without the record nobody could repair what a power cut undoes.
    if (m_windows && !m_records.isEmpty())
        co_await m_windows->proxy.flush();
    m_isRecordDone = !co_await m_records.clear();
    if (m_isRecordDone)
        m_services.log(QStringLiteral("[OrmicCore] The stored proxy settings could not be removed"));
    if (m_windows)
        m_windows->sequences.forgetApplied();
    co_return record.has_value();
}

Task<> DesktopProxyState::restoreAgain() {
    if (!m_givenBack)
        co_return;
    const LocalPorts ports = *m_givenBack->owner;
    const WinInetConnectionConfig network = co_await m_windows->proxy.readConnection(std::nullopt);
    // The address alone would be the user's own, for a connection that sets no proxy. And another client like
    // this one may have it by now.
    if (!pointsToOwnedProxy(network, ports) || !BypassList::hasOwnedEntries(network.bypass) ||
        !co_await isDead(ProxyServerString::parseEndpoints(network.server)))
        co_return;
    co_await m_records.write(*m_givenBack->windows, ports).failure(); // a full disk keeps nobody offline
    m_isRecordDone = false;
    co_await restore(ports);
}

Task<> DesktopProxyState::restoreRecord(DesktopProxyRecords::Record record, LocalPorts ports) {
    if (!record.damage.isEmpty())
        m_services.log(
            QStringLiteral("[OrmicCore] Corrupt legacy proxy snapshot: %1; disabling the owned proxy instead")
                .arg(record.damage));
    if (record.mac)
        co_await m_mac.restoreSnapshot(*record.mac, ports);
    else if (record.windows && m_windows) {
        InternetSettingsSnapshot snapshot = *record.windows;
        // The user is not to be offline behind a program that has ended meanwhile.
        if (m_doOthersRun)
            snapshot.switchOff(co_await findDeadProxies(snapshot));
        noteLostEntries(co_await m_windows->sequences.restoreSnapshot(std::move(snapshot), *record.owner));
        m_givenBack = std::move(record);
    } else if (record.owner)
        co_await disableOwnedProxy(*record.owner);
}

void DesktopProxyState::noteLostEntries(const QStringList& names) {
    if (names.isEmpty())
        return;
    m_services.journal(QStringLiteral("desktop-proxy-recovery"),
                       QStringLiteral("proxy settings of %1 RAS entries not restored").arg(names.size()));
    m_lostEntries += names;
}

Task<bool> DesktopProxyState::disableOwnedProxy(LocalPorts ports) {
    if (!m_windows)
        co_return false;
    co_await m_windows->sequences.disableOwnedEntries(ports);
    co_await m_windows->proxy.removeLeftoverAddress(ports);
    co_return co_await m_windows->proxy.disableOwnedProxy(ports);
}

Task<SystemProxyState> DesktopProxyState::observe() {
    if (!m_windows)
        co_return SystemProxyState::healthy; // nothing was set that could have changed
    if (m_windows->sequences.leadsElsewhere(m_wantedPorts))
        co_return SystemProxyState::mismatch; // it could not go to other ports, and nobody listens there
    co_return co_await m_windows->sequences.observe();
}

void DesktopProxyState::stopNotifying() {
    m_doOthersRun = false;
    if (m_windows)
        m_windows->proxy.stopNotifying();
}

} // namespace vossik
