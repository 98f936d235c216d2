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
        if (event->type() == QEvent::LanguageChange || event->type() == QEvent::Polish)
            if (const AppLocalizations* strings = appStringsOf(this))
                retranslate(*strings);
        return Base::event(event);
    }
};

} // namespace vossik
