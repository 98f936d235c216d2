/*
 * Dims a page and holds the keyboard while work is under way. setBusy shows the overlay over its
 * parent and takes the focus through takeFocus, which remembers the widget that had it, so that
 * setBusy(false) can hand it back. While it is shown, each focus change of the application goes
 * through takeFocus again, and an event filter on the page follows its size.
 */
#include "ui/common/busy_overlay.h"

#include "ui/common/progress_ring.h"

#include <QApplication>
#include <QHBoxLayout>
#include <QPainter>

namespace vossik {

BusyOverlay::BusyOverlay(QWidget* page)
    : QWidget(page)
    , m_text(new TextLabel({15, 500, 1.45})) {
    m_text->setMaximumLines(0);
    m_text->hide();
    auto* ring = new ProgressRing(32, 3);
    ring->setTrack(&AppPalette::border);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(24, 24, 24, 24);
    row->setSpacing(16);
    row->addStretch(1);
    row->addWidget(ring);
    row->addWidget(m_text);
    row->addStretch(1);
    setAttribute(Qt::WA_NoMousePropagation);
    page->installEventFilter(this);
    // Also when the keyboard comes from beside the page.
    connect(qApp, &QApplication::focusChanged, this,
            [this](QWidget*, QWidget* focused) { takeFocus(focused); });
    hide();
}

void BusyOverlay::setBusy(bool isBusy) {
    if (isBusy == !isHidden())
        return;
    // Read before setVisible, because hiding a widget moves its focus on and the answer would be
    // lost.
    const bool hadFocus = window()->focusWidget() == this;
    setVisible(isBusy);
    if (isBusy) {
        resize(parentWidget()->size());
        raise();
        m_focusBefore = nullptr;
        takeFocus(window()->focusWidget());
    } else if (hadFocus && m_focusBefore) {
        m_focusBefore->setFocus();
    }
}

void BusyOverlay::takeFocus(QWidget* focused) {
    // The last test ends a loop: setFocus below brings another focusChanged, which leads back here
    // with the overlay itself.
    if (isHidden() || !parentWidget()->isAncestorOf(focused) || focused == this)
        return;
    m_focusBefore = focused;
    setFocus();
}

void BusyOverlay::setText(const UiText& text, PaletteColor color) {
    m_text->setText(text);
    m_text->setColor(std::move(color));
    m_text->setVisible(!text.isEmpty());
}

void BusyOverlay::paintEvent(QPaintEvent*) {
    QPainter(this).fillRect(rect(), colorWithAlpha(appThemeOf(this).palette.canvas, 0.88));
}

bool BusyOverlay::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Resize)
        resize(parentWidget()->size());
    return false;
}

} // namespace vossik
