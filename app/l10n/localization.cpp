#include "l10n/localization.h"

#include "base/error.h"

#include <QGuiApplication>

namespace vossik {

static constexpr const char* stringsProperty = "vossikStrings";

static const AppLocalizations* findStrings(const Locale& locale) {
    for (const QString& name : {locale.name(), locale.language})
        for (const AppLocalizations& strings : AppLocalizations::all())
            if (strings.localeName() == name)
                return &strings;
    return nullptr;
}

const AppLocalizations& lookupStringsForLocale(const Locale& locale) {
    if (const auto* strings = findStrings(locale))
        return *strings;
    throw ArgumentError(
        QStringLiteral("AppLocalizations.delegate failed to load unsupported locale \"%1\". "
                       "The build makes strings for the locales that tools/generate_strings.py lists.")
            .arg(locale.name()));
}

void showInLocale(QObject& root, const Locale& locale) {
    root.setProperty(stringsProperty, QVariant::fromValue(&lookupStringsForLocale(locale)));
    QGuiApplication::setLayoutDirection(textDirection(locale));
    QEvent change(QEvent::LanguageChange);
    QCoreApplication::sendEvent(&root, &change);
}

const AppLocalizations* appStringsOf(const QObject* context) {
    for (; context; context = context->parent())
        if (const QVariant strings = context->property(stringsProperty); strings.isValid())
            return strings.value<const AppLocalizations*>();
    return nullptr;
}

bool localeIsChinese(const AppLocalizations& strings) {
    return strings.localeName().startsWith(u"zh");
}

bool isChineseLocale(const QObject* context) {
    const auto* strings = appStringsOf(context);
    return strings && localeIsChinese(*strings);
}

QString pickZhEn(const QObject* context, const QString& chinese, const QString& english) {
    return isChineseLocale(context) ? chinese : english;
}

} // namespace vossik
