// Small rules for stored records that several services share.
#pragma once

#include "base/json.h"

#include <QStringList>
#include <chrono>
#include <optional>

namespace vossik {

// A stored value as a list of texts; none when it is absent. Elements that are no texts are converted, also
// in the stored value. A value that is no list is a TypeError.
std::optional<QStringList> readStringList(Json* stored);

// Identity records by their scope key, the JSON text of [airport, device], out of what secure storage keeps
// under `storageKey`. A record that cannot be read is a StateError.
Json readScopedIdentityEntries(const Json* record, QStringView storageKey);

bool isUserRoutingRuleAction(QStringView action);

// The cached list while it is at most an hour old.
template <class List>
std::optional<List> freshCachedList(const std::optional<List>& list,
                                    std::optional<std::chrono::system_clock::time_point> fetchedAt,
                                    std::chrono::system_clock::time_point now) {
    return fetchedAt && now - *fetchedAt <= std::chrono::hours(1) ? list : std::nullopt;
}

} // namespace vossik
