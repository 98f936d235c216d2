// What client, stand-in service and stand-in core must agree on: the actions of the service's API with their
// rules, its paths, and the form of the sealed messages. Plain C++, so that all three can include it.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace vossik {

namespace apiPath {

inline constexpr std::string_view bootstrap = "/api/v3/client/bootstrap";
inline constexpr std::string_view contract = "/api/v3/client/contract";
inline constexpr std::string_view keyRegister = "/api/v3/client/key/register";
inline constexpr std::string_view keyRefresh = "/api/v3/client/key/refresh";
inline constexpr std::string_view query = "/api/v3/client/query";
inline constexpr std::string_view preAuthQuery = "/api/v3/client/pre-auth/query";
inline constexpr std::string_view telemetry = "/api/v3/client/telemetry";
inline constexpr std::string_view crashReport = "/api/v3/client/crash-report";
inline constexpr std::string_view customerServiceImage = "/api/v3/client/cs/image";
inline constexpr std::string_view legacyQuery = "/api/v2/query";

} // namespace apiPath

// Each message travels as one object of these members, in both directions.
namespace envelope {

inline constexpr std::string_view data = "encrypted_data"; // base64 of the AES-256-GCM ciphertext
inline constexpr std::string_view nonce = "iv";            // base64 of 12 bytes
inline constexpr std::string_view tag = "tag";             // base64 of 16 bytes
inline constexpr std::string_view timestamp = "timestamp"; // Unix seconds
// The HMAC-SHA256 of the four texts above in their order, as lower-case hexadecimal digits. Its key is the
// text of 64 such digits that is the SHA-256 of the message key.
inline constexpr std::string_view signature = "signature";
inline constexpr std::int64_t allowedClockDifference = 300; // seconds

} // namespace envelope

// Whether an action needs a signed-in account.
enum class RouteClass { preAuth, session };

// An effect changes something: it is kept until its outcome is known and repeated under the same identifier.
// A check may be lost.
enum class EffectClass { effect, check };

struct ActionDescriptor {
    std::string_view action;
    RouteClass routeClass;
    EffectClass effectClass;
    std::size_t maxRequestBytes = 32'768;
    std::string_view ownPath = {};

    constexpr std::string_view path() const {
        if (!ownPath.empty())
            return ownPath;
        return routeClass == RouteClass::preAuth ? apiPath::preAuthQuery : apiPath::query;
    }
    constexpr bool requiresSession() const { return routeClass == RouteClass::session; }
    constexpr bool isDurable() const { return effectClass == EffectClass::effect; }
};

// For actions that carry lists.
inline constexpr std::size_t largeRequestBytes = 1'048'576;

// The changes that the client may ask for. The service's contract tells which of them it takes.
inline constexpr auto actionCatalogue = [] {
    using enum RouteClass;
    using enum EffectClass;
    return std::to_array<ActionDescriptor>({
        {"auth.send_verify", preAuth, effect},
        {"auth.forget", preAuth, effect},
        {"airport.2fa_verify", preAuth, effect},
        {"qr.init", preAuth, effect},
        {"qr.status", preAuth, effect},
        {"qr.from_panel", preAuth, effect},
        {"auth.confirm_desktop", session, effect},
        {"user.change_pwd", session, effect},
        {"user.reset_sub", session, effect},
        {"user.delete", session, effect},
        {"device.register", session, effect},
        {"device.remove", session, effect},
        {"device.checkin", session, effect},
        {"device.heartbeat", session, check},
        {"entry.probe", session, check},
        {"plan.order", session, effect},
        {"plan.pay", session, effect},
        {"order.cancel", session, effect},
        {"coupon.check", session, effect},
        {"user.redeem", session, effect},
        {"invite.generate", session, effect},
        {"cs.open", session, effect},
        {"cs.send", session, effect},
        {"cs.send_image", session, effect, 32'768, apiPath::customerServiceImage},
        {"user.preview_rule_subscription", session, check},
        {"user.add_rule_subscription", session, effect},
        {"user.create_rule_subscription_from_entries", session, effect, largeRequestBytes},
        {"user.update_rule_subscription", session, effect},
        {"user.remove_rule_subscription", session, effect},
        {"user.refresh_rule_subscriptions", session, effect},
        {"user.set_default_rule_group_enabled", session, effect},
        {"user.fork_rule_subscription", session, effect, largeRequestBytes},
        {"user.fork_default_rule_group", session, effect, largeRequestBytes},
        {"user.update_rule_entries", session, effect, largeRequestBytes},
        {"kestril.entry_probe_report", session, check},
        {"client.telemetry.ingest", session, check, largeRequestBytes, apiPath::telemetry},
        {"client.telemetry.preauth", preAuth, check, largeRequestBytes, apiPath::telemetry},
        {"client.crash.report", preAuth, check, largeRequestBytes, apiPath::crashReport},
    });
}();

// Null for an action that is no change.
constexpr const ActionDescriptor* actionDescriptor(std::string_view action) {
    const auto found = std::ranges::find(actionCatalogue, action, &ActionDescriptor::action);
    return found == actionCatalogue.end() ? nullptr : &*found;
}

// What the client may ask for without changing anything, on `apiPath::query`.
inline constexpr auto authenticatedReads = std::to_array<std::string_view>({
    "user.info",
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
    "entry.pool.page",
});

constexpr bool isAuthenticatedRead(std::string_view action) {
    return std::ranges::find(authenticatedReads, action) != authenticatedReads.end();
}

// Everything around the rules that a user subscribes to or writes.
constexpr bool isRuleSubscriptionAction(std::string_view action) {
    constexpr auto actions = std::to_array<std::string_view>({
        "user.preview_rule_subscription",
        "user.preview_rule_entries",
        "user.list_rule_subscriptions",
        "user.list_rule_entries",
        "user.add_rule_subscription",
        "user.create_rule_subscription_from_entries",
        "user.update_rule_subscription",
        "user.remove_rule_subscription",
        "user.refresh_rule_subscriptions",
        "user.set_default_rule_group_enabled",
        "user.fork_rule_subscription",
        "user.fork_default_rule_group",
        "user.update_rule_entries",
    });
    return std::ranges::find(actions, action) != actions.end();
}

// How long the opened answer to an action may be, in bytes.
constexpr std::size_t maxResponseBytes(std::string_view action) {
    if (action == "user.bundle_runtime_fetch")
        return 5'242'880;
    if (action == "entry.pool" || action == "entry.pool.page")
        return 262'144;
    if (action == "user.sub" || action == "user.routing_rules" || isRuleSubscriptionAction(action))
        return 4'194'304;
    return 65'536;
}

} // namespace vossik
