#include "ui/common/tappable_surface.h"

#include <QKeyEvent>
#include <QLayout>
#include <QPainter>

namespace vossik {

TappableSurface::TappableSurface(const QString& label, QWidget* parent)
    : QPushButton(parent) {
    setText(label);
    setAttribute(Qt::WA_Hover);
    setCursor(Qt::PointingHandCursor);
}

void TappableSurface::setText(const QString& text) {
    QPushButton::setText(text);
    setShortcut({});
}

void TappableSurface::setRadius(double radius) {
    m_radius = radius;
    update();
}

QSize TappableSurface::sizeHint() const {
    return layout() ? layout()->totalSizeHint() : minimumSize();
}

QSize TappableSurface::minimumSizeHint() const {
    return layout() ? layout()->totalMinimumSize() : minimumSize();
}

void TappableSurface::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) {
        // A key that is held would also press what the first press leads to.
        if (!event->isAutoRepeat())
            click();
        return;
    }
    QPushButton::keyPressEvent(event);
}

void TappableSurface::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    paintBox(painter, {.radius = m_radius},
             m_isHighlighted ? appPaletteOf(this).accent : QColor(Qt::transparent));
}

void TappableSurface::paintBox(QPainter& painter, const Surface& surface, const QColor& highlight) const {
    paintSurface(painter, rect(), surface);
    if (highlight.alpha() > 0 && isEnabled() && (isDown() || underMouse()))
        paintSurface(
            painter, rect(),
            {.background = colorWithAlpha(highlight, isDown() ? 0.14 : 0.08), .radius = surface.radius});
    if (showsFocus(this))
        paintSurface(painter, rect(),
                     {.border = appPaletteOf(this).textPrimary, .borderWidth = 2, .radius = surface.radius});
}

bool showsFocus(const QWidget* widget) {
    return widget->hasFocus() && widget->window()->testAttribute(Qt::WA_KeyboardFocusChange);
}

} // namespace vossik
