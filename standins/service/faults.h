// What goes wrong on purpose: a list of faults, each for some of the next requests.
#pragma once

#include "support.h"
#include <initializer_list>
#include <optional>
#include <vector>

namespace standin {

class Faults {
public:
    // {"fault": kind, "for": an action, a path or its ending (any without it), "times": 1, and what the kind
    // needs}
    void add(const Json& fault);
    void clear() { m_faults.clear(); }
    // The first one of these kinds that waits for the subject.
    std::optional<Json> take(std::initializer_list<const char*> kinds, const std::string& subject);

private:
    std::vector<Json> m_faults;
};

} // namespace standin
