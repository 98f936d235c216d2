#include "page.h"

#include "ui/common/flow_layout.h"

namespace vossik {

QWidget* row(const QList<QWidget*>& widgets, int gap) {
    auto* holder = new QWidget;
    auto* layout = new FlowLayout(gap, holder);
    for (QWidget* widget : widgets)
        layout->addWidget(widget);
    return holder;
}

} // namespace vossik
