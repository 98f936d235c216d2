#include "proxy_config/node_settings.h"

#include "base/error.h"
#include "base/text.h"

namespace vossik {

namespace {

TypeError wrongType(std::string_view name, const char* expected, const Json& value) {
    return TypeError(QStringLiteral("setting \"%1\" must be %2, got %3")
                         .arg(QString::fromUtf8(name.data(), qsizetype(name.size())),
                              QString::fromLatin1(expected), QString::fromLatin1(value.type_name())));
}

} // namespace

const Json* asStringMap(const Json* value) {
    return value && value->is_object() ? value : nullptr;
}

const Json* firstMap(const Json& map, std::initializer_list<std::string_view> names) {
    for (const std::string_view name : names) {
        if (const Json* found = asStringMap(member(map, name)))
            return found;
    }
    return nullptr;
}

std::optional<QString> textSetting(const Json& settings, std::string_view name) {
    const Json* value = firstMember(settings, {name});
    if (value && !value->is_string())
        throw wrongType(name, "a text", *value);
    return textOf(value);
}

std::optional<std::int64_t> integerSetting(const Json& settings, std::string_view name) {
    const Json* value = firstMember(settings, {name});
    const auto number = intOf(value);
    if (value && !number)
        throw wrongType(name, "an integer", *value);
    return number;
}

bool isFlagTrue(const Json& settings, std::string_view name) {
    return boolOf(member(settings, name)).value_or(false);
}

bool isBlankValue(const Json* value) {
    return !readOptionalText(value);
}

QStringList splitList(QStringView text) {
    QStringList pieces;
    for (const QStringView piece : text.split(u',')) {
        if (QString inner = trimmed(piece); !inner.isEmpty())
            pieces += inner;
    }
    return pieces;
}

std::optional<QStringList> listedTexts(const Json* value) {
    QStringList pieces;
    if (value && value->is_array()) {
        for (const Json& element : *value) {
            if (QString inner = trimmed(textForm(element)); !inner.isEmpty())
                pieces += inner;
        }
    } else if (const auto text = asText(value)) {
        pieces = splitList(*text);
    }
    if (pieces.isEmpty())
        return std::nullopt;
    return pieces;
}

std::optional<QString> joinHostValue(const Json* value) {
    if (!value || !value->is_array())
        return readOptionalText(value);
    const auto hosts = listedTexts(value);
    if (!hosts)
        return std::nullopt;
    return hosts->join(u',');
}

void putPresent(Json& object, std::string_view name, const Json* value) {
    if (value && !value->is_null())
        object[std::string(name)] = *value;
}

void putFilled(Json& object, std::string_view name, const std::optional<QString>& text) {
    if (text && !text->isEmpty())
        object[std::string(name)] = *text;
}

} // namespace vossik
