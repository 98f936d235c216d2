#include "system_proxy/windows_proxy_sequences.h"

#include "system_proxy/proxy_rules.h"

namespace vossik {

using Config = WinInetConnectionConfig;
using enum InternetSetting;

Task<> WindowsProxySequences::restoreSnapshot(InternetSettingsSnapshot snapshot, LocalPorts ports) {
    const QStringList apiUrls = m_apiUrls();
    snapshot.removeOwnedProxy(ports, apiUrls);
    const WindowsProxyRestorePlanner planner(snapshot, ports, apiUrls);
    const InterruptedWrite interrupted = m_records.interruptedWrite();
    int failures = 0;

    std::optional<QStringList> liveNames;
    try {
        liveNames = co_await m_proxy.listEntryNames();
    } catch (const std::exception&) {
        // Then each entry is tried.
    }
    const RegistryValues whenPlanned = co_await m_proxy.registry().readValues();
    std::optional<RegistryValues> valuePlan;
    std::optional<Config> networkRecord;
    QList<std::pair<Config, Config>> records; // as it is, and as it should be
    for (const Config& saved : snapshot.connections) {
        if (saved.connection && liveNames && !liveNames->contains(*saved.connection))
            continue;
        try {
            const Config live = co_await m_proxy.readConnection(saved.connection);
            std::optional<Config> record;
            if (saved.connection) {
                record = planner.planConnectionRestore(live);
            } else {
                const bool hasLeftovers =
                    interrupted != InterruptedWrite::none || planner.hasLeftovers(live, whenPlanned);
                const auto plan = hasLeftovers ? planner.planLeftovers(live, whenPlanned, interrupted)
                                               : planner.planLanRestore(live, whenPlanned);
                valuePlan = plan.values;
                record = plan.record;
            }
            if (record)
                records.emplaceBack(live, *record);
        } catch (const std::exception&) {
            ++failures;
        }
    }

    try {
        if (interrupted == InterruptedWrite::none)
            co_await m_records.mark(InterruptedWrite::restore);
    } catch (const std::exception&) {
        // A full disk must not keep the user from his settings. It only matters if this run is killed now.
    }
    for (const auto& [live, record] : records) {
        const bool isNetwork = !record.connection;
        try {
            co_await restoreConnection(live, record, isNetwork ? std::optional(whenPlanned) : std::nullopt);
            if (isNetwork)
                networkRecord = record;
        } catch (const std::exception&) {
            ++failures;
            if (isNetwork)
                valuePlan.reset();
        }
    }
    if (valuePlan) {
        try {
            co_await restoreLegacyValues(*valuePlan, whenPlanned, networkRecord);
        } catch (const std::exception&) {
            ++failures;
        }
    }
    if (failures > 0)
        throw StateError(QStringLiteral("WinInet restore unconfirmed for %1 connection(s)").arg(failures));
}

Task<> WindowsProxySequences::restoreConnection(Config live, Config record,
                                                std::optional<RegistryValues> whenPlanned) {
    if (whenPlanned && !(co_await m_proxy.registry().readValues()).isSameAs(*whenPlanned))
        throw StateError(QStringLiteral("Legacy configuration changed during native restore planning"));
    if (!(co_await m_proxy.readConnection(live.connection)).isSameAs(live))
        throw StateError(QStringLiteral("WinInet configuration changed during restore"));
    co_await m_proxy.applyConnectionVerified(record);
}

Task<> WindowsProxySequences::restoreLegacyValues(RegistryValues plan, RegistryValues whenPlanned,
                                                  std::optional<Config> record) {
    const RegistryValues current = co_await m_proxy.registry().readValues();
    const RegistryValues view = record ? registryViewOf(*record) : RegistryValues();
    const auto isUnchanged = [&](InternetSetting setting) {
        return legacyValueUnchanged(current[setting], plan[setting], whenPlanned[setting],
                                    record ? &view[setting] : nullptr);
    };
    if (!isUnchanged(ProxyEnable) || !isUnchanged(ProxyServer))
        throw StateError(QStringLiteral("Legacy proxy ownership changed during restore"));
    bool hasConflict = false;
    for (const InternetSetting setting :
         {AutoConfigURL, AutoDetect, ProxyServer, ProxyOverride, ProxyEnable}) {
        if (current[setting].isSameAs(plan[setting]))
            continue;
        if (isUnchanged(setting))
            co_await m_proxy.registry().writeValue(setting, plan[setting]);
        else
            hasConflict = true;
    }
    co_await m_proxy.refreshInternetSettings();
    if (hasConflict)
        throw StateError(QStringLiteral("Legacy automatic proxy/bypass changed during restore"));
}

} // namespace vossik
