// Reads the members of records that the service gives: one may be missing or null, but not of another type.
#pragma once

#include "base/error.h"
#include "base/json.h"
#include "base/text.h"

namespace vossik {

// Keeps a reference to the record, not a copy, so the record must outlive this object and any
// pointer that object() hands out.
class RecordMembers {
public:
    explicit RecordMembers(const Json& record [[clang::lifetimebound]])
        : m_record(record) {}

    QString text(std::string_view name) const {
        const Json* value = find(name, &Json::is_string, "text");
        return value ? trimmed(textForm(*value)) : QString();
    }
    std::optional<std::int64_t> optionalInteger(std::string_view name) const {
        const Json* value = find(name, &Json::is_number, "number");
        return value ? asInt(value) : std::nullopt;
    }
    // Falls back whenever optionalInteger() gives nothing, which includes a number for which
    // asInt() yields no integer.
    std::int64_t integer(std::string_view name, std::int64_t otherwise = 0) const {
        return optionalInteger(name).value_or(otherwise);
    }
    bool flag(std::string_view name, bool otherwise) const {
        const Json* value = find(name, &Json::is_boolean, "truth value");
        return value ? value->get<bool>() : otherwise;
    }
    const Json* object(std::string_view name) const { return find(name, &Json::is_object, "object"); }

private:
    // The one place where types are checked, so a getter that receives a pointer reads it without
    // another test. Null means that there is nothing to read, and the getter gives its default. A
    // string where flag() wants a truth value throws instead of counting as absent.
    const Json* find(std::string_view name, bool (Json::*isOfType)() const noexcept, const char* type) const {
        const Json* value = firstMember(m_record, {name});
        if (value && !(value->*isOfType)())
            throw TypeError(
                QStringLiteral("\"%1\" is no %2")
                    .arg(QString::fromUtf8(name.data(), qsizetype(name.size())), QLatin1StringView(type)));
        return value;
    }

    const Json& m_record;
};

} // namespace vossik
