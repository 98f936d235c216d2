#include "system_proxy/windows_proxy_snapshot.h"

#include "base/error.h"
#include "system_proxy/proxy_rules.h"

namespace vossik {

using Config = WinInetConnectionConfig;

namespace {

QList<Config> readConfigs(const Json* list) {
    QList<Config> configs;
    if (list && list->is_array())
        for (const Json& element : *list)
            configs += Config::fromJson(element);
    return configs;
}

Json configsJson(const QList<Config>& configs) {
    Json list = Json::array();
    for (const Config& config : configs)
        list.push_back(config.toJson());
    return list;
}

} // namespace

InternetSettingsSnapshot InternetSettingsSnapshot::fromJson(const Json& value) {
    InternetSettingsSnapshot snapshot;
    for (int i = 0; i < 5; ++i)
        snapshot.values[InternetSetting(i)] =
            RegistryValueState::fromJson(member(value, key(name(InternetSetting(i)))));
    const Json* connections = member(value, "connections");
    if (connections && connections->is_array())
        snapshot.connections = readConfigs(connections);
    else
        snapshot.connections = {lanConfigFromRegistry(snapshot.values)};
    snapshot.isIncomplete = boolOf(member(value, "connectionsIncomplete")).value_or(false);
    snapshot.applied = readConfigs(member(value, "appliedConnections"));
    snapshot.formerServer = asText(member(value, "formerServer")).value_or(QString());

    QSet<QString> names;
    for (const Config& config : snapshot.connections)
        names.insert(config.connection.value_or(QString()));
    if (names.size() != snapshot.connections.size() || !names.contains(QString()))
        throw FormatError(QStringLiteral("Incomplete or duplicate proxy connection snapshot"));
    return snapshot;
}

Json InternetSettingsSnapshot::toJson() const {
    Json json = Json::object();
    for (int i = 0; i < 5; ++i)
        json[key(name(InternetSetting(i)))] = values[InternetSetting(i)].toJson();
    json["connections"] = configsJson(connections);
    json["connectionsIncomplete"] = isIncomplete;
    json["appliedConnections"] = configsJson(applied);
    if (!formerServer.isEmpty())
        json["formerServer"] = formerServer;
    return json;
}

void InternetSettingsSnapshot::removeOwnedProxy(LocalPorts ports, const QStringList& apiUrls) {
    for (Config& config : connections)
        if (pointsToOwnedProxy(config, ports))
            config = config.withoutProxy();
    if (!ProxyServerString::pointsToOwnedProxy(values[InternetSetting::ProxyServer].trimmedText(), ports))
        return;
    values[InternetSetting::ProxyEnable] = RegistryValueState::number(0);
    values[InternetSetting::ProxyServer] = {};
    if (RegistryValueState& bypass = values[InternetSetting::ProxyOverride]; bypass.exists)
        bypass.data = BypassList::removeOwnedEntries(bypass.trimmedText(), apiUrls);
}

void InternetSettingsSnapshot::switchOff(const QSet<QString>& servers) {
    for (Config& config : connections)
        if (servers.contains(config.server))
            config.flags = config.withoutProxy().flags;
    if (servers.contains(values[InternetSetting::ProxyServer].trimmedText()))
        values[InternetSetting::ProxyEnable] = RegistryValueState::number(0);
}

void InternetSettingsSnapshot::moveOwnedProxy(LocalPorts ports) {
    formerServer = applied.first().server;
    for (Config& config : applied)
        config = config.forOwnedProxy(ports.http, config.bypass);
}

Config InternetSettingsSnapshot::appliedConnectionFor(const Config& saved, LocalPorts ports,
                                                      const QStringList& apiUrls) const {
    const QString existing = saved.connection
                                 ? saved.bypass
                                 : values[InternetSetting::ProxyOverride].trimmedText() + u';' + saved.bypass;
    return saved.forOwnedProxy(ports.http, BypassList::merge(existing, apiUrls));
}

const Config* findConnection(const QList<Config>& configs, const std::optional<QString>& connection) {
    const auto found = std::ranges::find(configs, connection, &Config::connection);
    return found == configs.end() ? nullptr : &*found;
}

Config lanConfigFromRegistry(const RegistryValues& values) {
    Config config;
    config.server = values[InternetSetting::ProxyServer].trimmedText();
    config.bypass = values[InternetSetting::ProxyOverride].trimmedText();
    config.autoUrl = values[InternetSetting::AutoConfigURL].trimmedText();
    if (values[InternetSetting::ProxyEnable].asNumber() == 1 && !config.server.isEmpty())
        config.flags |= Config::proxy;
    if (!config.autoUrl.isEmpty())
        config.flags |= Config::autoProxyUrl;
    if (values[InternetSetting::AutoDetect].asNumber() == 1)
        config.flags |= Config::autoDetect;
    return config;
}

RegistryValues registryViewOf(const Config& config) {
    const auto isSet = [&config](std::uint32_t flag) { return (config.flags & flag) ? 1u : 0u; };
    RegistryValues values;
    values[InternetSetting::ProxyEnable] = RegistryValueState::number(isSet(Config::proxy));
    values[InternetSetting::ProxyServer] = RegistryValueState::text(config.server);
    values[InternetSetting::ProxyOverride] = RegistryValueState::text(config.bypass);
    if (isSet(Config::autoProxyUrl))
        values[InternetSetting::AutoConfigURL] = RegistryValueState::text(config.autoUrl);
    values[InternetSetting::AutoDetect] = RegistryValueState::number(isSet(Config::autoDetect));
    return values;
}

} // namespace vossik
