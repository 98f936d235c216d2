// What the service tells all users.
#include "backend.h"

namespace standin {

namespace {
// Serves two fixed notices, which are placed in the backend's state at the start and returned
// whole by the list action. Their times are counted back from the clock when that state is built,
// by one and by twenty days, so they look recent at any start.
Json demoNotices() {
    // In seconds, the same unit as the day below.
    const int64_t now = unixMilliseconds() / 1000;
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

Json listNotices(const Call& call) {
    return {{"items", call.backend.state["notices"]}};
}
} // namespace

Subject subjects::notices() {
    return {.state = {{"notices", demoNotices()}}, .actions = {{"notice.list", listNotices}}};
}

} // namespace standin
