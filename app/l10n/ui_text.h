// Texts that say the same in every language of the client: elements and services hand them on, and whoever
// shows one asks for it in the language of the moment.
//
//   new AppButton(ButtonKind::outlined, &AppLocalizations::retry)
//   new TextLabel(appTextTheme::titleMedium, {u"端口", u"Ports"})       // in no message file
//   label->setText([name](const AppLocalizations& strings) { return strings.helloName(name); })
#pragma once

#include "l10n/localization.h"

#include <concepts>
#include <functional>

namespace vossik {

class UiText {
public:
    UiText() = default;
    // The same in all languages: a name, a number, what the service sent.
    UiText(const QString& text)
        : m_text(text) {}
    // Chinese for those who read it in either script, English for all others.
    UiText(QStringView chinese, QStringView english);
    // A member of the strings class, or a function of it.
    template <std::invocable<const AppLocalizations&> Build>
    UiText(Build build)
        : m_build([build](const AppLocalizations& strings) { return std::invoke(build, strings); }) {}

    bool isEmpty() const { return m_text.isEmpty() && !m_build; }
    bool followsLanguage() const { return bool(m_build); }
    // In the language of a widget; English outside of any localized window.
    QString in(const QObject* context) const;
    QString in(const AppLocalizations& strings) const { return m_build ? m_build(strings) : m_text; }

private:
    QString m_text;
    std::function<QString(const AppLocalizations&)> m_build;
};

} // namespace vossik
