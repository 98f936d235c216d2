// Readers and writers for the settings of a node, whose types vary with the hand that wrote them.
#pragma once

#include "base/json.h"

#include <QStringList>

namespace vossik {

// The value when it is an object, else null.
const Json* asStringMap(const Json* value);
// The first of the named members that is an object.
const Json* firstMap(const Json& map, std::initializer_list<std::string_view> names);

// A setting that must be a text when it is there; a TypeError for anything else.
std::optional<QString> textSetting(const Json& settings, std::string_view name);
// A setting that must be an integer when it is there; a TypeError for anything else.
std::optional<std::int64_t> integerSetting(const Json& settings, std::string_view name);
// Whether the member is the flag true; the text "true" does not count.
bool isFlagTrue(const Json& settings, std::string_view name);
// Absent, null, or nothing but blanks.
bool isBlankValue(const Json* value);

// The pieces between the commas, trimmed, without empty ones.
QStringList splitList(QStringView text);
// The elements of a list, or the pieces of a text, trimmed, without empty ones; none when nothing is left.
std::optional<QStringList> listedTexts(const Json* value);
// The same for the protocols that a node offers under TLS.
inline std::optional<QStringList> alpnList(const Json* value) {
    return listedTexts(value);
}
// The listed texts joined by ","; a text is only trimmed.
std::optional<QString> joinHostValue(const Json* value);

// Write a member only when there is something to write.
void putPresent(Json& object, std::string_view name, const Json* value);
void putFilled(Json& object, std::string_view name, const std::optional<QString>& text);
template <class T>
void putGiven(Json& object, std::string_view name, const std::optional<T>& value) {
    if (value)
        object[std::string(name)] = *value;
}

} // namespace vossik
