// What tests and developers make happen: faults on the way, and the events of a user's life.
#include "backend.h"
#include "rule_pack.h"

namespace standin {

namespace {
using Event = Json (*)(Backend&, const Json&);

// The account that the command names, or the first one.
Json& accountOf(Backend& backend, const Json& command) {
    Json& accounts = backend.state["accounts"];
    const std::string email = textOf(command, "email");
    const auto found = email.empty() ? accounts.begin() : accounts.find(email);
    if (found == accounts.end()) {
        throw Failure("no such account");
    }
    return *found;
}

Json addAccount(Backend& backend, const Json& command) {
    Json& accounts = backend.state["accounts"];
    const std::string email = textOf(command, "email");
    if (!accounts.contains(email)) {
        accounts[email] =
            newAccount(int64_t(accounts.size()) + 1, email, textOf(command, "password"), backend.now());
        accounts[email].update(command.value("set", Json::object()));
    }
    return Json::object();
}

Json confirmQrCode(Backend& backend, const Json& command) {
    const std::string sid = command.value("sid", textOf(backend.state, "last_code"));
    if (!backend.state["codes"].contains(sid)) {
        throw Failure("no such QR code");
    }
    backend.state["codes"][sid]["email"] = accountOf(backend, command)["email"];
    backend.state["codes"][sid]["status"] = "confirmed";
    return Json::object();
}

Json makeLoginLink(Backend& backend, const Json& command) {
    const std::string token = toHex(randomBytes(24));
    backend.state["login_tokens"][token] = accountOf(backend, command)["email"];
    return {{"link", "tolvenarx://login?airport=" + backend.airport + "&token=" + token}};
}

Json kickDevice(Backend& backend, const Json& command) {
    Json& user = accountOf(backend, command);
    const std::string device = textOf(command, "device"); // without one, all
    if (device.empty()) {
        user["devices"].clear();
    } else {
        user["devices"].erase(device);
    }
    backend.endSessions(textOf(user, "email"), device, "kicked");
    return Json::object();
}

// Nobody can sign in to it any more, and whoever is signed in learns of it.
Json closeAccount(Backend& backend, const Json& command) {
    Json& user = accountOf(backend, command);
    user["password"] = randomHex(16);
    backend.endSessions(textOf(user, "email"), {}, "closed");
    backend.raiseGeneration(user);
    return Json::object();
}

// Any members of an account, such as its "device_limit", "expired_at" or "access" with "access_reason".
Json changeAccount(Backend& backend, const Json& command) {
    Json& user = accountOf(backend, command);
    user.update(command.at("set"));
    backend.raiseGeneration(user);
    return {{"generation", user["generation"]}};
}

// Replaces the list, or changes the one node that is named: {"name", "set": {"down": true}}.
Json changeNodes(Backend& backend, const Json& command) {
    if (command.contains("nodes")) {
        backend.state["nodes"] = command["nodes"];
    }
    for (Json& node : backend.state["nodes"]) {
        if (textOf(node, "name") == textOf(command, "name")) {
            node.update(command.at("set"));
        }
    }
    backend.startNodes();
    for (auto& [email, user] : backend.state["accounts"].items()) {
        backend.raiseGeneration(user);
    }
    return Json::object();
}

Json changeRules(Backend& backend, const Json& command) {
    backend.state["rules"].update(command.at("set"));
    backend.rulePack = encodeRulePack(encode(backend.state["rules"]), backend.airport);
    return Json::object();
}

Json issueTransport(Backend& backend, const Json& command) {
    backend.state["transport"] = signedTransport(encode(command.at("payload")));
    return Json::object();
}

Json expireKeys(Backend& backend, const Json&) {
    for (auto& [device, keys] : backend.state["keys"].items()) {
        for (auto& [id, key] : keys.items()) {
            key["expires_at"] = 0;
        }
    }
    return Json::object();
}

Json forgetKeys(Backend& backend, const Json&) {
    backend.state["keys"].clear();
    return Json::object();
}
} // namespace

Json Backend::control(const Json& command) {
    static const std::map<std::string, Event> events = {
        {"add_account", addAccount},   {"change_account", changeAccount},  {"close_account", closeAccount},
        {"confirm_qr", confirmQrCode}, {"login_link", makeLoginLink},      {"kick_device", kickDevice},
        {"expire_keys", expireKeys},   {"forget_keys", forgetKeys},        {"change_nodes", changeNodes},
        {"change_rules", changeRules}, {"issue_transport", issueTransport}};
    if (command.contains("fault")) {
        m_faults.add(command);
        return Json::object();
    }
    if (command.contains("clear_faults")) {
        m_faults.clear();
        return Json::object();
    }
    if (command.contains("clock_skew")) {
        m_clockSkew = numberOf(command, "clock_skew");
        return Json::object();
    }
    if (const auto event = events.find(textOf(command, "event")); event != events.end()) {
        const Json answer = event->second(*this, command);
        save();
        return answer;
    }
    if (command.contains("report")) {
        return {{"complaints", complaints}, {"calls", m_calls}, {"sent", m_sent}, {"state", state}};
    }
    throw Failure("no such command");
}

} // namespace standin
