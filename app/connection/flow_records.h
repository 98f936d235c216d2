// The core's records of closed connections ("flows"), reduced to what may leave the machine.
#pragma once

#include "base/json.h"

namespace vossik {

// The record with the members that the service takes, and nothing else; none when it is not usable.
std::optional<Json> sanitizeClosedFlow(const Json& record);

// "<flow_id>:<record_revision>" names one revision of a record that `sanitizeClosedFlow` gave.
QString recordKeyOf(const Json& flow);
// The same for a stored key, which in the first versions had no revision; none when it is no key.
std::optional<QString> upgradeLegacyRecordKey(const QString& text);

// Not below zero and small enough for every reader of JSON.
std::int64_t clampCount(const Json* value);

} // namespace vossik
