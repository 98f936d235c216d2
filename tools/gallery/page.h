// What the sheets of the gallery are made of.
#pragma once

#include "ui/common/app_button.h"
#include "ui/common/layout.h"
#include "ui/common/panel.h"
#include "ui/common/text_label.h"

#include <QVBoxLayout>

namespace vossik {

// A sheet's column of sections, on a page with the paddings of its window.
class Page : public ScrollColumn {
public:
    explicit Page(QWidget* window)
        : ScrollColumn(window) {
        content().setContentsMargins(pagePaddingInsets(window));
        content().setSpacing(sectionSpacing(window));
        content().addStretch();
    }

    QVBoxLayout& section(const QString& title) {
        auto* card = new HoverLiftCard;
        auto* column = new QVBoxLayout(card);
        column->setContentsMargins(20, 16, 20, 20);
        column->setSpacing(12);
        column->addWidget(new TextLabel(appTextTheme::titleMedium, title));
        add(card);
        return *column;
    }

    void add(QWidget* widget) { content().insertWidget(content().count() - 1, widget); }
};

// Side by side, in as many rows as the window needs.
QWidget* row(const QList<QWidget*>& widgets, int gap = 12);

// Presses the buttons of these names in the page and its dialogs, each as soon as it can be pressed.
// "name=text" fills a field, "name?" only waits. An object named "pressesUnderWay" belongs to the page until
// all is done.
void press(QWidget* page, const QStringList& steps);
constexpr QLatin1StringView pressesUnderWay{"pressesUnderWay"};

template <class T>
T* disabled(T* widget) {
    widget->setEnabled(false);
    return widget;
}

template <class T>
T* named(T* widget) {
    widget->setAccessibleName(QStringLiteral("Example"));
    return widget;
}

template <class T>
T* hovered(T* widget) {
    widget->setAttribute(Qt::WA_UnderMouse);
    return widget;
}

template <class T>
T* pressed(T* widget) {
    widget->setDown(true);
    return widget;
}

template <class T>
T* checked(T* widget) {
    widget->setChecked(true);
    return widget;
}

inline AppButton* withIcon(AppButton* button, Icon icon) {
    button->setIcon(icon, 18);
    return button;
}

} // namespace vossik
