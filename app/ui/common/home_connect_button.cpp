/*
 * Shows one state value as a large button with a switch, a ring or a retry icon at its end.
 * setState() stores the state and derives the rest from it: whether the button is enabled, which
 * child is visible, the label and the direction of the slide. paintEvent() then draws from the
 * stored state and the slide's current value, so both have to be set before the repaint. event()
 * sees each press before the base class does and holds back those that follow too closely on a
 * press made while the button was disabled.
 */
#include "ui/common/home_connect_button.h"

#include "ui/common/icons.h"
#include "ui/common/painted_part.h"
#include "ui/common/system_look.h"

#include <QMouseEvent>
#include <QPainter>

namespace vossik {

constexpr double radius = 16;
constexpr int padding = 20;

HomeConnectButton::HomeConnectButton(QWidget* parent)
    : Localized({}, parent)
    , m_glow(new ShadowLayer(this, radius))
    , m_ring(new ProgressRing(24, 2.2, &AppPalette::textSecondary, this)) {
    setObjectName(QStringLiteral("home_connect_button"));
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    auto* face =
        new PaintedPart(new PaintedPart(this, "node_action_toggle_connection"), "connection_primary_action");
    // paintEvent() draws the icon itself; setState() shows and hides this part along with it.
    m_retryIcon = new PaintedPart(face, "cleanup_retry_icon");
    m_retryIcon->hide();
    m_ring->hide();
    m_ring->setTrack(&AppPalette::border);
    // The values are doubles so that the steps between them are fractions; integers would make the
    // switch jump.
    m_slide.setStartValue(0.0);
    m_slide.setEndValue(1.0);
    m_slide.setEasingCurve(QEasingCurve::OutCubic);
    connect(&m_slide, &QVariantAnimation::valueChanged, this, [this] { update(); });
}

void HomeConnectButton::setState(const HomeConnectState& state) {
    if (state == m_state)
        return;
    // This has to be compared before m_state is overwritten below. A slide still under way turns
    // round from where it is, as start() does nothing to a running animation. With a duration of 0
    // a hidden button goes straight to the end.
    if (state.isConnected != m_state.isConnected) {
        m_slide.setDuration(isVisible() ? reducedMotionDuration(150) : 0);
        m_slide.setDirection(state.isConnected ? QVariantAnimation::Forward : QVariantAnimation::Backward);
        m_slide.start();
    }
    m_state = state;
    // isBusy() and isRetry() read m_state, so these lines must follow the assignment. A disconnect
    // that can be retried counts as busy, yet the button stays enabled and shows no ring.
    setEnabled(!isBusy() || isRetry());
    m_ring->setVisible(isBusy() && !isRetry());
    m_retryIcon->setVisible(isRetry());
    if (const AppLocalizations* strings = appStringsOf(this))
        retranslate(*strings);
    update();
}

void HomeConnectButton::setScale(double scale) {
    // A scale of 0.79 gives 232, 0.8 gives 252 and 0.95 gives 280. The height stays 64.
    m_width = scale < 0.8 ? 232 : scale < 0.95 ? 252 : 280;
    updateGeometry();
}

void HomeConnectButton::retranslate(const AppLocalizations& strings) {
    // The order decides: a retry is also a disconnect, and a connection may still be marked as
    // connected while it is being ended.
    setText(isRetry()                 ? strings.retry()
            : m_state.isConnecting    ? strings.connectingLabel()
            : m_state.isDisconnecting ? strings.disconnectingLabel()
            : m_state.isConnected     ? strings.disconnectLabel()
                                      : strings.connect());
}

// Who presses again and again while it works must not undo what has just come of it.
bool HomeConnectButton::event(QEvent* event) {
    // The second of two quick presses arrives as a double click, so both types are checked.
    if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick) {
        constexpr quint64 pause = 1'000; // milliseconds
        const quint64 time = static_cast<QMouseEvent*>(event)->timestamp();
        // A press at 5000 on the disabled button is remembered. One at 5600 is swallowed even if
        // the button is enabled by then, and it starts the pause anew; one at 6600 is no longer
        // within it, gets through if the button is enabled, and resets the memory to 0.
        const bool isImpatient = m_vainPress > 0 && time - m_vainPress < pause;
        m_vainPress = isImpatient || !isEnabled() ? time : 0;
        if (isImpatient)
            return true;
    }
    return Localized::event(event);
}

void HomeConnectButton::paintEvent(QPaintEvent*) {
    AppPalette palette = appPaletteOf(this);
    palette.accent = readableShade(palette.accent, palette.raisedSurface, outlineContrast);
    QPainter painter(this);
    // It stands out most where a press is what the page is about.
    QList<Shadow> shadows = elevationShadows(this, isEnabled());
    if (isHovered() || (isEnabled() && !m_state.isConnected))
        shadows += {colorWithAlpha(palette.accent, 0.14), {0, 9}, 26, 0};
    m_glow->setShadows(shadows);
    paintBox(painter,
             {.background = palette.raisedSurface,
              .border = m_state.isConnected ? colorWithAlpha(palette.accent, 0.42) : palette.border,
              .radius = radius},
             palette.accent);

    const QRect content = rect().adjusted(padding, 0, -padding, 0);
    const auto atEnd = [&](QSize size) {
        return QStyle::alignedRect(layoutDirection(), Qt::AlignRight | Qt::AlignVCenter, size, content);
    };
    if (isRetry()) {
        paintIcon(painter, atEnd({25, 25}), Icon::refresh, palette.textPrimary);
    } else if (isBusy()) {
        // The ring is a child that paints itself, so it is only moved to its place here.
        m_ring->move(atEnd(m_ring->size()).topLeft());
    } else {
        const double share = m_slide.currentValue().toDouble();
        const QRect track = atEnd({52, 30});
        const auto between = [share](const QColor& off, const QColor& on) {
            return blendColors(off, on, share);
        };
        paintSurface(painter, track,
                     {.background = between(colorWithAlpha(palette.textSecondary, 0.17),
                                            colorWithAlpha(palette.accent, 0.18)),
                      .border = between(colorWithAlpha(palette.textSecondary, 0.34),
                                        colorWithAlpha(palette.accent, 0.65)),
                      .radius = 15});
        // The knob is 24 wide with 3 to spare at either side, which leaves 52 - 30 = 22 to travel.
        // From right to left the share is turned round, so that "off" lies at the right.
        const double way = (track.width() - 30) * (isRightToLeft() ? 1 - share : share);
        paintSurface(painter, {track.x() + 3 + way, track.y() + 3.0, 24, 24},
                     {.background = between(palette.textSecondary, palette.accent), .radius = 12});
    }

    const QFont font = appFont({16, 600});
    // The width of the switch and a gap of 12 are kept free in all states, so the label has the
    // same room beside the smaller icon or ring: 280 - 40 - 52 - 12 = 176.
    const int labelWidth = content.width() - 52 - 12;
    painter.setFont(font);
    painter.setPen(isBusy() && !isRetry() ? palette.textSecondary : palette.textPrimary);
    painter.drawText(QStyle::alignedRect(layoutDirection(), Qt::AlignLeft, {labelWidth, height()}, content),
                     int(QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft) | Qt::AlignVCenter) |
                         Qt::TextSingleLine,
                     QFontMetrics(font, this).elidedText(text(), Qt::ElideRight, labelWidth));
}

} // namespace vossik
