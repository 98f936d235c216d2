/*
 * Draws a check box as a sliding switch. The base class keeps the state; a change of it starts an
 * animation between 0 and 1, each step of which asks for a repaint, and painting places the thumb
 * by the animation's present value. Colours follow the checked state at once; only the thumb
 * slides.
 */
#include "ui/common/toggle_switch.h"

#include "ui/common/panel.h"
#include "ui/common/system_look.h"
#include "ui/common/tappable_surface.h"

#include <QPainter>

namespace vossik {

ToggleSwitch::ToggleSwitch(QWidget* parent)
    : QCheckBox(parent) {
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    setCursor(Qt::PointingHandCursor);
    m_slide.setEasingCurve(QEasingCurve::OutCubic);
    m_slide.setStartValue(0.0);
    m_slide.setEndValue(1.0);
    connect(&m_slide, &QVariantAnimation::valueChanged, this, [this] { update(); });
    connect(this, &QAbstractButton::toggled, this, [this](bool on) {
        // A hidden switch gets no duration and jumps to its end, so that it does not slide when
        // its page opens. Toggled again midway, it is still running: the new direction turns the
        // thumb back from where it is.
        m_slide.setDuration(isVisible() ? reducedMotionDuration(150) : 0);
        m_slide.setDirection(on ? QVariantAnimation::Forward : QVariantAnimation::Backward);
        m_slide.start();
    });
}

void ToggleSwitch::paintEvent(QPaintEvent*) {
    const AppTheme& theme = appThemeOf(this);
    const AppPalette& palette = theme.palette;
    QColor track = isChecked() ? palette.accent : palette.raisedSurface;
    QColor thumb = isChecked() ? theme.scheme.onAccent : palette.textSecondary;
    if (!isEnabled()) {
        track = colorWithAlpha(palette.raisedSurface, 0.72);
        thumb = colorWithAlpha(palette.textTertiary, 0.65);
    }

    QPainter painter(this);
    const QRectF area = rect();
    paintSurface(painter, area,
                 {.background = track,
                  .border = isChecked() ? visibleOn(this, palette.accent) : palette.border,
                  .radius = 15});
    if (showsFocus(this))
        paintSurface(painter, area, {.border = palette.textPrimary, .borderWidth = 2, .radius = 15});
    const double share = m_slide.currentValue().toDouble();
    // At 52 by 30 the way is 22: the thumb's left edge goes from 3 to 25 and its right edge ends
    // at 49, again 3 from the border.
    const double way = area.width() - area.height();
    const double left = 3 + way * (isRightToLeft() ? 1 - share : share);
    paintSurface(painter, {left, 3, 24, 24}, {.background = thumb, .radius = 12});
}

} // namespace vossik
