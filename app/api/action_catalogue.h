// What client, stand-in service and stand-in core must agree on: the actions of the service's API with their
// rules, its paths, and the form of the sealed messages. Plain C++, so that all three can include it.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <ranges>
#include <string_view>

namespace vossik {

namespace apiPath {

// All others lie in one of these.
inline constexpr std::string_view clientFolder = "/api/v3/client/";
inline constexpr std::string_view legacyFolder = "/api/v2/";

inline constexpr std::string_view bootstrap = "/api/v3/client/bootstrap";
inline constexpr std::string_view contract = "/api/v3/client/contract";
inline constexpr std::string_view keyRegister = "/api/v3/client/key/register";
inline constexpr std::string_view keyRefresh = "/api/v3/client/key/refresh";
inline constexpr std::string_view query = "/api/v3/client/query";
inline constexpr std::string_view preAuthQuery = "/api/v3/client/pre-auth/query";
inline constexpr std::string_view telemetry = "/api/v3/client/telemetry";
inline constexpr std::string_view crashReport = "/api/v3/client/crash-report";
inline constexpr std::string_view customerServiceImage = "/api/v3/client/cs/image";

// Of services that do not speak the new contract yet
inline constexpr std::string_view legacyQuery = "/api/v2/query";
inline constexpr std::string_view legacyHealth = "/api/v2/health";
inline constexpr std::string_view legacyBootstrap = "/api/v2/bootstrap";
inline constexpr std::string_view legacyKeyRegister = "/api/v2/key/register";

// What takes any action, sealed.
inline constexpr std::array sealedQueries = {query, preAuthQuery, telemetry, crashReport};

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

enum class EffectClass {
    read,   // changes nothing
    check,  // tells or tries something; may be lost
    effect, // changes something: kept until its outcome is known, and repeated under the same identifier
    signIn, // the same, by IdentityActions
    legacy, // known to services alone that do not speak the new contract
};

inline constexpr std::size_t mebibyte = 1'048'576;

// One action with all its rules.
struct ActionDescriptor {
    std::string_view action;
    EffectClass effectClass = EffectClass::read;
    RouteClass routeClass = RouteClass::session;
    std::size_t maxRequestBytes = 32'768;  // of a change's parameters
    std::size_t maxResponseBytes = 65'536; // of the opened answer, as the contract has it
    // Repeats stay with the key and session under which it was first sent, and nobody repeats it after the
    // session's end.
    bool isOfIdentity = false;
    // Done twice, it changes nothing more than once: what it brings lives for minutes, or is there already.
    // Or nobody repeats it after a long time, as with messages.
    bool isHarmlessTwice = false;
    // Only the service's contract says whether it needs an account, and whether it is kept until its outcome
    // is known. What stands here is what most services have.
    bool isClassedByContract = false;
    // The service wants to know what the core can do with rules.
    bool tellsGeoCapabilities = false;
    // The parameter that names what is changed: of two changes of the same thing only the later one counts,
    // also when the outcome of the first is unknown.
    std::string_view changedThing = {};
    std::string_view ownPath = {};

