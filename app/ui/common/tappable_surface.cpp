/*
 * Makes a push button that takes its size from the layout inside it and paints its own surface,
 * hover or press tint and focus ring. Being busy and being enabled are tracked apart: busy
 * disables the button, while m_isEnabledWhenIdle keeps what the caller asked for until the work
 * ends. Free functions tell when a focus ring is due and move widgets that were added late to
 * their place in the tab order.
 */
#include "ui/common/tappable_surface.h"

#include "ui/common/panel.h"
#include "ui/common/text_label.h"

#include <QHelpEvent>
#include <QKeyEvent>
#include <QLayout>
#include <QPainter>
#include <QToolTip>

namespace vossik {

TappableSurface::TappableSurface(const UiText& label, QWidget* parent)
    : QPushButton(parent) {
    setText(label);
    // Makes Qt repaint when the pointer enters or leaves, which the tint in paintBox() relies on.
    setAttribute(Qt::WA_Hover);
    setCursor(Qt::PointingHandCursor);
}

void TappableSurface::setBusy(bool isBusy) {
    if (isBusy == m_isBusy)
        return;
    // isEnabled() would also be false under a disabled parent; this attribute tells only whether
    // the button itself was disabled.
    if (isBusy)
        m_isEnabledWhenIdle = !testAttribute(Qt::WA_ForceDisabled);
    // Must be set before the button is disabled, since Qt then calls focusNextPrevChild(), which
    // reads it.
    m_isBusy = isBusy;
    QPushButton::setEnabled(!isBusy && m_isEnabledWhenIdle);
    update();
}

// While busy the wish is only stored: setBusy(true), setEnabled(false), setBusy(false) leaves the
// button disabled.
void TappableSurface::setEnabled(bool isEnabled) {
    m_isEnabledWhenIdle = isEnabled;
    if (!m_isBusy)
        QPushButton::setEnabled(isEnabled);
}

// Returning true tells Qt that the focus has been dealt with, so it is neither moved nor cleared.
bool TappableSurface::focusNextPrevChild(bool next) {
    // Becoming disabled would hand the keyboard on; the user's next step is most likely here.
    return (m_isBusy && !isEnabled() && isVisible()) || QPushButton::focusNextPrevChild(next);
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
    const int key = event->key();
    // The key codes of the four arrows follow one another, so the range holds them all. Buttons in
    // an exclusive group keep them to move within the group.
    const bool isArrow = key >= Qt::Key_Left && key <= Qt::Key_Down;
    if (isArrow && !autoExclusive())
        return event->ignore(); // for the list or page that it stands in
    QPushButton::keyPressEvent(event);
}

bool TappableSurface::event(QEvent* event) {
    if (event->type() == QEvent::ToolTip && toolTip().isEmpty()) {
        QStringList texts;
        for (const TextLabel* label : findChildren<TextLabel*>())
            if (label->isVisible() && label->isCut())
                texts += label->text();
        if (!texts.isEmpty())
            QToolTip::showText(static_cast<QHelpEvent*>(event)->globalPos(), texts.join(u'\n'), this);
        // Handled even if no label is cut, so that no parent shows its tip instead.
        return true;
    }
    return QPushButton::event(event);
}

void TappableSurface::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    paintBox(painter, {.radius = m_radius},
             m_isHighlighted ? appThemeOf(this).palette.accent : QColor(Qt::transparent));
}

void TappableSurface::paintBox(QPainter& painter, const Surface& surface, const QColor& highlight) const {
    paintSurface(painter, rect(), surface);
    if (highlight.alpha() > 0 && isEnabled() && (isDown() || underMouse()))
        paintSurface(
            painter, rect(),
            {.background = colorWithAlpha(highlight, isDown() ? 0.14 : 0.08), .radius = surface.radius});
    if (showsFocus(this)) {
        // On banners of another brightness the text's colour would not be seen.
        const QColor behind = backgroundBehind(this), text = appPaletteOf(this).textPrimary;
        const QColor ring = contrastRatio(text, behind) >= outlineContrast ? text : blackOrWhiteOn(behind);
        paintSurface(painter, rect(), {.border = ring, .borderWidth = 2, .radius = surface.radius});
    }
}

// Qt sets the attribute once the user moves the focus by keyboard; until then, focus gained by a
// click shows no ring.
bool showsFocus(const QWidget* widget) {
    return widget->hasFocus() && widget->window()->testAttribute(Qt::WA_KeyboardFocusChange);
}

// Puts late and its descendants right after place, in the order they already have: place, a, late,
// child, b becomes place, late, child, a, b. The chain is a ring, so the walk ends back at place;
// if late is not in it, nothing moves.
void placeInTabOrder(QWidget* place, QWidget* late) {
    QList<QWidget*> order{place};
    for (QWidget* next = place->nextInFocusChain(); next != place; next = next->nextInFocusChain())
        if (!next->focusProxy() && (next == late || late->isAncestorOf(next)))
            order += next;
    // The toolkit moves only what takes the focus, and some of it may do so later.
    QList<Qt::FocusPolicy> policies;
    for (QWidget* widget : order) {
        policies += widget->focusPolicy();
        widget->setFocusPolicy(Qt::StrongFocus);
    }
    // Goes from front to back, because each widget is hung behind one that is already in position.
    for (qsizetype i = 1; i < order.size(); ++i)
        QWidget::setTabOrder(order[i - 1], order[i]);
    for (qsizetype i = 0; i < order.size(); ++i)
        order[i]->setFocusPolicy(policies[i]);
}

} // namespace vossik
