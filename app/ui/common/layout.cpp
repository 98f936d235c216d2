/*
 * Derives the spacing of pages from the width of the outermost window, in steps: compact below
 * 600, wide from 900.
 */
#include "ui/common/layout.h"

#include <QBoxLayout>
#include <QWidget>

namespace vossik {

// Width of the main window, also for what stands in a dialog above it.
static int windowWidth(const QWidget* context) {
    const QWidget* window = context->window();
    while (window->parentWidget())
        window = window->parentWidget()->window();
    return window->width();
}

bool isCompactWidth(const QWidget* context) {
    return windowWidth(context) < 600;
}

bool isWideWidth(const QWidget* context) {
    return windowWidth(context) >= 900;
}

int pagePadding(const QWidget* context) {
    return isWideWidth(context) ? 24 : 16;
}

QMargins pagePaddingInsets(const QWidget* context) {
    const int padding = pagePadding(context);
    return {padding, padding, padding, padding};
}

int sectionSpacing(const QWidget* context) {
    return isCompactWidth(context) ? 20 : 24;
}

void setRowMargins(QBoxLayout& row, int start, int end, int vertical) {
    // Both sides get the end margin, and a spacer makes up the rest at the start, which follows
    // the layout direction. A start of 20 and an end of 12 give margins of 12 and a spacer of 8.
    row.setContentsMargins(end, vertical, end, vertical);
    row.addSpacing(start - end);
}

} // namespace vossik
