// Widgets that show texts of their own, in the language in which their window is shown.
#pragma once

#include "l10n/localization.h"

#include <QEvent>
#include <QWidget>

namespace vossik {

// class PlanPage : public Localized<QWidget>: its retranslate() sets all texts, before the widget is first
// shown and after each change of the language.
template <class Base>
class Localized : public Base {
public:
    using Base::Base;

protected:
    virtual void retranslate(const AppLocalizations& strings) = 0;

    bool event(QEvent* event) override {
        // Also when it is shown, since it may have been polished before it came into its window.
        const QEvent::Type type = event->type();
        if (type == QEvent::LanguageChange || type == QEvent::Polish || type == QEvent::Show)
            if (const AppLocalizations* strings = appStringsOf(this); strings && strings != m_language) {
                m_language = strings;
                retranslate(*strings);
            }
        return Base::event(event);
    }

private:
    const AppLocalizations* m_language = nullptr; // of its texts
};

} // namespace vossik
