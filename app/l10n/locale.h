// Which of the client's languages a user sees.
#pragma once

#include <QList>
#include <QString>
#include <optional>

namespace vossik {

// A language, with a country where the country's variety of it is meant.
struct Locale {
    QString language; // "zh"
    QString country;  // "TW", or empty

    // From a name such as "zh_TW", "zh-Hant-TW" or "de_DE.UTF-8"; old language codes become today's.
    static Locale fromName(QStringView name);
    QString name() const;
    bool operator==(const Locale&) const = default;
};

// What a user can choose, English first.
const QList<Locale>& supportedLocales();

// The supported locale that serves best who prefers these, in this order.
Locale resolveLocale(const QList<Locale>& preferred);

// The languages that the system is set to, the preferred one first.
QList<Locale> systemLocales();

// The locale of the language setting; none when the system's languages count ("auto").
std::optional<Locale> localeFromLanguageSetting(const QString& code);

Qt::LayoutDirection textDirection(const Locale& locale);

} // namespace vossik
