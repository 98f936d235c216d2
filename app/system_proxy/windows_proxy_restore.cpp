/*
 * Puts the user's settings back when our proxy is taken away, first for the network and then for
 * the named connections. restoreSnapshot leads: restoreNetwork reads the registry values and the
 * live options, has planNetwork choose a plan, stores it, and writes the options before the
 * values. restoreEntry does the smaller job for one name, with retries and no stored plan. The
 * network is read again shortly before each of its writes, so that a change made meanwhile ends in
 * an error instead of being overwritten. disableOwnedEntries stands apart and only touches entries
 * that point at our ports.
 */
#include "system_proxy/windows_proxy_sequences.h"

#include "system_proxy/proxy_rules.h"

namespace vossik {

using Config = WinInetConnectionConfig;
using enum InternetSetting;

Task<QStringList> WindowsProxySequences::restoreSnapshot(InternetSettingsSnapshot snapshot,
                                                         LocalPorts ports) {
    const QStringList apiUrls = m_apiUrls();
    // Must come before the planner is built, since the planner keeps its own copy of the snapshot.
    // The loop over the entries below uses the same adjusted snapshot.
    snapshot.removeOwnedProxy(ports, apiUrls);
    const WindowsProxyRestorePlanner planner(snapshot, ports, apiUrls);
    const Task<> network = restoreNetwork(planner);
    // The outcome is taken up only at the second await below, so a failure for the network does
    // not keep the named entries from being restored.
    co_await network.end();

    std::optional<QStringList> liveNames;
    try {
        liveNames = co_await m_proxy.listEntryNames();
    } catch (const std::exception&) {
        // Then each entry is tried.
    }
    QStringList left;
    for (const Config& saved : snapshot.connections) {
        // A name missing from the live list is skipped, neither tried nor counted as left. Without
        // a list, every saved entry is tried.
        if (saved.connection && (!liveNames || liveNames->contains(*saved.connection)) &&
            !co_await restoreEntry(planner, *saved.connection)) {
            left += *saved.connection;
            co_await m_records.keepEntry(saved);
        }
    }
    try {
        co_await network;
        co_return left;
    } catch (const std::exception&) {
        m_log(QStringLiteral("[OrmicCore] WinInet restore failed: ") + errorText(std::current_exception()));
    }
    throw StateError(QStringLiteral("WinInet restore unconfirmed for 1 connection(s)"));
}

Task<> WindowsProxySequences::restoreNetwork(WindowsProxyRestorePlanner planner) {
    const RegistryValues values = co_await m_proxy.registry().readValues();
    const Config live = co_await m_proxy.readConnection(std::nullopt);
    const WindowsProxyRestorePlanner::LanPlan plan = planNetwork(planner, live, values);
    // Else the mark would take what another program has written between the two reads for ours.
    co_await demandUnchanged(values, live);
    try {
        co_await m_records.markRestore({{values, live}, {plan.values, plan.record.value_or(live)}});
    } catch (const std::exception&) {
        // A full disk must not keep the user from his settings. It only matters if this run is killed now.
    }
    if (plan.record) {
        // Storing the plan took time, so both reads are repeated right before the first write.
        co_await demandUnchanged(values, live);
        co_await m_proxy.applyConnectionVerified(*plan.record);
    }
    // Comes after the record on purpose: values that already look like the new record are then
    // accepted as our own doing.
    co_await restoreLegacyValues(plan.values, values, plan.record);
}

Task<> WindowsProxySequences::demandUnchanged(RegistryValues values, Config live) {
    if (!(co_await m_proxy.registry().readValues()).sameAs(values))
        throw StateError(QStringLiteral("Legacy configuration changed during native restore planning"));
    if (!(co_await m_proxy.readConnection(std::nullopt)).sameAs(live))
        throw StateError(QStringLiteral("WinInet configuration changed during restore"));
}

WindowsProxyRestorePlanner::LanPlan
WindowsProxySequences::planNetwork(const WindowsProxyRestorePlanner& planner, const Config& live,
                                   const RegistryValues& values) const {
    // The order matters. A stored restore plan knows both ends of the cut-off write and goes
    // first. Then come a cut-off apply and stray traces of our address. The ordinary plan is for
    // settings that are still wholly set or wholly changed.
    if (const std::optional<NetworkRestore> interrupted = m_records.interruptedRestore())
        return planner.planRest(*interrupted, live, values);
    const InterruptedWrite write = m_records.interruptedWrite();
    if (write != InterruptedWrite::none || planner.hasLeftovers(live, values))
        return planner.planLeftovers(live, values, write);
    return planner.planLanRestore(live, values);
}

// Tried three times, since another program may be at it.
Task<bool> WindowsProxySequences::restoreEntry(WindowsProxyRestorePlanner planner, QString name) {
    std::exception_ptr failure;
    for (int attempt = 1; attempt <= 3; ++attempt) {
        if (attempt > 1)
            co_await m_clock.sleep(std::chrono::milliseconds(120));
        try {
            // Read anew at each attempt, so a change made during the 120 ms pause enters the next
            // plan.
            const Config live = co_await m_proxy.readConnection(name);
            // No plan means that the connection is no longer ours, which counts as success.
            if (const std::optional<Config> record = planner.planConnectionRestore(live))
                co_await m_proxy.applyConnectionVerified(*record);
            co_return true;
        } catch (const std::exception&) {
            failure = std::current_exception();
        }
    }
    m_log(QStringLiteral("[OrmicCore] RAS entry restore failed: ") + errorText(failure));
    co_return false;
}

Task<> WindowsProxySequences::disableOwnedEntries(LocalPorts ports) {
    QStringList names;
    try {
        names = co_await m_proxy.listEntryNames();
    } catch (const std::exception&) {
        m_log(QStringLiteral("[OrmicCore] RAS entries could not be listed: ") +
              errorText(std::current_exception()));
    }
    // After a failed listing the names are empty and nothing is done here. One failing entry does
    // not stop the others.
    for (const QString& name : names) {
        try {
            const Config entry = co_await m_proxy.readConnection(name);
            if (ProxyServerString::pointsToOwnedProxy(entry.server, ports))
                co_await m_proxy.applyConnection(m_records.formerEntry(entry));
        } catch (const std::exception&) {
            m_log(QStringLiteral("[OrmicCore] RAS entry proxy clear failed: ") +
                  errorText(std::current_exception()));
        }
    }
}

Task<> WindowsProxySequences::restoreLegacyValues(RegistryValues plan, RegistryValues whenPlanned,
                                                  std::optional<Config> record) {
    const RegistryValues current = co_await m_proxy.registry().readValues();
    const RegistryValues view = record ? registryViewOf(*record) : RegistryValues();
    // A value may equal the plan, what was read when planning, or what the written record looks
    // like in the registry. Anything else was put there by somebody else.
    const auto isUnchanged = [&](InternetSetting setting) {
        return legacyValueUnchanged(current[setting], plan[setting], whenPlanned[setting],
                                    record ? &view[setting] : nullptr);
    };
    // Checked before the first write: switch and address belong together, so if either was changed
    // by others, none of the five values is touched.
    if (!isUnchanged(ProxyEnable) || !isUnchanged(ProxyServer))
        throw StateError(QStringLiteral("Legacy proxy ownership changed during restore"));
    bool hasConflict = false;
    // The switch comes last, so it is not turned on before the address it refers to is in place.
    for (const InternetSetting setting :
         {AutoConfigURL, AutoDetect, ProxyServer, ProxyOverride, ProxyEnable}) {
        if (current[setting].sameAs(plan[setting]))
            continue;
        if (isUnchanged(setting))
            co_await m_proxy.registry().writeValue(setting, plan[setting]);
        else
            hasConflict = true;
    }
    co_await m_proxy.refreshInternetSettings();
    // Thrown only at the end, so that one foreign value does not keep the others from being
    // written and announced.
    if (hasConflict)
        throw StateError(QStringLiteral("Legacy automatic proxy/bypass changed during restore"));
}

} // namespace vossik
