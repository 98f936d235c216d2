/*
 * Works out the settings that should stand after a restore by comparing three states: what the
 * user had, what we applied, and what is live now. A field that still is as we applied it goes
 * back to the saved one, and a field that differs is taken as the user's choice. The same network
 * exists twice, as registry values and as a connection record, so the LAN plans also carry a
 * change made in one over to the other. planLanRestore handles a proxy that is fully set,
 * planLeftovers a partial one, and planRest finishes a stored plan without needing a snapshot.
 */
#include "system_proxy/windows_proxy_restore_planner.h"

#include "base/error.h"
#include "system_proxy/proxy_rules.h"

namespace vossik {

using Config = WinInetConnectionConfig;
using enum InternetSetting;

namespace {

constexpr std::uint32_t manualBits = Config::direct | Config::proxy;

// Takes the bits named in the mask from the second number and all others from the first. With base
// 1010, other 0101 and mask 0011 the result is 1000 | 0001 = 1001.
std::uint32_t mixed(std::uint32_t base, std::uint32_t other, std::uint32_t bitsOfOther) {
    return (base & ~bitsOfOther) | (other & bitsOfOther);
}

// Whether the user has set a script or the automatic detection since; we write neither.
bool hasScript(const Config& config) {
    return (config.flags & Config::autoProxyUrl) || !config.autoUrl.isEmpty();
}

// As we write it.
bool isDetectionOff(const RegistryValues& values) {
    return values[AutoDetect].asNumber() == 0;
}

} // namespace

WindowsProxyRestorePlanner::WindowsProxyRestorePlanner(InternetSettingsSnapshot snapshot, LocalPorts ports,
                                                       QStringList apiUrls)
    : m_snapshot(std::move(snapshot))
    , m_ports(ports)
    , m_apiUrls(std::move(apiUrls)) {}

Config WindowsProxyRestorePlanner::savedOf(const Config& live) const {
    // For a connection that the snapshot does not hold, the live one stands in as the saved one,
    // so planConnectionRestore gives back the same fields.
    const Config* saved = findConnection(m_snapshot.connections, live.connection);
    return saved ? *saved : live;
}

Config WindowsProxyRestorePlanner::appliedOf(const Config& saved) const {
    // What was recorded when the snapshot was taken is preferred. Only without such a record is it
    // worked out again from the saved connection, the ports and the addresses.
    const Config* applied = findConnection(m_snapshot.applied, saved.connection);
    return applied ? *applied : m_snapshot.appliedConnectionFor(saved, m_ports, m_apiUrls);
}

bool WindowsProxyRestorePlanner::isOwnAddress(const QString& server) const {
    // The address counts as ours by its port or by being exactly the former server. The test for
    // empty text matters: without it, an empty live address would match an empty former one.
    return ProxyServerString::pointsToOwnedProxy(server, m_ports) ||
           (!server.isEmpty() && server == m_snapshot.formerServer);
}

std::optional<Config> WindowsProxyRestorePlanner::planConnectionRestore(const Config& live) const {
    const Config saved = savedOf(live);
    const Config applied = appliedOf(saved);
    // Either no proxy is used or it is somebody else's. If our address merely stands there unused,
    // a named connection gets it removed and stays switched off. For the network this gives no
    // plan, since planLeftovers deals with that case.
    if (!(live.flags & Config::proxy) || !isOwnAddress(live.server)) {
        if (!live.connection || !isOwnAddress(live.server))
            return std::nullopt;
        return withoutLeftovers(live, true, InterruptedWrite::none);
    }
    // A script set since is kept with its flag, otherwise the saved script and flag return
    // together. Address and flag must come from the same side, or a flag could stand without its
    // script.
    const Config& script = hasScript(live) ? live : saved;
    // Direct and proxy go back to what was saved. Detection is only ever added here: if it was on
    // before or is on now, it ends up on.
    std::uint32_t flags = mixed(live.flags, saved.flags, manualBits) | (saved.flags & Config::autoDetect);
    flags = mixed(flags, script.flags, Config::autoProxyUrl);
    return Config{live.connection, flags, saved.server,
                  live.bypass == applied.bypass ? saved.bypass : live.bypass, script.autoUrl};
}

std::optional<RegistryValues>
WindowsProxyRestorePlanner::planLegacyRestore(const QString& appliedBypass,
                                              const RegistryValues& liveValues) const {
    // Switch and address must both still be ours. If the user has set either one otherwise, the
    // values as a whole are treated as his.
    if (liveValues[ProxyEnable].asNumber() != 1 || !isOwnAddress(liveValues[ProxyServer].trimmedText()))
        return std::nullopt;
    const RegistryValues& saved = m_snapshot.values;
    // Starts from the live values, so that whatever is not replaced below stays as it is.
    RegistryValues plan = liveValues;
    plan[ProxyEnable] = saved[ProxyEnable];
    plan[ProxyServer] = saved[ProxyServer];
    // We leave no script value behind, so one that exists now was set later and is kept.
    if (!liveValues[AutoConfigURL].exists)
        plan[AutoConfigURL] = saved[AutoConfigURL];
    if (isDetectionOff(liveValues))
        plan[AutoDetect] = saved[AutoDetect];
    // The list is replaced whole only while it equals what we applied, or entries added since
    // would be lost.
    if (liveValues[ProxyOverride].trimmedText() == appliedBypass)
        plan[ProxyOverride] = saved[ProxyOverride];
    else if (plan[ProxyOverride].exists)
        plan[ProxyOverride].data =
            BypassList::removeOwnedEntries(liveValues[ProxyOverride].trimmedText(), m_apiUrls);
    return plan;
}

WindowsProxyRestorePlanner::LanPlan
WindowsProxyRestorePlanner::planLanRestore(const Config& live, const RegistryValues& liveValues) const {
    const Config saved = savedOf(live);
    const Config applied = appliedOf(saved);
    const bool isBypassOurs = liveValues[ProxyOverride].trimmedText() == applied.bypass;
    const std::optional<RegistryValues> legacyPlan = planLegacyRestore(applied.bypass, liveValues);
    RegistryValues plan = legacyPlan.value_or(liveValues);

    std::optional<Config> record = planConnectionRestore(live);
    if (!record) {
        // The values follow what the user has chosen for the network. What he had before they tell exactly.
        if (legacyPlan && !live.sameAs(saved)) {
            // Example: the values still carry our address, but the network was set to b:81
            // meanwhile. Then ProxyServer becomes b:81 and not the address saved before, so that
            // both places agree.
            const RegistryValues view = registryViewOf(live);
            plan[ProxyEnable] = view[ProxyEnable];
            plan[ProxyServer] = view[ProxyServer];
            if (!liveValues[AutoConfigURL].exists)
                plan[AutoConfigURL] = view[AutoConfigURL];
            if (isDetectionOff(liveValues))
                plan[AutoDetect] = view[AutoDetect];
            if (isBypassOurs)
                plan[ProxyOverride] = view[ProxyOverride];
        }
        return {plan, std::nullopt};
    }
    // Somebody has changed the values alone: the network follows them.
    if (!legacyPlan)
        record = lanConfigFromRegistry(liveValues);

    const auto setFlag = [&record](std::uint32_t flag, bool isSet) {
        record->flags = isSet ? record->flags | flag : record->flags & ~flag;
    };
    // From here on, later changes are laid over the plan. Those found in the connection come first
    // and those in the registry values after them, so the values win where both were changed. Each
    // step sets record and plan together to keep them from drifting apart.
    const RegistryValues view = registryViewOf(live);
    if (hasScript(live)) {
        record->autoUrl = live.autoUrl;
        setFlag(Config::autoProxyUrl, live.flags & Config::autoProxyUrl);
        plan[AutoConfigURL] = view[AutoConfigURL];
    }
    if (live.flags & Config::autoDetect) {
        setFlag(Config::autoDetect, true);
        plan[AutoDetect] = view[AutoDetect];
    }
    if (liveValues[AutoConfigURL].exists) {
        record->autoUrl = liveValues[AutoConfigURL].trimmedText();
        setFlag(Config::autoProxyUrl, !record->autoUrl.isEmpty());
        plan[AutoConfigURL] = liveValues[AutoConfigURL];
    }
    // A value without a number also gets here, since it is not 0. The flag is then cleared and the
    // value kept as found; with 1 the flag is set.
    if (!isDetectionOff(liveValues)) {
        setFlag(Config::autoDetect, liveValues[AutoDetect].asNumber() == 1);
        plan[AutoDetect] = liveValues[AutoDetect];
    }
    if (!isBypassOurs) {
        record->bypass = liveValues[ProxyOverride].trimmedText();
        plan[ProxyOverride] = liveValues[ProxyOverride];
    } else if (live.bypass != applied.bypass) {
        record->bypass = live.bypass;
        plan[ProxyOverride] = RegistryValueState::text(live.bypass);
    }
    return {plan, record};
}

bool WindowsProxyRestorePlanner::hasLeftovers(const Config& live, const RegistryValues& liveValues) const {
    // Our address with the switch off is enough in either place. An address of ours that is in use
    // is no leftover but the ordinary case.
    const bool isInValues =
        liveValues[ProxyEnable].asNumber() != 1 && isOwnAddress(liveValues[ProxyServer].trimmedText());
    return isInValues || (!(live.flags & Config::proxy) && isOwnAddress(live.server));
}

Config WindowsProxyRestorePlanner::withoutLeftovers(const Config& live, bool isSwitchedOff,
                                                    InterruptedWrite interrupted) const {
    const Config saved = savedOf(live);
    const bool isOurs = isOwnAddress(live.server);
    // While the values were being written, Windows may have taken them over, but the automatic detection
    // never.
    Config applied = appliedOf(saved);
    // Our address may stand there with another port or as the former server. Taking it over keeps
    // the comparison below from failing on the address alone.
    if (isOurs)
        applied.server = live.server;
    // Only a run stopped among the values can leave the connection partly taken over. If it equals
    // what we applied, it is wholly ours instead.
    const bool isHalfTakenOver = interrupted == InterruptedWrite::values && !live.sameAs(applied);
    Config result = live;
    if (isOurs) {
        result.server = saved.server;
        // When the proxy was switched off, direct replaces the manual bits, so restoring the
        // address does not turn a proxy on again. Otherwise the saved bits return.
        if (live.flags & Config::proxy)
            result.flags = mixed(live.flags, isSwitchedOff ? Config::direct : saved.flags, manualBits);
        if (!isHalfTakenOver)
            result.flags |= saved.flags & Config::autoDetect;
    }
    // An empty script address is how we leave it, so the saved one may return. A filled one was
    // set since and stays.
    if ((isOurs || isHalfTakenOver) && live.autoUrl.isEmpty()) {
        result.autoUrl = saved.autoUrl;
        result.flags |= saved.flags & Config::autoProxyUrl;
    }
    if ((isOurs || isHalfTakenOver) && live.bypass == applied.bypass)
        result.bypass = saved.bypass;
    return result;
}

WindowsProxyRestorePlanner::LanPlan
WindowsProxyRestorePlanner::planLeftovers(const Config& live, const RegistryValues& liveValues,
                                          InterruptedWrite interrupted) const {
    const Config saved = savedOf(live);
    const bool isServerOurs = isOwnAddress(liveValues[ProxyServer].trimmedText());
    const bool isOn = liveValues[ProxyEnable].asNumber() == 1;
    // A switch that is off normally means that the user turned the proxy off. Not so when the run
    // stopped among the values: the switch is written last there, so it may just not have been
    // reached.
    const Config record =
        withoutLeftovers(live, !isOn && interrupted != InterruptedWrite::values, interrupted);

    // What is as we write it becomes what the user had; where he has changed the network since, it follows.
    const RegistryValues view = registryViewOf(record);
    // If the planned record matches the saved one in this respect, the saved value goes back
    // exactly, including whether it existed at all. Otherwise the value is derived from the
    // record.
    const auto former = [&](InternetSetting setting, bool isUnchanged) {
        return isUnchanged ? m_snapshot.values[setting] : view[setting];
    };
    const auto hasSameFlag = [&](std::uint32_t flag) {
        return (record.flags & flag) == (saved.flags & flag);
    };
    RegistryValues plan = liveValues;
    // A restore writes the address before the switch.
    const bool isSwitchLeft = interrupted != InterruptedWrite::none && !(record.flags & Config::proxy);
    if (isOn && (isServerOurs || isSwitchLeft))
        plan[ProxyEnable] = former(ProxyEnable, hasSameFlag(Config::proxy));
    if (isServerOurs)
        plan[ProxyServer] = former(ProxyServer, record.server == saved.server);
    if (liveValues[ProxyOverride].trimmedText() == appliedOf(saved).bypass)
        plan[ProxyOverride] = former(ProxyOverride, record.bypass == saved.bypass);
    if (!liveValues[AutoConfigURL].exists)
        plan[AutoConfigURL] =
            former(AutoConfigURL, hasSameFlag(Config::autoProxyUrl) && record.autoUrl == saved.autoUrl);
    if (isDetectionOff(liveValues))
        plan[AutoDetect] = former(AutoDetect, hasSameFlag(Config::autoDetect));
    // An equal record is dropped, so the caller does not write the connection for nothing.
    return {plan, record.sameAs(live) ? std::nullopt : std::optional(record)};
}

WindowsProxyRestorePlanner::LanPlan WindowsProxyRestorePlanner::planRest(const NetworkRestore& interrupted,
                                                                         const Config& live,
                                                                         const RegistryValues& liveValues) {
    const auto& [before, after] = interrupted;
    // What is neither as it was nor as it should be is the user's.
    const auto isHis = [&](QString Config::* text) {
        return live.*text != before.config.*text && live.*text != after.config.*text;
    };
    // A flag has just two states, so it proves a foreign change only where the restore itself
    // would not alter it. If it went from on to off, a live "on" may simply not have been written
    // yet.
    const auto hasSwitched = [&](std::uint32_t flag) {
        return (before.config.flags & flag) == (after.config.flags & flag) &&
               (live.flags & flag) != (after.config.flags & flag);
    };
    const bool isServerHis = isHis(&Config::server) || hasSwitched(Config::proxy);
    const bool isScriptHis = isHis(&Config::autoUrl) || hasSwitched(Config::autoProxyUrl);
    Config config = live;
    for (const auto text : {&Config::server, &Config::bypass, &Config::autoUrl})
        if (!isHis(text))
            config.*text = after.config.*text;
    const std::uint32_t hisFlags = (isServerHis ? Config::proxy : 0) |
                                   (isScriptHis ? Config::autoProxyUrl : 0) |
                                   (hasSwitched(Config::autoDetect) ? Config::autoDetect : 0);
    // Starts from the planned flags and keeps the live state only for those the user has changed.
    // A new server brings its proxy flag along, a new script address its script flag.
    config.flags = mixed(after.config.flags, live.flags, hisFlags);

    const RegistryValues view = registryViewOf(config);
    RegistryValues values = liveValues;
    const auto finish = [&](InternetSetting setting, bool followsNetwork) {
        // A value that matches neither end of the plan nor the new record is left alone. The
        // others follow the record where the user changed the network, or else get the planned
        // value.
        if (legacyValueUnchanged(liveValues[setting], after.values[setting], before.values[setting],
                                 &view[setting]))
            values[setting] = followsNetwork ? view[setting] : after.values[setting];
    };
    finish(ProxyEnable, isServerHis);
    finish(ProxyServer, isHis(&Config::server));
    finish(ProxyOverride, isHis(&Config::bypass));
    finish(AutoConfigURL, isScriptHis);
    finish(AutoDetect, hasSwitched(Config::autoDetect));
    return {values, config.sameAs(live) ? std::nullopt : std::optional(config)};
}

static Json stateJson(const NetworkRestore::State& state) {
    Json json{{"config", state.config.toJson()}};
    // Runs over the five settings by number but stores each under its name. stateOf must use the
    // same names and range to read them back.
    for (int i = 0; i < 5; ++i)
        json[key(name(InternetSetting(i)))] = state.values[InternetSetting(i)].toJson();
    return json;
}

static NetworkRestore::State stateOf(const Json* json) {
    // A missing state and a missing or malformed config end in the same error, so a damaged plan
    // is refused instead of being carried out with defaults.
    const Json* config = json ? member(*json, "config") : nullptr;
    if (!config || !config->is_object())
        throw FormatError(QStringLiteral("Missing proxy restore plan"));
    NetworkRestore::State state{{}, Config::fromJson(*config)};
    for (int i = 0; i < 5; ++i)
        state.values[InternetSetting(i)] =
            RegistryValueState::fromJson(member(*json, key(name(InternetSetting(i)))));
    return state;
}

NetworkRestore NetworkRestore::fromJson(const Json& value) {
    return {stateOf(member(value, "before")), stateOf(member(value, "after"))};
}

Json NetworkRestore::toJson() const {
    return {{"before", stateJson(before)}, {"after", stateJson(after)}};
}

bool legacyValueUnchanged(const RegistryValueState& current, const RegistryValueState& planned,
                          const RegistryValueState& whenPlanned, const RegistryValueState* lanView) {
    // Empty text and a missing value count as the same here. If the plan says "" and the value is
    // gone, it is still unchanged.
    const auto isSame = [&current](const RegistryValueState& other) {
        // WinINet may delete a value in place of writing an empty text.
        return current.sameAs(other) || (current.trimmedText().isEmpty() && other.trimmedText().isEmpty());
    };
    return isSame(planned) || isSame(whenPlanned) || (lanView && isSame(*lanView));
}

} // namespace vossik
