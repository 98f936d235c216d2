#include "protocol.h"
#include <algorithm>

namespace standin {

namespace {
const std::string query = "/api/v3/client/query";
const std::string preAuthQuery = "/api/v3/client/pre-auth/query";
const std::string telemetry = "/api/v3/client/telemetry";
} // namespace

const std::vector<std::string>& readActions() {
    static const std::vector<std::string> actions = {"user.info",
                                                     "mw.addresses",
                                                     "device.list",
                                                     "system.caps",
                                                     "user.entitlement.watch",
                                                     "user.sub",
                                                     "notice.list",
                                                     "app.check_update",
                                                     "plan.list",
                                                     "pay.methods",
                                                     "user.transfer",
                                                     "invite.info",
                                                     "order.list",
                                                     "order.detail",
                                                     "cs.history",
                                                     "user.bundle_runtime_fetch",
                                                     "user.routing_rules",
                                                     "user.preview_rule_entries",
                                                     "user.list_rule_subscriptions",
                                                     "user.list_rule_entries",
                                                     "entry.pool",
                                                     "entry.pool.page"};
    return actions;
}

const std::vector<ActionRow>& mutations() {
    static const std::vector<ActionRow> rows = [] {
        std::vector<ActionRow> all;
        for (const char* name : {"auth.send_verify", "auth.forget", "airport.2fa_verify", "qr.init",
                                 "qr.status", "qr.from_panel"}) {
            all.push_back({name, preAuthQuery, false, true});
        }
        for (const char* name : {"auth.confirm_desktop",
                                 "user.change_pwd",
                                 "user.reset_sub",
                                 "user.delete",
                                 "device.register",
                                 "device.remove",
                                 "device.checkin",
                                 "plan.order",
                                 "plan.pay",
                                 "order.cancel",
                                 "coupon.check",
                                 "user.redeem",
                                 "invite.generate",
                                 "cs.open",
                                 "cs.send",
                                 "user.add_rule_subscription",
                                 "user.create_rule_subscription_from_entries",
                                 "user.update_rule_subscription",
                                 "user.remove_rule_subscription",
                                 "user.refresh_rule_subscriptions",
                                 "user.set_default_rule_group_enabled",
                                 "user.fork_rule_subscription",
                                 "user.fork_default_rule_group",
                                 "user.update_rule_entries"}) {
            all.push_back({name, query, true, true});
        }
        for (const char* name : {"device.heartbeat", "entry.probe", "user.preview_rule_subscription",
                                 "kestril.entry_probe_report"}) {
            all.push_back({name, query, true, false});
        }
        all.push_back({"cs.send_image", "/api/v3/client/cs/image", true, true});
        all.push_back({"client.telemetry.ingest", telemetry, true, false});
        all.push_back({"client.telemetry.preauth", telemetry, false, false});
        all.push_back({"client.crash.report", "/api/v3/client/crash-report", false, false});
        return all;
    }();
    return rows;
}

int maxResponseBytes(const std::string& action) {
    const bool isLarge = action.find("_rule_") != std::string::npos;
    return isLarge ? 4 * 1024 * 1024 : 64 * 1024;
}

} // namespace standin
