/*
 * Draws a circle and, over it, an arc that goes round once a second. An endless animation holds
 * the angle and asks for a repaint at each change; it runs between the show and hide events only.
 */
#include "ui/common/progress_ring.h"

#include "ui/common/theme.h"

#include <QPainter>

namespace vossik {

ProgressRing::ProgressRing(int size, double stroke, PaletteColor color, QWidget* parent)
    : QWidget(parent)
    , m_stroke(stroke)
    , m_color(std::move(color)) {
    setFixedSize(size, size);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    m_turn.setStartValue(0.0);
    m_turn.setEndValue(360.0);
    m_turn.setDuration(1000);
    m_turn.setLoopCount(-1);
    connect(&m_turn, &QVariantAnimation::valueChanged, this, [this] { update(); });
}

void ProgressRing::showEvent(QShowEvent*) {
    m_turn.start(); // also with reduced motion: standing still would mean that it hangs
}

void ProgressRing::hideEvent(QHideEvent*) {
    m_turn.stop();
}

void ProgressRing::paintEvent(QPaintEvent*) {
    const AppPalette palette = appPaletteOf(this);
    const QColor color = m_color(palette);
    // The pen is centred on its path, so half its width is taken off each side to keep it within
    // the widget.
    const QRectF ring = QRectF(rect()).adjusted(m_stroke / 2, m_stroke / 2, -m_stroke / 2, -m_stroke / 2);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(m_track(palette), m_stroke));
    painter.drawEllipse(ring);
    painter.setPen(QPen(color, m_stroke, Qt::SolidLine, Qt::RoundCap));
    // Qt counts sixteenths of a degree counterclockwise from three o'clock: 90 is the top, and the
    // negative span runs clockwise.
    painter.drawArc(ring, int((90 - m_turn.currentValue().toDouble()) * 16), -100 * 16);
}

} // namespace vossik
