// Reads the members of a record that somebody else wrote: one may be missing or null, but not of another
// type, which is a TypeError.
#pragma once

#include "base/json.h"

#include <chrono>

namespace vossik {

class RecordMembers {
public:
    explicit RecordMembers(const Json& record [[clang::lifetimebound]])
        : m_record(record) {}

    // Without blanks at either end.
    QString text(std::string_view name) const;
    std::optional<std::int64_t> optionalInteger(std::string_view name) const;
    std::int64_t integer(std::string_view name, std::int64_t otherwise = 0) const;
    double real(std::string_view name) const;
    bool flag(std::string_view name, bool otherwise) const;
    const Json* object(std::string_view name) const;
    // As storedTime() writes it.
    std::optional<std::chrono::system_clock::time_point> time(std::string_view name) const;

private:
    const Json* find(std::string_view name, bool (Json::*isOfType)() const noexcept, const char* type) const;

    const Json& m_record;
};

// "2026-01-01T12:00:00.000Z", or null for none.
Json storedTime(std::optional<std::chrono::system_clock::time_point> time);

} // namespace vossik
