// Reads a row of a stored list: a missing member has its default, one of another type is a TypeError.
#pragma once

#include "base/json.h"

#include <chrono>

namespace vossik {

class StoredRow {
public:
    // The row outlives this reader.
    explicit StoredRow(const Json& row)
        : m_row(row) {}

    QString text(const char* name) const; // has no default
    std::int64_t integer(const char* name, std::int64_t fallback) const;
    bool flag(const char* name, bool fallback) const;
    using Time = std::chrono::system_clock::time_point;
    std::optional<Time> time(const char* name) const;

private:
    const Json& m_row;
};

// As time() reads it; null for none.
Json storedTime(std::optional<StoredRow::Time> time);

} // namespace vossik
