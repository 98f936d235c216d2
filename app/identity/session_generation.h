// Counts sign-ins and sign-outs, so that work begun for one account never touches another.
#pragma once

#include "base/async/notifier.h"

namespace vossik {

class SessionGeneration {
public:
    std::uint64_t current() const { return m_generation.value(); }
    // From here on all work of the former session is out of date. Gives the new generation.
    std::uint64_t advance();
    [[nodiscard]] Subscription observe(std::function<void(std::uint64_t)> observer) {
        return m_generation.observe(std::move(observer));
    }

private:
    Notifier<std::uint64_t> m_generation{0};
};

} // namespace vossik
