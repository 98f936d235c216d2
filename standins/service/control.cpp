// What tests and developers make happen: faults on the way, and the events of a user's life.
#include "backend.h"

namespace standin {

Json& Backend::accountIn(const Json& command) {
    Json& accounts = state["accounts"];
    const std::string email = textOf(command, "email");
    const auto found = email.empty() ? accounts.begin() : accounts.find(email);
    if (found == accounts.end()) {
        throw Failure("no such account");
    }
    return *found;
}

Json Backend::control(const Json& command) {
    const bool isClearing = command.contains("clear_faults");
    if (isClearing) {
        m_faults.clear();
    }
    if (command.contains("fault")) {
        m_faults.add(command);
    }
    if (isClearing || command.contains("fault")) {
        return Json::object();
    }
    if (command.contains("clock_skew")) {
        m_clockSkew = numberOf(command, "clock_skew");
        return Json::object();
    }
    if (const auto event = m_subjects.events.find(textOf(command, "event"));
        event != m_subjects.events.end()) {
        const Json answer = event->second(*this, command);
        save();
        return answer;
    }
    if (const std::string action = textOf(command, "act"); !action.empty()) {
        try {
            return perform({*this,
                            action,
                            "another device",
                            {},
                            {},
                            command.value("with", Json::object()),
                            textOf(accountIn(command), "email")});
        } catch (const Refusal& refusal) {
            return {{"refused", refusal.code}};
        }
    }
    if (command.contains("report")) {
        return {{"complaints", complaints}, {"calls", m_calls}, {"sent", m_sent}, {"state", state}};
    }
    throw Failure("no such command");
}

} // namespace standin