    constexpr std::string_view path() const {
        if (!ownPath.empty())
            return ownPath;
        return routeClass == RouteClass::preAuth ? apiPath::preAuthQuery : apiPath::query;
    }
    constexpr bool requiresSession() const { return routeClass == RouteClass::session; }
    // Older services tell anybody where they are and which version is the newest.
    constexpr bool namesLegacySession() const {
        return requiresSession() && action != "mw.addresses" && action != "app.check_update";
    }
    // Its parameters are worked on beside the event loop, and the journal keeps their fingerprint alone.
    constexpr bool isLong() const { return maxRequestBytes >= mebibyte; }
    constexpr bool isRead() const { return effectClass == EffectClass::read; }
    constexpr bool isDurable() const {
        return effectClass == EffectClass::effect || effectClass == EffectClass::signIn;
    }
    constexpr bool isMutation() const {
        return effectClass == EffectClass::effect || effectClass == EffectClass::check;
    }
};

// Everything that the client may ask for.
inline constexpr auto actionCatalogue = [] {
    using enum RouteClass;
    using enum EffectClass;
    // Around the rules that a user subscribes to or writes. Those that carry entries may be long.
    constexpr auto ofRules = [](std::string_view action, EffectClass effectClass,
                                std::string_view changedThing = {}, std::size_t maxRequestBytes = 32'768) {
        return ActionDescriptor{.action = action,
                                .effectClass = effectClass,
                                .maxRequestBytes = maxRequestBytes,
                                .maxResponseBytes = 4 * mebibyte,
                                .isClassedByContract = effectClass != read,
                                .tellsGeoCapabilities = true,
                                .changedThing = changedThing};
    };
    constexpr std::size_t entries = 16 * mebibyte;
    constexpr std::size_t wholeList = 4 * mebibyte; // with all texts and pictures, however long it is
    return std::to_array<ActionDescriptor>({
        {.action = "auth.login", .effectClass = signIn, .routeClass = preAuth},
        {.action = "auth.register", .effectClass = signIn, .routeClass = preAuth},
        {.action = "auth.token_login", .effectClass = signIn, .routeClass = preAuth},
        {.action = "auth.logout", .effectClass = signIn},
        {.action = "auth.send_verify",
         .effectClass = effect,
         .routeClass = preAuth,
         .isOfIdentity = true,
         .isHarmlessTwice = true},
        {.action = "auth.forget", .effectClass = effect, .routeClass = preAuth, .isOfIdentity = true},
        {.action = "auth.confirm_desktop", .effectClass = effect, .isOfIdentity = true},
        {.action = "airport.2fa_verify", .effectClass = effect, .routeClass = preAuth, .isOfIdentity = true},
        {.action = "qr.init",
         .effectClass = effect,
         .routeClass = preAuth,
         .isOfIdentity = true,
         .isHarmlessTwice = true},
        {.action = "qr.status",
         .effectClass = effect,
         .routeClass = preAuth,
         .isOfIdentity = true,
         .isHarmlessTwice = true},
        {.action = "qr.from_panel", .effectClass = effect, .routeClass = preAuth, .isOfIdentity = true},

        {.action = "user.info"},
        {.action = "user.change_pwd", .effectClass = effect, .isOfIdentity = true},
        {.action = "user.reset_sub", .effectClass = effect, .isOfIdentity = true},
        {.action = "user.delete", .effectClass = effect, .isOfIdentity = true},
        {.action = "user.entitlement.watch"},
        {.action = "system.caps"},
        {.action = "mw.addresses"},
        {.action = "app.check_update"},

        {.action = "device.list"},
        {.action = "device.register", .effectClass = effect, .isOfIdentity = true, .isHarmlessTwice = true},
        {.action = "device.remove", .effectClass = effect, .isOfIdentity = true, .isHarmlessTwice = true},
        {.action = "device.checkin", .effectClass = effect, .isOfIdentity = true, .isHarmlessTwice = true},
        {.action = "device.heartbeat", .effectClass = check},

        {.action = "user.sub", .maxResponseBytes = 4 * mebibyte},
        {.action = "user.bundle_runtime_fetch", .maxResponseBytes = 5 * mebibyte},
        {.action = "entry.pool", .maxResponseBytes = 262'144},
        {.action = "entry.pool.page", .maxResponseBytes = 262'144},
        {.action = "entry.probe", .effectClass = check},
        {.action = "kestril.entry_probe_report",
         .effectClass = check,
         .isHarmlessTwice = true,
         .isClassedByContract = true},

        {.action = "plan.list", .maxResponseBytes = wholeList},
        {.action = "plan.order", .effectClass = effect},
        {.action = "plan.pay", .effectClass = effect},
        {.action = "pay.methods", .maxResponseBytes = wholeList},
        {.action = "order.list", .maxResponseBytes = wholeList},
        {.action = "order.detail"},
        {.action = "order.cancel", .effectClass = effect},
        {.action = "coupon.check", .effectClass = effect, .isHarmlessTwice = true},
        {.action = "user.redeem", .effectClass = effect},
        {.action = "user.transfer"},
        {.action = "invite.info"},
        {.action = "invite.generate", .effectClass = effect},

        {.action = "notice.list", .maxResponseBytes = wholeList},
        {.action = "cs.history", .maxResponseBytes = wholeList},
        {.action = "cs.open",
         .effectClass = effect,
         .isOfIdentity = true,
         .isHarmlessTwice = true,
         .isClassedByContract = true},
        {.action = "cs.send",
         .effectClass = effect,
         .isOfIdentity = true,
         .isHarmlessTwice = true,
         .isClassedByContract = true},
        {.action = "cs.send_image",
         .effectClass = effect,
         .isOfIdentity = true,
         .isHarmlessTwice = true,
         .isClassedByContract = true,
         .ownPath = apiPath::customerServiceImage},

        ofRules("user.routing_rules", read),
        ofRules("user.list_rule_subscriptions", read),
        ofRules("user.list_rule_entries", read),
        ofRules("user.preview_rule_entries", read, {}, entries),
        ofRules("user.preview_rule_subscription", check),
        ofRules("user.add_rule_subscription", effect),
        ofRules("user.create_rule_subscription_from_entries", effect, {}, entries),
        ofRules("user.update_rule_subscription", effect, "id"),
        ofRules("user.remove_rule_subscription", effect),
        {.action = "user.refresh_rule_subscriptions",
         .effectClass = effect,
         .maxResponseBytes = 4 * mebibyte,
         .isHarmlessTwice = true,
         .isClassedByContract = true,
         .tellsGeoCapabilities = true},
        ofRules("user.set_default_rule_group_enabled", effect, "group_id"),
        ofRules("user.fork_rule_subscription", effect),
        ofRules("user.fork_default_rule_group", effect),
        ofRules("user.update_rule_entries", effect, {}, entries),

        {.action = "client.telemetry.ingest",
         .effectClass = check,
         .maxRequestBytes = mebibyte,
         .isHarmlessTwice = true,
         .isClassedByContract = true,
         .ownPath = apiPath::telemetry},
        {.action = "client.telemetry.preauth",
         .effectClass = check,
         .routeClass = preAuth,
         .maxRequestBytes = mebibyte,
         .isHarmlessTwice = true,
         .isClassedByContract = true,
         .ownPath = apiPath::telemetry},
        {.action = "client.crash.report",
         .effectClass = check,
         .routeClass = preAuth,
         .maxRequestBytes = mebibyte,
         .isHarmlessTwice = true,
         .isClassedByContract = true,
         .ownPath = apiPath::crashReport},

        {.action = "device.event", .effectClass = legacy},
        {.action = "device.events", .effectClass = legacy},
        {.action = "device.pre_auth_event", .effectClass = legacy, .routeClass = preAuth},
        {.action = "device.crash_report", .effectClass = legacy, .routeClass = preAuth},
        {.action = "device.flow_events", .effectClass = legacy},
        {.action = "debug.log", .effectClass = legacy, .routeClass = preAuth},
        {.action = "cs.get_image", .effectClass = legacy},
    });
}();

// The changes that the client may ask for. The service's contract tells which of them it takes.
constexpr auto clientMutations() {
    return actionCatalogue | std::views::filter(&ActionDescriptor::isMutation);
}

// Null for an unknown one.
constexpr const ActionDescriptor* actionDescriptor(std::string_view action) {
    const auto found = std::ranges::find(actionCatalogue, action, &ActionDescriptor::action);
    return found == actionCatalogue.end() ? nullptr : &*found;
}

} // namespace vossik
