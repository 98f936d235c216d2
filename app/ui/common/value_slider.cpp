/*
 * Draws a slider in the client's look and joins it with a label and a number. The track turns its
 * value into a place when painting and the pointer's place into a value when pressed or dragged;
 * both calculations use the same measures and must be changed together. The outer widget listens
 * to the track, writes the number and passes the change on.
 */
#include "ui/common/value_slider.h"

#include "ui/common/panel.h"
#include "ui/common/tappable_surface.h"

#include <QHBoxLayout>
#include <QMouseEvent>
#include <QPainter>
#include <QSignalBlocker>

namespace vossik {

constexpr double thumb = 20;
constexpr double ringRoom = 4; // for the ring around the knob, at both ends

SliderTrack::SliderTrack(QWidget* parent)
    : QSlider(Qt::Horizontal, parent) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setCursor(Qt::PointingHandCursor);
}

void SliderTrack::paintEvent(QPaintEvent*) {
    const AppPalette palette = appPaletteOf(this);
    const QColor tone = visibleOn(this, palette.accent);
    // At least 1, so that a range of a single number does not divide by zero.
    const double range = std::max(maximum() - minimum(), 1);
    // The knob's left edge: 160 wide, with 50 of 0 to 100, it is 4 + 132 * 0.5 = 70, and the
    // knob's middle is at 80.
    const double way = ringRoom + (width() - thumb - 2 * ringRoom) * (value() - minimum()) / range;
    const double middle = height() / 2.0;
    // Areas are worked out from left to right and mirrored here: 20 to 40 of 160 becomes 120 to
    // 140.
    const auto place = [this](QRectF area) {
        if (isRightToLeft())
            area.moveLeft(width() - area.right());
        return area;
    };
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    paintSurface(
        painter, QRectF(0, middle - 2, width(), 4),
        {.background = blendColors(backgroundBehind(this), palette.textSecondary, 0.25), .radius = 2});
    paintSurface(painter, place({0, middle - 2, way + thumb / 2, 4}), {.background = tone, .radius = 2});
    const QRectF knob = place({way, middle - thumb / 2, thumb, thumb});
    paintSurface(painter, knob,
                 {.background = palette.card, .border = tone, .borderWidth = 2, .radius = thumb / 2});
    if (showsFocus(this))
        paintSurface(painter, knob.adjusted(-4, -4, 4, 4),
                     {.border = palette.textPrimary, .borderWidth = 2, .radius = thumb / 2 + 4});
}

// The knob goes where the pointer is, and does not only step towards it.
void SliderTrack::follow(const QMouseEvent& event) {
    // Undoes the calculation in paintEvent for the knob's middle: 80 of 160 gives 66 / 132 = 0.5.
    // The lower bound of 1 keeps a very narrow track from dividing by zero or less.
    double share =
        (event.position().x() - thumb / 2 - ringRoom) / std::max(width() - thumb - 2 * ringRoom, 1.0);
    if (isRightToLeft())
        share = 1 - share;
    // A pointer dragged past an end stays at that end; between, the nearest whole number is taken.
    setValue(minimum() + int(std::lround(std::clamp(share, 0.0, 1.0) * (maximum() - minimum()))));
}

// The base class is not called, as it would move the slider by its own rules. So the slider never
// counts as held down, and a drag is told by valueChanged alone.
void SliderTrack::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton)
        follow(*event);
}

void SliderTrack::mouseMoveEvent(QMouseEvent* event) {
    // A move has no button of its own; buttons() tells which are held.
    if (event->buttons() & Qt::LeftButton)
        follow(*event);
}

ValueSlider::ValueSlider(const UiText& label, int least, int most, QWidget* parent)
    : QWidget(parent)
    , m_track(new SliderTrack)
    , m_number(new TextLabel({14, 600, 1.4})) {
    m_track->setRange(least, most);
    // Room for the largest number from the start, so that the track keeps its length when 9
    // becomes 10.
    m_number->setFixedWidth(QFontMetrics(m_number->font()).horizontalAdvance(QString::number(most)) + 4);
    m_number->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    m_number->setText(QString::number(least));
    m_name.set(label);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins({});
    row->setSpacing(12);
    auto* labelText = new TextLabel({14, 500, 1.4, &AppPalette::textSecondary}, label);
    labelText->setMinimumWidth(14); // so that sliders named by a letter start below each other
    row->addWidget(labelText);
    row->addWidget(m_track, 1);
    row->addWidget(m_number);
    connect(m_track, &QSlider::valueChanged, this, [this](int value) {
        m_number->setText(QString::number(value));
        Q_EMIT changed(value);
    });
}

void ValueSlider::setValue(int value) {
    // Silences this widget but not the track, whose valueChanged still updates the number; only
    // changed() is held back.
    const QSignalBlocker quiet(this);
    m_track->setValue(value);
}

} // namespace vossik
