// The JSON value of the client: keeps key order, tells 1 from 1.0 and absent from null, holds 64-bit
// integers.
#pragma once

#include <QByteArray>
#include <QString>
#include <QStringList>
#include <cstdint>
#include <nlohmann/json.hpp>
#include <optional>
#include <unordered_map>

namespace nlohmann {

template <>
struct adl_serializer<QString> {
    template <class J>
    static void to_json(J& json, const QString& text) {
        json = text.toStdString();
    }
    template <class J>
    static void from_json(const J& json, QString& text) {
        text = QString::fromStdString(json.template get_ref<const std::string&>());
    }
};

template <>
struct adl_serializer<QStringList> {
    template <class J>
    static void to_json(J& json, const QStringList& texts) {
        json = J::array();
        for (const QString& text : texts)
            json.push_back(text.toStdString());
    }
};

} // namespace nlohmann

namespace vossik {

using Json = nlohmann::ordered_json;

// A JSON key from a QString; the keys of Json are UTF-8.
inline std::string key(QStringView text) {
    return text.toUtf8().toStdString();
}

struct JsonLimits {
    int depth = 128;
};

// Reads one JSON text. Strict: UTF-8 without a byte-order mark, nothing after the value, limited depth. What
// JSON allows but no type here holds costs only itself: half an escaped surrogate pair is U+FFFD, an endless
// number null.
std::optional<Json> parseJson(QByteArrayView text, JsonLimits limits = {});
std::optional<Json> parseJson(QStringView text, JsonLimits limits = {});
// The same, failing with a FormatError that tells the kind and the byte offset, never the content.
Json parseJsonOrThrow(QByteArrayView text, JsonLimits limits = {});

// Gathers the members of an object whose keys come from outside. `Json` itself searches them one after
// another, which for a hundred thousand keys takes minutes.
class JsonMembers {
public:
    // A name that comes again keeps its place and gets the new value.
    void put(std::string name, Json value);
    Json take();

private:
    std::vector<std::pair<std::string, Json>> m_members;
    std::unordered_map<std::string, std::size_t> m_places;
};

// Compact text; escapes only the quote, the backslash and control characters.
QByteArray jsonBytes(const Json& value);
QString jsonText(const Json& value);
// Compact text with the keys of every object sorted by UTF-16 unit.
QByteArray canonicalJsonBytes(const Json& value);
QString canonicalJsonText(const Json& value);

// The member of an object, or null when `object` is no object or lacks it: absent is nullptr, null is a
// value.
const Json* member(const Json& object [[clang::lifetimebound]], std::string_view name);
// The first of the named members that is there and not null.
const Json* firstMember(const Json& object [[clang::lifetimebound]],
                        std::initializer_list<std::string_view> names);

// Loose readers for outside data whose types vary. A null pointer reads like null.

// Text form: a text as it is, 1 as "1", 2.0 as "2.0", true as "true", null as "null", a list as "[a, b]".
QString textForm(const Json& value);
// None for null, the text itself, else the text form.
std::optional<QString> asText(const Json* value);
// An integer; another number truncated toward zero; a text read as an integer; none for anything else.
std::optional<std::int64_t> asInt(const Json* value);
// "1", "true", "yes", "on" and "0", "false", "no", "off" in any letter case; none for anything else.
std::optional<bool> parseTruthy(const std::optional<QString>& text);
// A flag, a number other than zero, or one of the texts "1", "true", "yes" in any letter case.
bool isTruthy(const Json* value);
// A flag, else whether the text form is "true" in any letter case; null is false.
bool coerceFlag(const Json* value);
// An integer; another number truncated toward zero; else the text form read as an integer.
std::optional<std::int64_t> coerceInt(const Json* value);
// The text form without blanks around it; none when nothing is left.
std::optional<QString> readOptionalText(const Json* value);
// The first of the named members that is a flag or the text "true" or "false".
std::optional<bool> readFlexibleFlag(const Json& object, std::initializer_list<std::string_view> names);

// Strict readers: a value of another type is none.
std::optional<QString> textOf(const Json* value);
std::optional<bool> boolOf(const Json* value);
std::optional<std::int64_t> intOf(const Json* value);

} // namespace vossik
