// Which route mode holds: the one that the user has chosen, or "global" where the core cannot route by rules
// in TUN mode.
#pragma once

#include "base/log_line.h"
#include "foundation/settings_service.h"

namespace vossik {

class EffectiveRouteMode {
public:
    struct Services {
        SettingsService& settings;
        Clock& clock;
        // Whether the core routes by rules in TUN mode; asks the core itself.
        std::function<Task<bool>()> probeTunRules;
        LogLine log;
    };
    explicit EffectiveRouteMode(Services services);

    RouteMode current() const { return m_current.value(); }
    // Told also when the core turns out to be able to do more, or less.
    [[nodiscard]] Subscription observe(std::function<void(RouteMode)> observer) const;

    // Whether "rule" has to be refused now. Asks the core again when its last answer is older than 15 s, and
    // goes by the last answer.
    bool isRuleModeBlocked();
    // The mode that holds when this one is asked for.
    RouteMode resolve(RouteMode mode);

    // By the settings again. It follows their changes by itself.
    void refresh();
    // What the user has chosen holds at once. False when it could not be stored.
    Task<bool> choose(RouteMode mode);
    // By which the connection works.
    void show(RouteMode mode) { m_current.set(mode); }

    // Asks the core; one question at a time. Call it whenever the core's state changes.
    Task<> probe();

private:
    Task<> ask();

    const Services m_services;
    Notifier<RouteMode> m_current{RouteMode::rule};
    bool m_areTunRulesSupported = false;
    std::optional<std::chrono::nanoseconds> m_askedAt;
    SingleFlight<> m_probe;
    std::vector<Subscription> m_settingsWatch;
};

} // namespace vossik
