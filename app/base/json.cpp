#include "base/json.h"

#include "base/error.h"
#include "base/text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace vossik {

namespace {

// Where the nesting of a JSON text first exceeds the limit, or -1. Reading and writing recurse per level.
qsizetype tooDeepAt(QByteArrayView text, int limit) {
    int depth = 0;
    bool inString = false;
    for (qsizetype i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (inString) {
            if (c == '\\')
                ++i;
            else if (c == '"')
                inString = false;
        } else if (c == '"') {
            inString = true;
        } else if (c == '[' || c == '{') {
            if (++depth > limit)
                return i;
        } else if (c == ']' || c == '}') {
            --depth;
        }
    }
    return -1;
}

bool startsWithByteOrderMark(QByteArrayView text) {
    return text.startsWith("\xEF\xBB\xBF");
}

std::optional<std::int64_t> truncated(double value) {
    if (!(value > -9223372036854775808.0 - 1 && value < 9223372036854775808.0))
        return std::nullopt;
    return static_cast<std::int64_t>(value);
}

// None when the value is no number, or one that 64 bits cannot hold.
std::optional<std::int64_t> numberAsInt(const Json& value) {
    if (value.is_number_unsigned()) {
        const auto number = value.get<std::uint64_t>();
        if (number > static_cast<std::uint64_t>(INT64_MAX))
            return std::nullopt;
        return static_cast<std::int64_t>(number);
    }
    if (value.is_number_integer())
        return value.get<std::int64_t>();
    if (value.is_number_float())
        return truncated(value.get<double>());
    return std::nullopt;
}

// Builds the value of a JSON text out of the library's parsing events.
class JsonReader {
public:
    Json take() { return std::move(m_root); }
    std::size_t errorPosition() const { return m_errorPosition; }

    bool null() { return add(nullptr); }
    bool boolean(bool value) { return add(value); }
    bool number_integer(std::int64_t value) { return add(value); }
    bool number_unsigned(std::uint64_t value) { return add(value); }
    bool number_float(double value, const std::string&) { return add(value); }
    bool string(std::string& text) { return add(std::move(text)); }
    bool binary(Json::binary_t&) { return false; }
    bool start_object(std::size_t) { return start(true); }
    bool start_array(std::size_t) { return start(false); }
    bool key(std::string& name) {
        m_open.back().key = std::move(name);
        return true;
    }
    bool end_object() { return end(); }
    bool end_array() { return end(); }
    bool parse_error(std::size_t position, const std::string&, const std::exception&) {
        m_errorPosition = position;
        return false;
    }

private:
    struct Container {
        bool isObject;
        std::string key;
        JsonMembers members;
        Json::array_t elements;
    };
    bool start(bool isObject) {
        m_open.push_back({.isObject = isObject});
        return true;
    }
    bool add(Json value) {
        if (m_open.empty())
            m_root = std::move(value);
        else if (Container& parent = m_open.back(); parent.isObject)
            parent.members.put(std::move(parent.key), std::move(value));
        else
            parent.elements.push_back(std::move(value));
        return true;
    }
    bool end() {
        Container done = std::move(m_open.back());
        m_open.pop_back();
        return add(done.isObject ? done.members.take() : Json(std::move(done.elements)));
    }

    std::vector<Container> m_open;
    Json m_root;
    std::size_t m_errorPosition = 0;
};

// The unit that "\\uXXXX" stands for; none when there is no such escape.
std::optional<char16_t> escapedUnit(QByteArrayView text, qsizetype at) {
    if (at + 6 > text.size() || text[at] != '\\' || text[at + 1] != 'u')
        return std::nullopt;
    bool isHex = false;
    const ushort unit = text.sliced(at + 2, 4).toByteArray().toUShort(&isHex, 16);
    return isHex ? std::optional<char16_t>(unit) : std::nullopt;
}

// The same text, as long as before, without what JSON allows and the library refuses: half a surrogate pair
// becomes U+FFFD, and a number too large for any type becomes null.
QByteArray readable(QByteArrayView text) {
    QByteArray result = text.toByteArray();
    bool isInText = false;
    for (qsizetype i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '"') {
            isInText = !isInText;
        } else if (isInText && c == '\\') {
            const char16_t unit = escapedUnit(text, i).value_or(0);
            if (QChar::isHighSurrogate(unit) && QChar::isLowSurrogate(escapedUnit(text, i + 6).value_or(0)))
                i += 11;
            else if (QChar::isSurrogate(unit))
                result.replace(i + 2, 4, "fffd");
            else
                ++i;
        } else if (!isInText && (c == '-' || (c >= '0' && c <= '9'))) {
            qsizetype end = i;
            while (end < text.size() && QByteArrayView("+-.0123456789Ee").contains(text[end]))
                ++end;
            const QByteArrayView number = text.sliced(i, end - i);
            double value = 0;
            const auto read = std::from_chars(number.begin(), number.end(), value);
            if (read.ec == std::errc::result_out_of_range && read.ptr == number.end())
                result.replace(i, number.size(), QByteArray("null").leftJustified(number.size()));
            i = end - 1;
        }
    }
    return result;
}

