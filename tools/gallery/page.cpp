#include "page.h"

#include "ui/common/flow_layout.h"
#include "ui/common/text_fields.h"

#include <QTimer>

namespace vossik {

QWidget* row(const QList<QWidget*>& widgets, int gap) {
    auto* holder = new QWidget;
    auto* layout = new FlowLayout(gap, holder);
    for (QWidget* widget : widgets)
        layout->addWidget(widget);
    return holder;
}

static bool perform(const QWidget& window, const QString& step) {
    const QString name = step.section(u'=', 0, 0);
    if (name != step) {
        auto* field = window.findChild<FormTextField*>(name);
        if (field)
            field->setText(step.mid(name.size() + 1));
        return field;
    }
    const bool onlyWaits = name.endsWith(u'?');
    for (auto* button : window.findChildren<QAbstractButton*>(name.chopped(onlyWaits)))
        if (button->isVisible() && button->isEnabled()) {
            if (!onlyWaits)
                button->click();
            return true;
        }
    return false;
}

void press(QWidget* page, const QStringList& steps) {
    auto* pressing = new QTimer(page);
    pressing->setObjectName(pressesUnderWay);
    QObject::connect(pressing, &QTimer::timeout, page, [page, pressing, left = steps]() mutable {
        if (!left.isEmpty() && perform(*page->window(), left.first()))
            left.removeFirst();
        if (left.isEmpty())
            delete pressing;
    });
    pressing->start(20);
}

} // namespace vossik
