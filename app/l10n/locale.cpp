#include "l10n/locale.h"

#include "l10n/localization.h"

namespace vossik {

static QString canonicalLanguage(const QString& code) {
    const auto language = QLocale::codeToLanguage(code, QLocale::ISO639Part1 | QLocale::LegacyLanguageCode);
    return language == QLocale::AnyLanguage ? code : QLocale::languageToCode(language);
}

Locale Locale::fromName(QStringView name) {
    static const QRegularExpression form(
        QStringLiteral("^([A-Za-z]+)(?:[-_][A-Za-z]{4})?(?:[-_]([A-Za-z]{2}|[0-9]{3}))?(?![A-Za-z0-9])"));
    const auto match = form.match(name.toString());
    return {canonicalLanguage(match.captured(1).toLower()), match.captured(2).toUpper()};
}

QString Locale::name() const {
    return country.isEmpty() ? language : language + u'_' + country;
}

const QList<Locale>& supportedLocales() {
    static const QList<Locale> locales{Locale::fromName(u"en"), Locale::fromName(u"zh"),
                                       Locale::fromName(u"zh_TW"), Locale::fromName(u"ar")};
    return locales;
}

Locale resolveLocale(const QList<Locale>& preferred) {
    for (const Locale& wanted : preferred) {
        if (supportedLocales().contains(wanted))
            return wanted;
        for (const Locale& locale : supportedLocales())
            if (locale.language == wanted.language)
                return locale;
    }
    return supportedLocales().first();
}

QList<Locale> systemLocales() {
    QList<Locale> locales;
    for (const QString& name : QLocale::system().uiLanguages())
        locales += Locale::fromName(name);
    return locales;
}

std::optional<Locale> localeFromLanguageSetting(const QString& code) {
    for (const AppLocalizations& strings : AppLocalizations::all())
        if (strings.localeName() == code)
            return Locale::fromName(code);
    return std::nullopt;
}

Qt::LayoutDirection textDirection(const Locale& locale) {
    return locale.language == u"ar" ? Qt::RightToLeft : Qt::LeftToRight;
}

} // namespace vossik
