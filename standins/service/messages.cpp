// What the service tells all users, and the reports that clients send.
#include "backend.h"

namespace standin {

namespace {
Json notices(const Call& call) {
    return {{"items", call.backend.state["notices"]}};
}

Json takeEvents(const Call& call) {
    const Json events = call.parameters.value("events", Json());
    if (!events.is_array() || events.empty() || events.size() > 200) {
        call.backend.complain(call.action + " without 1 to 200 events");
        throw Refusal{4001, "malformed events"};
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

Json demoNotices(int64_t now) {
    constexpr int64_t day = 24 * 60 * 60;
    return {
        {{"id", 2},
         {"title", "New nodes in Frankfurt and London"},
         {"content", "Two more nodes in Europe are open to all plans. Refresh your node list to see them."},
         {"created_at", now - day},
         {"updated_at", now - day}},
        {{"id", 1},
         {"title", "Welcome"},
         {"content", "Pick a node, press connect, and you are on your way."},
         {"created_at", now - 20 * day},
         {"updated_at", now - 20 * day}}};
}

void addMessages(Handlers& handlers) {
    handlers.insert({{"notice.list", notices},
                     {"client.telemetry.ingest", takeEvents},
                     {"client.telemetry.preauth", takeEvents},
                     {"client.crash.report", takeCrash}});
}

} // namespace standin
