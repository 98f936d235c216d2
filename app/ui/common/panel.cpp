/*
 * Paints boxes by asking a look function for a surface with the current palette at each paint, so
 * a change of theme needs no stored colours replaced. The same function answers backdrop(), which
 * backgroundBehind() gathers up the parent chain to find what a widget stands on. Shadows reach
 * beyond their box, so a separate widget below it paints them and follows it through an event
 * filter. The hover card works out its shadows while painting and hands them on.
 */
#include "ui/common/panel.h"

#include <QApplication>
#include <QEvent>
#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

Panel::Panel(QWidget* parent)
    : Panel(cardSurface, parent) {}

Panel::Panel(Look look, QWidget* parent)
    : QWidget(parent)
    , m_look(std::move(look)) {}

void Panel::setLook(Look look) {
    m_look = std::move(look);
    update();
}

QColor backgroundBehind(const QWidget* widget) {
    const AppPalette& palette = appThemeOf(widget).palette;
    QList<QColor> layers; // the lowest last
    // The search starts at the parent, so a widget's own background does not count. It ends at the
    // first opaque layer, since nothing below that shows through.
    for (widget = widget->parentWidget(); widget; widget = widget->parentWidget()) {
        if (const auto* backdrop = dynamic_cast<const Backdrop*>(widget))
            layers += backdrop->backdrop(palette);
        if (!layers.isEmpty() && layers.last().alpha() == 255)
            break;
    }
    QColor behind = palette.canvas;
    // Blends from the lowest layer up. For an icon in a tinted badge on an opaque card, the card
    // comes first and the tint goes over it.
    for (auto layer = layers.rbegin(); layer != layers.rend(); ++layer)
        behind = layered(*layer, behind);
    return behind;
}

QColor visibleOn(const QWidget* widget, const QColor& color) {
    return readableShade(color, backgroundBehind(widget), outlineContrast);
}

void Panel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    paintSurface(painter, rect(), m_look(appPaletteOf(this)));
}

Badge::Badge(QWidget* content, PaletteColor tone, BadgeLook look, QWidget* parent)
    : Panel(
          [tone = std::move(tone), look](const AppPalette& palette) {
              const QColor color = tone(palette);
              return Surface{.background = colorWithAlpha(color, look.fill),
                             .border = colorWithAlpha(color, look.border),
                             .radius = look.radius};
          },
          parent) {
    setFixedSize(look.size, look.size);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(content, 0, Qt::AlignCenter);
}

ShadowLayer::ShadowLayer(QWidget* owner, double radius)
    : QWidget(owner)
    , m_owner(owner)
    , m_radius(radius) {
    setAttribute(Qt::WA_TransparentForMouseEvents);
    owner->installEventFilter(this);
    // follow() moves the layer to the owner's parent, which may outlive the owner, so the layer
    // has to delete itself.
    connect(owner, &QObject::destroyed, this, [this] { delete this; });
}

void ShadowLayer::setShadows(const QList<Shadow>& shadows) {
    // HoverLiftCard calls this from its paintEvent(). Without this stop each paint would ask for
    // another one of the layer that the card overlaps.
    if (shadows == m_shadows)
        return;
    m_shadows = shadows;
    follow();
    update();
}

void ShadowLayer::setOpacity(double opacity) {
    m_opacity = opacity;
    update();
}

void ShadowLayer::follow() {
    if (m_owner->isWindow())
        return hide();
    if (parentWidget() != m_owner->parentWidget())
        setParent(m_owner->parentWidget());
    int reach = 0;
    // A blur of 20 with an offset of 8 down gives 20 * 1.5 + 8 = 38 pixels, added on all four
    // sides.
    for (const Shadow& shadow : m_shadows)
        reach = std::max(reach, int(shadow.blur * 1.5 + shadow.offset.y()));
    setGeometry(m_owner->geometry().adjusted(-reach, -reach, reach, reach));
    // Works among siblings only, hence after setParent(), which also hides the layer until
    // setVisible() below.
    stackUnder(m_owner);
    setVisible(!m_shadows.isEmpty() && !m_owner->isHidden());
}

bool ShadowLayer::eventFilter(QObject*, QEvent* event) {
    switch (event->type()) {
    case QEvent::Move:
    case QEvent::Resize:
    case QEvent::Show:
    case QEvent::Hide:
    case QEvent::ParentChange:
        follow();
        break;
    default:
        break;
    }
    return false;
}

void ShadowLayer::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setOpacity(m_opacity);
    // From the parent's coordinates to the layer's own: an owner at (100, 50) with a reach of 38
    // has its layer at (62, 12), and is drawn at (38, 38).
    paintSurface(painter, m_owner->geometry().translated(-pos()), {.radius = m_radius, .shadows = m_shadows});
}

HoverLiftCard::HoverLiftCard(double radius, QWidget* parent)
    : Panel(
          [radius](const AppPalette& palette) {
              Surface surface = cardSurface(palette);
              surface.radius = radius;
              return surface;
          },
          parent)
    , m_shadow(new ShadowLayer(this, radius))
    , m_hover(this, 150) {}

void HoverLiftCard::paintEvent(QPaintEvent* event) {
    QList<Shadow> shadows = elevationShadows(this, appThemeOf(this).scheme.isLight, true);
    if (!shadows.isEmpty()) {
        QColor& glow = shadows.last().color;
        // Without glowing the alpha becomes 0 but the shadow stays in the list, so the layer keeps
        // its size.
        glow.setAlphaF(glow.alphaF() * float(m_isGlowing ? m_hover.share() : 0));
    }
    m_shadow->setShadows(shadows);
    Panel::paintEvent(event);
}

ScrollColumn::ScrollColumn(QWidget* parent)
    : QScrollArea(parent) {
    setFrameShape(NoFrame);
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // Keys that its content does not use scroll it, so that it is no stop of its own.
    setFocusPolicy(Qt::ClickFocus);
    auto* inner = new QWidget;
    m_content = new QVBoxLayout(inner);
    m_content->setContentsMargins({});
    m_content->setSpacing(0);
    setWidget(inner);
    // Whatever the area stands on shows through.
    viewport()->setAutoFillBackground(false);
    // Has to follow setWidget(), which turns the filling on.
    inner->setAutoFillBackground(false);
    // The toolkit scrolls to what has the keyboard only when that was in the area before.
    connect(qApp, &QApplication::focusChanged, this, [this, inner](const QWidget*, QWidget* now) {
        if (now && inner->isAncestorOf(now) && window()->testAttribute(Qt::WA_KeyboardFocusChange))
            ensureWidgetVisible(now);
    });
}

} // namespace vossik
