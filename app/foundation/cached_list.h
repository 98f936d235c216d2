// How long a list that the service gave may be shown again without asking.
#pragma once

#include <chrono>
#include <optional>

namespace vossik {

// The cached list while it is at most an hour old.
template <class List>
std::optional<List> freshCachedList(const std::optional<List>& list,
                                    std::optional<std::chrono::system_clock::time_point> fetchedAt,
                                    std::chrono::system_clock::time_point now) {
    return fetchedAt && now - *fetchedAt <= std::chrono::hours(1) ? list : std::nullopt;
}

} // namespace vossik
