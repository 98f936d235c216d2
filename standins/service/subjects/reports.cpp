// What clients tell of themselves.
#include "backend.h"

namespace standin {

namespace {
// Takes in events, flows and crash reports and answers with counts that let the client consider
// them delivered. Only flows are stored, under their payload identifier, so a repeat overwrites
// itself; other events are merely checked and counted, and a crash report gets a fixed answer. The
// newer event actions refuse a malformed batch, while the older ones note a missing identifier and
// still accept.
Json takeEvents(const Call& call) {
    const Json events = call.parameters.value("events", Json());
    // A missing list is null here and is refused like an empty one. 200 events pass, 201 do not.
    if (!events.is_array() || events.empty() || events.size() > 200) {
        call.backend.complain(call.action + " without 1 to 200 events");
        throw Refusal{4001, "malformed events"};
    }
    if (textOf(call.parameters, "kind") == "flow") { // the same again counts once
        call.backend.state["flows"][textOf(call.parameters, "payload_id")] = events;
    }
    return {{"acknowledged", true},
            {"retryable", false},
            {"accepted", events.size()},
            {"rejected", 0},
            {"permanently_rejected", false}};
}

// Older services have an action for each kind, and take the events as they are.
Json takeOldEvents(const Call& call) {
    // Without "events" the parameters themselves count as a single event, so one handler serves
    // both the single and the list form.
    const Json events = call.parameters.value("events", Json::array({call.parameters}));
    for (const Json& event : events) {
        if (textOf(event, "event_id").empty()) {
            call.backend.complain(call.action + " without an identifier");
        }
    }
    return {{"inserted", events.size()}};
}

Json takeOldFlows(const Call& call) {
    const std::string payload = textOf(call.parameters, "payload_id");
    // Has to be read before the assignment below, after which every payload would be known.
    const bool isKnown = call.backend.state["flows"].contains(payload);
    const Json events = call.parameters.value("events", Json::array());
    call.backend.state["flows"][payload] = events;
    // Five events sent twice give 5 accepted both times, but the second answer has "deduped" true
    // and 0 inserted.
    return {{"accepted", events.size()}, {"deduped", isKnown}, {"ch_inserted", isKnown ? 0 : events.size()}};
}

Json takeCrash(const Call&) {
    return {{"acknowledged", true}, {"retryable", false}, {"accepted", 1}, {"rejected", 0}};
}
} // namespace

Subject subjects::reports() {
    return {.state = {{"flows", Json::object()}},
            .actions = {{"client.telemetry.ingest", takeEvents},
                        {"client.telemetry.preauth", takeEvents},
                        {"client.crash.report", takeCrash},
                        {"device.event", takeOldEvents},
                        {"device.events", takeOldEvents},
                        {"device.pre_auth_event", takeOldEvents},
                        {"device.crash_report", takeCrash},
                        {"device.flow_events", takeOldFlows}}};
}

} // namespace standin
