/*
 * Holds one child in a layout and drives its offset and opacity from one share that runs from 0 to
 * 1. The first show starts a one-shot delay, and its end starts the animation, whose values go
 * through place().
 */
#include "ui/common/entrance_animation.h"

#include "ui/common/system_look.h"

#include <QGraphicsOpacityEffect>
#include <QVBoxLayout>

namespace vossik {

EntranceAnimation::EntranceAnimation(QWidget* child, std::chrono::milliseconds delay,
                                     std::chrono::milliseconds duration, QWidget* parent)
    : QWidget(parent)
    , m_child(child) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(child);
    child->setGraphicsEffect(new QGraphicsOpacityEffect(child));

    m_delay.setSingleShot(true);
    m_delay.setInterval(delay);
    connect(&m_delay, &QTimer::timeout, &m_way, [this] { m_way.start(); });
    m_way.setStartValue(0.0);
    m_way.setEndValue(1.0);
    m_way.setDuration(reducedMotionDuration(int(duration.count())));
    QEasingCurve easing(QEasingCurve::BezierSpline);
    easing.addCubicBezierSegment({0, 0}, {0.58, 1}, {1, 1});
    m_way.setEasingCurve(easing);
    connect(&m_way, &QVariantAnimation::valueChanged, this,
            [this](const QVariant& share) { place(share.toDouble()); });
    // Removing the effect deletes it; from then on place() finds none and only moves the child.
    connect(&m_way, &QVariantAnimation::finished, this, [this] { m_child->setGraphicsEffect(nullptr); });
    place(0);
}

void EntranceAnimation::showEvent(QShowEvent*) {
    // Only the first show starts it; hiding and showing again does not replay it.
    if (!std::exchange(m_hasBegun, true))
        m_delay.start();
}

void EntranceAnimation::resizeEvent(QResizeEvent*) {
    // The layout has just put the child back at the top, so the offset is applied again.
    place(m_way.currentValue().toDouble());
}

void EntranceAnimation::place(double share) {
    // Halfway, at a height of 200, the child stands (1 - 0.5) * 200 * 0.1 = 10 pixels low.
    m_child->move(0, int((1 - share) * height() * 0.1));
    if (auto* opacity = qobject_cast<QGraphicsOpacityEffect*>(m_child->graphicsEffect()))
        opacity->setOpacity(share);
}

} // namespace vossik
