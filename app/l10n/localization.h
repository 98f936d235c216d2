// How a screen gets its texts.
#pragma once

#include "l10n/app_localizations.h"
#include "l10n/locale.h"

class QObject;

namespace vossik {

// The strings of a locale; those of its language when its country has none. Fails for a language without
// strings.
const AppLocalizations& lookupStringsForLocale(const Locale& locale);

// Shows `root` and everything below it, dialogs included, in a locale that has strings. Widgets read their
// texts again on QEvent::LanguageChange, and the whole program takes the locale's direction of writing.
void showInLocale(QObject& root, const Locale& locale);

// The strings that hold for a widget, or for an object below one; none outside of any localized root.
const AppLocalizations* appStringsOf(const QObject* context);

// Chinese in whichever script.
bool localeIsChinese(const AppLocalizations& strings);
// Whether a widget shows it.
bool isChineseLocale(const QObject* context);
// For texts that are in no message file and exist in these two languages alone.
QString pickZhEn(const QObject* context, const QString& chinese, const QString& english);

} // namespace vossik
