// What clients tell of themselves.
#include "backend.h"

namespace standin {

namespace {
Json takeEvents(const Call& call) {
    const Json events = call.parameters.value("events", Json());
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

Json takeCrash(const Call&) {
    return {{"acknowledged", true}, {"retryable", false}, {"accepted", 1}, {"rejected", 0}};
}
} // namespace

Subject subjects::reports() {
    return {.state = {{"flows", Json::object()}},
            .actions = {{"client.telemetry.ingest", takeEvents},
                        {"client.telemetry.preauth", takeEvents},
                        {"client.crash.report", takeCrash}}};
}

} // namespace standin
