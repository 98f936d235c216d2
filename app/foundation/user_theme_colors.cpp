#include "foundation/user_theme_colors.h"

#include "base/error.h"
#include "base/regex.h"
#include "base/text.h"

namespace vossik {

namespace {

constexpr struct {
    const char* name;
    QString UserThemeColors::* color;
} fields[] = {{"primaryColor", &UserThemeColors::primary},
              {"lightBackgroundColor", &UserThemeColors::lightBackground},
              {"lightNavigationColor", &UserThemeColors::lightNavigation},
              {"darkBackgroundColor", &UserThemeColors::darkBackground},
              {"darkNavigationColor", &UserThemeColors::darkNavigation}};

} // namespace

UserThemeColors UserThemeColors::normalized() const {
    UserThemeColors colors;
    for (const auto& [name, color] : fields) {
        if ((this->*color).isEmpty())
            continue;
        const std::optional<QString> normalized = normalizeThemeColor(this->*color);
        if (!normalized)
            throw ArgumentError(QStringLiteral("%1: Expected #RRGGBB").arg(QLatin1StringView(name)));
        colors.*color = *normalized;
    }
    return colors;
}

UserThemeColors UserThemeColors::fromJsonText(const QString& text) {
    const std::optional<Json> record = parseJson(text);
    const std::optional<std::int64_t> version = record ? intOf(member(*record, "version")) : std::nullopt;
    // Both versions have the same fields.
    if (version != 1 && version != 2)
        throw FormatError(QStringLiteral("Unsupported theme color document"));
    UserThemeColors colors;
    for (const auto& [name, color] : fields) {
        const Json* value = firstMember(*record, {name});
        if (!value)
            continue;
        if (!value->is_string())
            throw FormatError(QStringLiteral("Invalid theme color field: %1").arg(QLatin1StringView(name)));
        const std::optional<QString> normalized = normalizeThemeColor(textForm(*value));
        if (!normalized)
            throw FormatError(QStringLiteral("Expected #RRGGBB"));
        colors.*color = *normalized;
    }
    return colors;
}

QString UserThemeColors::toJsonText() const {
    Json record = {{"version", 1}};
    for (const auto& [name, color] : fields)
        record[name] = (this->*color).isEmpty() ? Json() : Json(this->*color);
    return jsonText(record);
}

std::optional<QString> UserThemeColors::normalizeThemeColor(const QString& text) {
    static const QRegularExpression form = regex(u"^#[0-9A-F]{6}$");
    const QString color = trimmed(text).toUpper();
    return form.match(color).hasMatch() ? std::optional(color) : std::nullopt;
}

} // namespace vossik
