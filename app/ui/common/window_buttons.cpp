/*
 * Paints the window's buttons by hand in two styles: a coloured dot and a flat caption button.
 * Both hand their label to the tappable surface and show it as the tooltip, and both own a hover
 * animation whose share sets how strongly the hover look is blended in at each paint.
 */
#include "ui/common/window_buttons.h"

#include <QPainter>

namespace vossik {

// A square centred in the widget: for a size of 12 in the 28 by 32 dot button it starts at 8, 10.
static QRectF middle(const QWidget* widget, double size) {
    return {(widget->width() - size) / 2, (widget->height() - size) / 2, size, size};
}

WindowDotButton::WindowDotButton(const QString& key, const QString& label, const QColor& color, Icon icon,
                                 QWidget* parent)
    : TappableSurface(label, parent)
    , m_color(color)
    , m_icon(icon)
    , m_hover(this, 150) {
    setObjectName(key);
    setToolTip(label);
    setFixedSize(28, 32);
}

void WindowDotButton::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    paintSurface(
        painter, middle(this, 12),
        {.background = m_color, .border = colorWithAlpha(m_color, 0.8), .borderWidth = 0.5, .radius = 6});
    // At a share of 0 the black is wholly transparent, so the icon appears only as the hover
    // grows.
    paintIcon(painter, middle(this, 8), m_icon, colorWithAlpha(Qt::black, 0.5 * m_hover.share()));
    paintBox(painter, {.radius = 8}, Qt::transparent);
}

WindowCaptionButton::WindowCaptionButton(const QString& label, Icon icon, CaptionButtonColors colors,
                                         QWidget* parent)
    : TappableSurface(label, parent)
    , m_icon(icon)
    , m_colors(std::move(colors))
    , m_hover(this, 100) {
    setToolTip(label);
    setFixedSize(46, 32);
    setCursor(Qt::ArrowCursor);
}

void WindowCaptionButton::paintEvent(QPaintEvent*) {
    const AppPalette palette = appPaletteOf(this);
    const QColor hover = m_colors.hover(palette), icon = m_colors.icon(palette);
    // A palette function that is not set must not be called; the blend below then runs between two
    // equal colours.
    const QColor hoverIcon = m_colors.hoverIcon ? m_colors.hoverIcon(palette) : icon;
    QPainter painter(this);
    // The colour's own alpha is scaled, not replaced: 0.1 at half the share gives 0.05.
    paintBox(painter, {.background = colorWithAlpha(hover, hover.alphaF() * m_hover.share())},
             Qt::transparent);
    paintIcon(painter, middle(this, 16), m_icon, blendColors(icon, hoverIcon, m_hover.share()));
}

} // namespace vossik
