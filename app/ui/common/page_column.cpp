/*
 * Keeps sections above a closing stretch and centres them in wide windows.
 */
#include "ui/common/page_column.h"

#include "ui/common/layout.h"

#include <QVBoxLayout>

namespace vossik {

PageColumn::PageColumn(QWidget* parent)
    : ScrollColumn(parent) {
    content().addStretch();
}

void PageColumn::add(QWidget* section) {
    content().insertWidget(content().count() - 1, section);
}

void PageColumn::setGreatestWidth(int width) {
    m_greatestWidth = width;
    fitWindow();
}

void PageColumn::resizeEvent(QResizeEvent* event) {
    fitWindow();
    ScrollColumn::resizeEvent(event);
}

void PageColumn::fitWindow() {
    const int padding = pagePadding(this);
    // A viewport of 1300 with a greatest width of 900 gives sides of 200; one of 800 would give
    // -50, so the padding counts.
    const int side = std::max((viewport()->width() - m_greatestWidth) / 2, padding);
    content().setContentsMargins(side, padding, side, padding);
    content().setSpacing(sectionSpacing(this));
}

} // namespace vossik
