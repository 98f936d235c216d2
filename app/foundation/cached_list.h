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
    // A clock that was set back makes it a list of the future, and nobody knows how old that is.
    const bool isFresh = fetchedAt && now >= *fetchedAt && now - *fetchedAt <= std::chrono::hours(1);
    return isFresh ? list : std::nullopt;
}

} // namespace vossik
