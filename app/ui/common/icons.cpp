/*
 * Draws icons as vector shapes taken from a font, so that they can be scaled and mirrored freely.
 * paintIcon() gets a shape of unit size from iconShape(), has it filled if asked, and maps it onto
 * the rectangle. IconLabel is a widget around that call.
 */
#include "ui/common/icons.h"

#include "ui/common/panel.h"

#include <QPainter>
#include <QPainterPath>
#include <QRawFont>

// The resource lies in a static library, from which nothing else would pull it in.
static void initializeIconFont() {
    // Q_INIT_RESOURCE must not be used inside a namespace, so this function stands before it
    // opens.
    Q_INIT_RESOURCE(icons);
}

namespace vossik {

// Some letters of the font show a direction of reading.
static bool followsText(Icon icon) {
    constexpr Icon pointing[] = {Icon::back,   Icon::forward, Icon::next,        Icon::undo, Icon::send,
                                 Icon::signIn, Icon::signOut, Icon::openOutside, Icon::list, Icon::rules};
    return std::ranges::find(pointing, icon) != std::end(pointing);
}

static QPainterPath iconShape(Icon icon) {
    constexpr int unitSize = 240;
    static const QRawFont font = [] {
        initializeIconFont();
        return QRawFont(QStringLiteral(":/ui/icons/lucide.ttf"), unitSize, QFont::PreferNoHinting);
    }();
    const QList<quint32> glyphs = font.glyphIndexesForString(QString(QChar(char16_t(icon))));
    // The last call applies first: the glyph, whose baseline is at y = 0, moves down by the ascent
    // and is then divided by 240.
    QTransform toUnit;
    toUnit.scale(1.0 / unitSize, 1.0 / unitSize);
    toUnit.translate(0, font.ascent());
    return glyphs.isEmpty() ? QPainterPath() : toUnit.map(font.pathForGlyph(glyphs.first()));
}

// What the lines enclose, with them. The font draws each line as a shape with a hole.
static QPainterPath filled(const QPainterPath& lines) {
    QPainterPath result;
    result.setFillRule(Qt::WindingFill);
    for (QPolygonF part : lines.toSubpathPolygons()) {
        double area = 0;
        for (qsizetype i = 1; i < part.size(); ++i)
            area += part[i - 1].x() * part[i].y() - part[i].x() * part[i - 1].y();
        // The sum is twice the signed area: the square (0,0), (1,0), (1,1), (0,1) gives 2 and
        // stays, while its reverse gives -2 and is turned. Once all outlines run the same way, the
        // winding rule fills the holes too.
        if (area < 0)
            std::ranges::reverse(part);
        result.addPolygon(part);
    }
    return result;
}

void paintIcon(QPainter& painter, const QRectF& rectangle, Icon icon, const QColor& color, IconFill fill) {
    const double size = std::min(rectangle.width(), rectangle.height());
    const bool mirrored = painter.layoutDirection() == Qt::RightToLeft && followsText(icon);
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    // A mirrored icon starts at the right edge and is drawn leftwards: in a square from 0 to 20
    // the origin is 20, and x = 1 lands on 0.
    painter.translate(rectangle.center() + QPointF(mirrored ? size / 2 : -size / 2, -size / 2));
    painter.scale(mirrored ? -size : size, size);
    painter.fillPath(fill == IconFill::shape ? filled(iconShape(icon)) : iconShape(icon), color);
    painter.restore();
}

IconLabel::IconLabel(Icon icon, int size, PaletteColor color, QWidget* parent)
    : QWidget(parent)
    , m_icon(icon)
    , m_color(std::move(color)) {
    setFixedSize(size, size);
    setAttribute(Qt::WA_TransparentForMouseEvents);
}

void IconLabel::setIcon(Icon icon, IconFill fill) {
    m_icon = icon;
    m_fill = fill;
    update();
}

void IconLabel::setColor(PaletteColor color) {
    m_color = std::move(color);
    update();
}

void IconLabel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.5);
    paintIcon(painter, rect(), m_icon, visibleOn(this, m_color(appPaletteOf(this))), m_fill);
}

} // namespace vossik
