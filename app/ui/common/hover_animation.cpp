/*
 * Watches a widget's hover events from outside, as an event filter, and runs a value between 0 and
 * 1 that the widget reads while painting.
 */
#include "ui/common/hover_animation.h"

#include "ui/common/system_look.h"

#include <QEvent>

namespace vossik {

HoverAnimation::HoverAnimation(QWidget* widget, int milliseconds)
    : QVariantAnimation(widget)
    , m_milliseconds(milliseconds) {
    widget->setAttribute(Qt::WA_Hover);
    widget->installEventFilter(this);
    setStartValue(0.0);
    setEndValue(1.0);
    setEasingCurve(QEasingCurve::OutCubic);
    connect(this, &QVariantAnimation::valueChanged, widget, qOverload<>(&QWidget::update));
}

bool HoverAnimation::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::HoverEnter || event->type() == QEvent::HoverLeave) {
        // A disabled widget counts as left even when the pointer enters.
        const bool isHovered =
            event->type() == QEvent::HoverEnter && static_cast<QWidget*>(watched)->isEnabled();
        setDuration(reducedMotionDuration(m_milliseconds));
        setDirection(isHovered ? Forward : Backward);
        start();
    }
    // The events are only observed, so the widget still gets them.
    return false;
}

} // namespace vossik
