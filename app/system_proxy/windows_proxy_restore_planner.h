// Decides what goes back when our proxy is taken away: what was there before, except where the user or
// another program has changed something since. Reads and writes nothing itself.
#pragma once

#include "system_proxy/windows_proxy_snapshot.h"

namespace vossik {

// Which writes of an apply a run was at when it was killed.
VOSSIK_ENUMERATION(InterruptedWrite, none, values, connection)

// What a restore found for the network and was about to write. It is stored before the first write, so that a
// later start can finish what was cut off.
struct NetworkRestore {
    struct State {
        RegistryValues values;
        WinInetConnectionConfig config;
    };
    State before;
    State after;

    static NetworkRestore fromJson(const Json& value);
    Json toJson() const;
};

class WindowsProxyRestorePlanner {
public:
    // `ports` are those that the settings were pointed at.
    WindowsProxyRestorePlanner(InternetSettingsSnapshot snapshot, LocalPorts ports, QStringList apiUrls);

    struct LanPlan {
        RegistryValues values;                         // as they should be in the end
        std::optional<WinInetConnectionConfig> record; // none: the network's options stay as they are
    };
    LanPlan planLanRestore(const WinInetConnectionConfig& live, const RegistryValues& liveValues) const;
    // The same when our proxy was only half set or half taken away, or when the user has switched it off:
    // then what still is as we write it goes back, whatever the rest looks like.
    LanPlan planLeftovers(const WinInetConnectionConfig& live, const RegistryValues& liveValues,
                          InterruptedWrite interrupted) const;
    // The rest of a restore that was cut off. What the user has changed since stays.
    static LanPlan planRest(const NetworkRestore& interrupted, const WinInetConnectionConfig& live,
                            const RegistryValues& liveValues);
    // Our address stands there although no proxy is used.
    bool hasLeftovers(const WinInetConnectionConfig& live, const RegistryValues& liveValues) const;

    // None when the connection is no longer ours.
    std::optional<WinInetConnectionConfig> planConnectionRestore(const WinInetConnectionConfig& live) const;

private:
    using Config = WinInetConnectionConfig;

    // A connection as it was, and as we set it.
    Config savedOf(const Config& live) const;
    Config appliedOf(const Config& saved) const;
    bool isOwnAddress(const QString& server) const;
    // The values to put back while they still are ours; none when they are not.
    std::optional<RegistryValues> planLegacyRestore(const QString& appliedBypass,
                                                    const RegistryValues& liveValues) const;
    Config withoutLeftovers(const Config& live, bool isSwitchedOff, InterruptedWrite interrupted) const;

    const InternetSettingsSnapshot m_snapshot;
    const LocalPorts m_ports;
    const QStringList m_apiUrls;
};

// Whether a value is still as it was when the plan was made, or as our own writes left it.
bool legacyValueUnchanged(const RegistryValueState& current, const RegistryValueState& planned,
                          const RegistryValueState& whenPlanned, const RegistryValueState* lanView);

} // namespace vossik
