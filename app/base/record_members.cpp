#include "base/record_members.h"

#include "base/async/clock.h"
#include "base/error.h"
#include "base/text.h"

namespace vossik {

static TypeError wrongType(std::string_view name, const char* type) {
    return TypeError(
        QStringLiteral("\"%1\" is no %2")
            .arg(QString::fromUtf8(name.data(), qsizetype(name.size())), QLatin1StringView(type)));
}

QString RecordMembers::text(std::string_view name) const {
    const Json* value = find(name, &Json::is_string, "text");
    return value ? trimmed(textForm(*value)) : QString();
}

std::optional<std::int64_t> RecordMembers::optionalInteger(std::string_view name) const {
    return asInt(find(name, &Json::is_number, "number"));
}

std::int64_t RecordMembers::integer(std::string_view name, std::int64_t otherwise) const {
    return optionalInteger(name).value_or(otherwise);
}

double RecordMembers::real(std::string_view name) const {
    const Json* value = find(name, &Json::is_number, "number");
    return value ? value->get<double>() : 0;
}

bool RecordMembers::flag(std::string_view name, bool otherwise) const {
    const Json* value = find(name, &Json::is_boolean, "truth value");
    return value ? value->get<bool>() : otherwise;
}

const Json* RecordMembers::object(std::string_view name) const {
    return find(name, &Json::is_object, "object");
}

std::optional<std::chrono::system_clock::time_point> RecordMembers::time(std::string_view name) const {
    const QString value = text(name);
    if (value.isEmpty())
        return std::nullopt;
    const QDateTime time = QDateTime::fromString(value, Qt::ISODateWithMs);
    if (!time.isValid())
        throw wrongType(name, "time");
    return std::chrono::system_clock::time_point(std::chrono::milliseconds(time.toMSecsSinceEpoch()));
}

const Json* RecordMembers::find(std::string_view name, bool (Json::*isOfType)() const noexcept,
                                const char* type) const {
    const Json* value = firstMember(m_record, {name});
    if (value && !(value->*isOfType)())
        throw wrongType(name, type);
    return value;
}

Json storedTime(std::optional<std::chrono::system_clock::time_point> time) {
    return time ? Json(utcDateTime(*time).toString(Qt::ISODateWithMs)) : Json();
}

} // namespace vossik
