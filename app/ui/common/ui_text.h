// Texts that follow the language of their screen by themselves. Elements take them in place of plain texts:
//
//   new AppButton(ButtonKind::outlined, &AppLocalizations::retry)
//   new TextLabel(appTextTheme::titleMedium, {u"端口", u"Ports"})       // in no message file
//   label->setText([name](const AppLocalizations& strings) { return strings.helloName(name); })
#pragma once

#include "l10n/localization.h"

#include <QWidget>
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

// One text of an element: handed to `show` when it is set, and again when the element's language changes.
class FollowingText : public QObject {
    Q_OBJECT

public:
    FollowingText(QWidget* owner, std::function<void(const QString&)> show);

    void set(const UiText& text);
    const UiText& get() const { return m_text; }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void show();

    QWidget* m_owner;
    std::function<void(const QString&)> m_show;
    UiText m_text;
    const AppLocalizations* m_language = nullptr; // in which it is shown
};

} // namespace vossik