bool read(QByteArrayView text, JsonReader& reader) {
    if (Json::sax_parse(text.begin(), text.end(), &reader))
        return true;
    const QByteArray mended = readable(text);
    if (mended == text)
        return false;
    reader = {};
    return Json::sax_parse(mended.begin(), mended.end(), &reader);
}

// The order of the texts as UTF-16: characters of two units stand before the last ones of one unit.
bool isBeforeInUtf16(std::string_view a, std::string_view b) {
    const auto rank = [](char byte) {
        const auto value = static_cast<unsigned char>(byte);
        return value == 0xEE || value == 0xEF ? value + 0x10 : value;
    };
    return std::ranges::lexicographical_compare(a, b, {}, rank, rank);
}

Json sortedByKey(const Json& value) {
    if (value.is_array()) {
        Json list = Json::array();
        for (const Json& element : value)
            list.push_back(sortedByKey(element));
        return list;
    }
    if (!value.is_object())
        return value;
    std::vector<std::pair<std::string_view, const Json*>> members;
    members.reserve(value.size());
    for (const auto& [name, element] : value.items())
        members.emplace_back(name, &element);
    std::ranges::sort(members, isBeforeInUtf16, [](const auto& member) { return member.first; });
    Json::object_t object;
    object.reserve(members.size());
    for (const auto& [name, element] : members)
        object.Json::object_t::Container::emplace_back(name, sortedByKey(*element));
    return object;
}

} // namespace

std::optional<Json> parseJson(QByteArrayView text, JsonLimits limits) {
    if (startsWithByteOrderMark(text) || tooDeepAt(text, limits.depth) >= 0)
        return std::nullopt;
    JsonReader reader;
    if (!read(text, reader))
        return std::nullopt;
    return reader.take();
}

std::optional<Json> parseJson(QStringView text, JsonLimits limits) {
    return parseJson(QByteArrayView(text.toUtf8()), limits);
}

Json parseJsonOrThrow(QByteArrayView text, JsonLimits limits) {
    if (startsWithByteOrderMark(text))
        throw FormatError(QStringLiteral("JSON text begins with a byte-order mark"));
    if (const qsizetype at = tooDeepAt(text, limits.depth); at >= 0)
        throw FormatError(QStringLiteral("JSON nested too deeply at byte %1").arg(at));
    JsonReader reader;
    // The library's own message quotes the content, which may be secret.
    if (!read(text, reader))
        throw FormatError(QStringLiteral("invalid JSON at byte %1").arg(reader.errorPosition()));
    return reader.take();
}

void JsonMembers::put(std::string name, Json value) {
    constexpr std::size_t fewMembers = 16;
    std::size_t place = 0;
    if (m_members.size() < fewMembers) {
        while (place < m_members.size() && m_members[place].first != name)
            ++place;
    } else {
        while (m_places.size() < m_members.size())
            m_places.emplace(m_members[m_places.size()].first, m_places.size());
        place = m_places.try_emplace(name, m_members.size()).first->second;
    }
    if (place == m_members.size())
        m_members.emplace_back(std::move(name), std::move(value));
    else
        m_members[place].second = std::move(value);
}

Json JsonMembers::take() {
    Json::object_t object;
    object.reserve(m_members.size());
    for (auto& [name, value] : m_members)
        object.Json::object_t::Container::emplace_back(std::move(name), std::move(value));
    return object;
}

QByteArray jsonBytes(const Json& value) {
    return QByteArray::fromStdString(value.dump(-1, ' ', false, Json::error_handler_t::replace));
}

QString jsonText(const Json& value) {
    return QString::fromUtf8(jsonBytes(value));
}

