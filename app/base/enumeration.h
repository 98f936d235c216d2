// Enumerations whose values have names, as logs, settings and messages write them.
#pragma once

#include <QString>
#include <concepts>
#include <optional>

namespace vossik {

struct EnumerationNames {
    QLatin1StringView type;
    QLatin1StringView values; // "first, second, third"
};

// Declares an enumeration class at namespace scope, whose values count from 0 in this order:
//   VOSSIK_ENUMERATION(TunnelMode, proxyOnly, systemProxy, tun);
#define VOSSIK_ENUMERATION(Type, ...)                                                                        \
    enum class Type { __VA_ARGS__ };                                                                         \
    constexpr ::vossik::EnumerationNames namesOf(Type) {                                                     \
        return {QLatin1StringView(#Type), QLatin1StringView(#__VA_ARGS__)};                                  \
    }

template <class T>
concept Enumeration = requires(T value) {
    { namesOf(value) } -> std::same_as<EnumerationNames>;
};

QString enumerationValueName(QLatin1StringView values, int index);
std::optional<int> enumerationValueIndex(QLatin1StringView values, QStringView name);

// "tun"
template <Enumeration T>
QString name(T value) {
    return enumerationValueName(namesOf(value).values, static_cast<int>(value));
}

// "TunnelMode.tun"
template <Enumeration T>
QString textForm(T value) {
    return namesOf(value).type + u'.' + name(value);
}

// The value of exactly this name.
template <Enumeration T>
std::optional<T> valueNamed(QStringView name) {
    const std::optional<int> index = enumerationValueIndex(namesOf(T()).values, name);
    return index ? std::optional(static_cast<T>(*index)) : std::nullopt;
}

} // namespace vossik
