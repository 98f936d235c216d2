#include "faults.h"
#include <algorithm>

namespace standin {

void Faults::add(const Json& fault) {
    static const std::vector<std::string> kinds = {"plain_error", "business", "status",     "html",
                                                   "slow",        "lost",     "halved",     "strange",
                                                   "tampered",    "replayed", "unreceipted"};
    if (std::ranges::find(kinds, textOf(fault, "fault")) == kinds.end()) {
        throw Failure("no such fault: " + textOf(fault, "fault"));
    }
    m_faults.push_back(fault);
}

std::optional<Json> Faults::take(std::initializer_list<const char*> kinds, const std::string& subject) {
    for (auto fault = m_faults.begin(); fault != m_faults.end(); ++fault) {
        const std::string wanted = textOf(*fault, "for");
        const bool isMeant = wanted.starts_with('.') ? subject.ends_with(wanted) : wanted == subject;
        if ((!wanted.empty() && !isMeant) ||
            std::ranges::find(kinds, textOf(*fault, "fault")) == kinds.end()) {
            continue;
        }
        const Json taken = *fault;
        const int64_t left = numberOf(*fault, "times", 1) - 1;
        if (left == 0) {
            m_faults.erase(fault);
        } else {
            (*fault)["times"] = left;
        }
        return taken;
    }
    return std::nullopt;
}

} // namespace standin
