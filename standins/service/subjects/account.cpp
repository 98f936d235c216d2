// What an account is and may do: its plan, its devices, and the watch over its rights.
#include "backend.h"

namespace standin {

namespace {
constexpr int64_t day = 24 * 60 * 60;
constexpr int64_t gibibyte = 1024 * 1024 * 1024;

// A device can register itself alone: the id in the parameters has to be the one that the call
// came from. Registering again replaces the whole entry, so a new name or client version takes
// effect.
Json registerDevice(const Call& call) {
    Json& user = call.user();
    const std::string id = textOf(call.parameters, "device_id");
    if (id != call.device) {
        call.backend.complain("device.register for another device");
        throw Refusal{4001, "malformed device"};
    }
    Json& devices = user["devices"];
    // The limit holds for new devices only. With a limit of 3 and three entries a fourth is
    // refused, while one of the three can still register again.
    if (!devices.contains(id) && int64_t(devices.size()) >= numberOf(user, "device_limit")) {
        throw Refusal{3001, "设备数量已达上限"};
    }
    devices[id] = {{"device_name", textOf(call.parameters, "device_name")},
                   {"device_type", textOf(call.parameters, "device_type")},
                   {"client_version", textOf(call.parameters, "client_version")},
                   {"last_active", call.backend.now()}};
    return {{"device_id", id}};
}

// Answers registered devices only, so one that was removed or kicked learns of it here with 3003.
// The version is the account's generation as text.
Json beat(const Call& call) {
    Json& devices = call.user()["devices"];
    if (!devices.contains(call.device)) {
        throw Refusal{3003, "设备未注册"};
    }
    devices[call.device]["last_active"] = call.backend.now();
    return {{"is_valid", true},
            {"next_heartbeat", 300},
            {"subscription_version", std::to_string(numberOf(call.user(), "generation"))}};
}

Json listDevices(const Call& call) {
    Json list = Json::array();
    for (const auto& [id, device] : call.user()["devices"].items()) {
        // A copy, so that the members added for the answer do not get into the state.
        Json entry = device;
        entry["device_id"] = id;
        entry["is_current"] = id == call.device;
        // 600 seconds are two of the intervals of 300 that beat asks for, so one missed heartbeat
        // does not yet make a device offline; at exactly 600 it is.
        entry["is_online"] = call.backend.now() - numberOf(device, "last_active") < 600;
        list.push_back(entry);
    }
    return {{"max_devices", call.user()["device_limit"]}, {"unlimited", false}, {"devices", list}};
}

Json removeDevice(const Call& call) {
    const std::string id = textOf(call.parameters, "target_device_id");
    if (call.user()["devices"].erase(id) == 0) {
        throw Refusal{3003, "设备不存在"};
    }
    // Follows the removal, so an unknown id is refused before any session ends. The target may be
    // the calling device itself.
    call.backend.endSessions(call.account, id, "kicked");
    return Json::object();
}

Json capabilities(const Call& call) {
    // Also a copy: the watch is added for the answer and is no part of what change_capabilities
    // edits. A null state gives an empty object without "caps".
    Json all = call.backend.state["capabilities"];
    if (all.is_null()) {
        return Json::object();
    }
    all["entitlement_watch"] = {{"schema_version", 1},
                                {"transport", "long_poll"},
                                {"default_wait_ms", 12000},
                                {"max_wait_ms", 15000}};
    return {{"caps", all}};
}

// The backend calls it when something has changed or the time is over.
Json tellChange(const Call& call) {
    // The default of -1 makes a missing parameter fail the check below like a negative one. The
    // upper bound there is the max_wait_ms that capabilities announces.
    const int64_t known = numberOf(call.parameters, "after_generation", -1);
    const int64_t wait = numberOf(call.parameters, "wait_ms", -1);
    if (known < 0 || wait < 0 || wait > 15000) {
        call.backend.complain("a watch with a wrong cursor or wait");
        throw Refusal{4001, "malformed watch"};
    }
    const Json& user = call.user();
    // A cursor ahead of the stored generation is given back as it came: with 7 known and 5 stored
    // the answer is 7 and unchanged, so the cursor never runs backwards.
    const int64_t generation = std::max(known, numberOf(user, "generation"));
    // With 3 known, generation 4 is a change, and 5 is a coalesced one, because the client missed
    // a step between. The access is told even if nothing changed.
    return {{"schema_version", 1},
            {"changed", generation > known},
            {"generation", generation},
            {"coalesced", generation > known + 1},
            {"access_state", user["access"]},
            {"reason_code", user["access_reason"]},
            {"snapshot_required", generation > known}};
}

// An account that exists stays as it is, and "set" is then ignored, so a script can add the same
// one again without a reset.
Json addAccount(Backend& backend, const Json& command) {
    Json& accounts = backend.state["accounts"];
    const std::string email = textOf(command, "email");
    if (!accounts.contains(email)) {
        // The right side is evaluated before accounts[email] inserts the key, so the first account
        // gets the id 1.
        accounts[email] =
            newAccount(int64_t(accounts.size()) + 1, email, textOf(command, "password"), backend.now());
        // Replaces whole members: a "devices" given here takes the place of the old object and is
        // not merged into it.
        accounts[email].update(command.value("set", Json::object()));
    }
    return Json::object();
}

// Any members of an account, such as its "device_limit", "expired_at" or "access" with "access_reason".
Json changeAccount(Backend& backend, const Json& command) {
    Json& user = backend.accountIn(command);
    user.update(command.at("set"));
    // After the update, so that whoever sees the new generation finds the new values with it.
    backend.raiseGeneration(user);
    return {{"generation", user["generation"]}};
}

// Nobody can sign in to it any more, and whoever is signed in learns of it.
Json closeAccount(Backend& backend, const Json& command) {
    Json& user = backend.accountIn(command);
    // The entry stays and its password becomes a random one, so the email cannot be added afresh
    // by add_account.
    user["password"] = randomHex(16);
    backend.endSessions(textOf(user, "email"), {}, "closed");
    backend.raiseGeneration(user);
    return Json::object();
}

// What the airport's panel can do: {"set": {"order_cancel": false}}, or null when it tells nothing.
Json changeCapabilities(Backend& backend, const Json& command) {
    if (command.at("set").is_null()) {
        backend.state["capabilities"] = nullptr;
    } else {
        // After a null, update begins with an empty object: the account then has just the
        // capabilities named since, not the ones from the start.
        backend.state["capabilities"].update(command.at("set"));
    }
    return Json::object();
}

// Unlike device.remove it does not refuse an unknown device, and its sessions are ended all the
// same.
Json kickDevice(Backend& backend, const Json& command) {
    Json& user = backend.accountIn(command);
    const std::string device = textOf(command, "device"); // without one, all
    if (device.empty()) {
        // clear empties the object but leaves it an object, as the handlers of devices expect.
        user["devices"].clear();
    } else {
        user["devices"].erase(device);
    }
    backend.endSessions(textOf(user, "email"), device, "kicked");
    return Json::object();
}
} // namespace

// The generation begins at 1, so a watch that knows 0 hears of a change at once. In the uuid,
// substr(1) gives up a random digit for a fixed one: 4 is the version of a random UUID, a its
// variant. The account expires 30 days, or 2,592,000 seconds, after the given time.
Json newAccount(int64_t id, const std::string& email, const std::string& password, int64_t now) {
    return {{"id", id},
            {"email", email},
            {"password", password},
            {"uuid", randomHex(4) + "-" + randomHex(2) + "-4" + randomHex(2).substr(1) + "-a" +
                         randomHex(2).substr(1) + "-" + randomHex(6)},
            {"plan_id", 1},
            {"plan_name", "Standard"},
            {"expired_at", now + 30 * day},
            {"upload", 2 * gibibyte},
            {"download", 31 * gibibyte},
            {"total", 200 * gibibyte},
            {"balance", 0},
            {"access", "active"},
            {"access_reason", nullptr},
            {"generation", 1},
            {"device_limit", 3},
            {"devices", Json::object()}};
}

// Ties the handlers to the names under which they are called, and gives the state they expect:
// accounts by email, and the panel's capabilities, which change_capabilities can alter or switch
// off.
Subject subjects::account() {
    const Json panel = {{"send_verify", true},  {"forget_password", true}, {"change_pwd", true},
                        {"order_cancel", true}, {"coupon_check", true},    {"plan_order_idempotency", true}};
    return {.state = {{"accounts", Json::object()}, {"capabilities", panel}},
            .actions = {{"device.register", registerDevice},
                        {"device.heartbeat", beat},
                        {"device.list", listDevices},
                        {"device.remove", removeDevice},
                        {"system.caps", capabilities},
                        {"user.entitlement.watch", tellChange}},
            .events = {{"add_account", addAccount},
                       {"change_account", changeAccount},
                       {"change_capabilities", changeCapabilities},
                       {"close_account", closeAccount},
                       {"kick_device", kickDevice}}};
}

} // namespace standin
