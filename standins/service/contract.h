// The changes that the service takes, each in its form, as its contract tells them. The client must follow
// this list, so nothing of it comes from the client.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

namespace standin {

struct Change {
    std::string_view action;
    bool requiresSession = true;
    bool isDurable = true; // comes with an operation, which happens once
    std::string_view path = "/api/v3/client/query";
    int64_t largestAnswer = 65'536;
};

inline constexpr auto changes = [] {
    constexpr auto beforeSignIn = [](std::string_view action) {
        return Change{action, false, true, "/api/v3/client/pre-auth/query"};
    };
    constexpr auto ofRules = [](std::string_view action) {
        return Change{.action = action, .largestAnswer = 4'194'304};
    };
    return std::to_array<Change>({
        beforeSignIn("auth.send_verify"),
        beforeSignIn("auth.forget"),
        beforeSignIn("airport.2fa_verify"),
        beforeSignIn("qr.init"),
        beforeSignIn("qr.status"),
        beforeSignIn("qr.from_panel"),
        {"auth.confirm_desktop"},
        {"user.change_pwd"},
        {"user.reset_sub"},
        {"user.delete"},
        {"device.register"},
        {"device.remove"},
        {"device.checkin"},
        {"device.heartbeat", true, false},
        {"entry.probe", true, false},
        {"kestril.entry_probe_report"},
        {"plan.order"},
        {"plan.pay"},
        {"order.cancel"},
        {"coupon.check"},
        {"user.redeem"},
        {"invite.generate"},
        {"cs.open", true, false},
        {"cs.send"},
        {"cs.send_image", true, true, "/api/v3/client/cs/image"},
        ofRules("user.preview_rule_subscription"),
        ofRules("user.add_rule_subscription"),
        ofRules("user.create_rule_subscription_from_entries"),
        ofRules("user.update_rule_subscription"),
        ofRules("user.remove_rule_subscription"),
        ofRules("user.refresh_rule_subscriptions"),
        ofRules("user.set_default_rule_group_enabled"),
        ofRules("user.fork_rule_subscription"),
        ofRules("user.fork_default_rule_group"),
        ofRules("user.update_rule_entries"),
        {"client.telemetry.ingest", true, true, "/api/v3/client/telemetry"},
        {"client.telemetry.preauth", false, false, "/api/v3/client/telemetry"},
        {"client.crash.report", false, true, "/api/v3/client/crash-report"},
    });
}();

// Null for what is no change, or a sign-in.
constexpr const Change* changeNamed(std::string_view action) {
    const auto found = std::ranges::find(changes, action, &Change::action);
    return found == changes.end() ? nullptr : &*found;
}

} // namespace standin
