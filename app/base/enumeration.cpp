#include "base/enumeration.h"

namespace vossik {

namespace {

QStringList split(QLatin1StringView values) {
    QStringList names = QString(values).split(u',');
    for (QString& name : names)
        name = name.trimmed();
    return names;
}

} // namespace

QString enumerationValueName(QLatin1StringView values, int index) {
    return split(values).value(index);
}

std::optional<int> enumerationValueIndex(QLatin1StringView values, QStringView name) {
    const qsizetype index = split(values).indexOf(name);
    return index >= 0 ? std::optional(static_cast<int>(index)) : std::nullopt;
}

} // namespace vossik