QByteArray canonicalJsonBytes(const Json& value) {
    return jsonBytes(sortedByKey(value));
}

QString canonicalJsonText(const Json& value) {
    return QString::fromUtf8(canonicalJsonBytes(value));
}

const Json* member(const Json& object, std::string_view name) {
    if (!object.is_object())
        return nullptr;
    const auto found = object.find(name);
    return found == object.end() ? nullptr : &*found;
}

const Json* firstMember(const Json& object, std::initializer_list<std::string_view> names) {
    for (const std::string_view name : names) {
        const Json* value = member(object, name);
        if (value && !value->is_null())
            return value;
    }
    return nullptr;
}

QString textForm(const Json& value) {
    switch (value.type()) {
    case Json::value_t::string:
        return QString::fromStdString(value.get_ref<const std::string&>());
    case Json::value_t::boolean:
        return value.get<bool>() ? QStringLiteral("true") : QStringLiteral("false");
    case Json::value_t::number_integer:
        return QString::number(value.get<std::int64_t>());
    case Json::value_t::number_unsigned:
        return QString::number(value.get<std::uint64_t>());
    case Json::value_t::number_float:
        return realText(value.get<double>());
    case Json::value_t::array: {
        QStringList parts;
        for (const Json& element : value)
            parts += textForm(element);
        return u'[' + parts.join(QStringLiteral(", ")) + u']';
    }
    case Json::value_t::object: {
        QStringList parts;
        for (const auto& [name, element] : value.items())
            parts += QString::fromStdString(name) + QStringLiteral(": ") + textForm(element);
        return u'{' + parts.join(QStringLiteral(", ")) + u'}';
    }
    default:
        return QStringLiteral("null");
    }
}

std::optional<QString> asText(const Json* value) {
    if (!value || value->is_null())
        return std::nullopt;
    return textForm(*value);
}

std::optional<std::int64_t> asInt(const Json* value) {
    if (!value)
        return std::nullopt;
    if (value->is_string())
        return parseInteger(textForm(*value));
    return numberAsInt(*value);
}

std::optional<bool> parseTruthy(const std::optional<QString>& text) {
    if (!text)
        return std::nullopt;
    const QString lower = text->toLower();
    for (const char16_t* word : {u"1", u"true", u"yes", u"on"}) {
        if (lower == QStringView(word))
            return true;
    }
    for (const char16_t* word : {u"0", u"false", u"no", u"off"}) {
        if (lower == QStringView(word))
            return false;
    }
    return std::nullopt;
}

bool isTruthy(const Json* value) {
    if (!value)
        return false;
    if (value->is_boolean())
        return value->get<bool>();
    if (value->is_number())
        return value->get<double>() != 0;
    if (!value->is_string())
        return false;
    const QString lower = textForm(*value).toLower();
    return lower == u"1" || lower == u"true" || lower == u"yes";
}

bool coerceFlag(const Json* value) {
    const auto text = asText(value);
    return text && text->toLower() == u"true";
}

std::optional<std::int64_t> coerceInt(const Json* value) {
    if (!value || value->is_null())
        return std::nullopt;
    if (value->is_number())
        return numberAsInt(*value);
    return parseInteger(textForm(*value));
}

std::optional<QString> readOptionalText(const Json* value) {
    const auto text = asText(value);
    const QString inner = text ? trimmed(*text) : QString();
    if (inner.isEmpty())
        return std::nullopt;
    return inner;
}

std::optional<bool> readFlexibleFlag(const Json& object, std::initializer_list<std::string_view> names) {
    for (const std::string_view name : names) {
        const Json* value = member(object, name);
        if (!value)
            continue;
        if (value->is_boolean())
            return value->get<bool>();
        if (!value->is_string())
            continue;
        const QString word = trimmed(textForm(*value)).toLower();
        if (word == u"true")
            return true;
        if (word == u"false")
            return false;
    }
    return std::nullopt;
}

std::optional<QString> textOf(const Json* value) {
    if (!value || !value->is_string())
        return std::nullopt;
    return textForm(*value);
}

std::optional<bool> boolOf(const Json* value) {
    if (!value || !value->is_boolean())
        return std::nullopt;
    return value->get<bool>();
}

std::optional<std::int64_t> intOf(const Json* value) {
    if (!value || !value->is_number_integer())
        return std::nullopt;
    return numberAsInt(*value);
}

} // namespace vossik
