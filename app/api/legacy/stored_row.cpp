#include "api/legacy/stored_row.h"

#include "base/async/clock.h"
#include "base/error.h"

namespace vossik {

template <class T>
static T require(std::optional<T> value, const char* name) {
    if (!value)
        throw TypeError(QStringLiteral("\"%1\" is of the wrong type").arg(QLatin1StringView(name)));
    return *std::move(value);
}

QString StoredRow::text(const char* name) const {
    return require(textOf(member(m_row, name)), name);
}

std::int64_t StoredRow::integer(const char* name, std::int64_t fallback) const {
    const Json* value = member(m_row, name);
    return value ? require(intOf(value), name) : fallback;
}

bool StoredRow::flag(const char* name, bool fallback) const {
    const Json* value = member(m_row, name);
    return value ? require(boolOf(value), name) : fallback;
}

std::optional<StoredRow::Time> StoredRow::time(const char* name) const {
    const Json* value = member(m_row, name);
    if (!value || value->is_null())
        return std::nullopt;
    const QDateTime time = QDateTime::fromString(require(textOf(value), name), Qt::ISODateWithMs);
    return require(time.isValid() ? std::optional(Time(std::chrono::milliseconds(time.toMSecsSinceEpoch())))
                                  : std::nullopt,
                   name);
}

Json storedTime(std::optional<StoredRow::Time> time) {
    return time ? Json(utcDateTime(*time).toString(Qt::ISODateWithMs)) : Json();
}

} // namespace vossik
