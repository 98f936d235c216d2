#include "ui/common/surface.h"

#include <QPainter>
#include <QPainterPath>
#include <QPixmapCache>
#include <cmath>
#include <numbers>
#include <qdrawutil.h>

namespace vossik {

static QPainterPath rounded(const QRectF& rectangle, double radius) {
    QPainterPath path;
    const double most = std::min(rectangle.width(), rectangle.height()) / 2;
    const double fitting = std::clamp(radius, 0.0, std::max(most, 0.0));
    path.addRoundedRect(rectangle, fitting, fitting);
    return path;
}

// How many pixels of the screen a unit takes.
static double scaleOf(const QTransform& toDevice) {
    return std::max(std::hypot(toDevice.m11(), toDevice.m12()), 0.01);
}

// A blurred opaque box of this size, as an image that reaches `reach` beyond it on every side.
static QPixmap blurredBox(QSize size, double radius, double deviation, int reach, const QColor& color) {
    const QString key = QStringLiteral("shadow %1 %2 %3 %4 %5")
                            .arg(size.width())
                            .arg(size.height())
                            .arg(radius)
                            .arg(deviation)
                            .arg(color.rgb());
    QPixmap pixmap;
    if (QPixmapCache::find(key, &pixmap))
        return pixmap;

    QImage image(size + QSize(reach, reach) * 2, QImage::Format_ARGB32);
    // Blurring rounds corners off, the more the wider it is.
    const double corner = std::min(radius + deviation, std::min(size.width(), size.height()) / 2.0);
    for (int y = 0; y < image.height(); ++y) {
        auto* line = reinterpret_cast<QRgb*>(image.scanLine(y));
        for (int x = 0; x < image.width(); ++x) {
            const double across = std::abs(x + 0.5 - image.width() / 2.0) - size.width() / 2.0 + corner;
            const double down = std::abs(y + 0.5 - image.height() / 2.0) - size.height() / 2.0 + corner;
            const double distance = std::hypot(std::max(across, 0.0), std::max(down, 0.0)) +
                                    std::min(std::max(across, down), 0.0) - corner;
            const double share = std::erfc(distance / (deviation * std::numbers::sqrt2)) / 2;
            line[x] = qRgba(color.red(), color.green(), color.blue(), int(std::lround(255 * share)));
        }
    }
    pixmap = QPixmap::fromImage(image);
    QPixmapCache::insert(key, pixmap);
    return pixmap;
}

static void paintShadow(QPainter& painter, const QRectF& rectangle, double radius, const Shadow& shadow) {
    // Everything is in pixels of the screen: between them, the parts of the image would show their seams.
    const QTransform toDevice = painter.deviceTransform();
    const double scale = scaleOf(toDevice);
    const double deviation = std::max(shadow.blur / 2 * scale, 0.5);
    const int reach = int(std::ceil(3 * deviation));
    const double growth = shadow.spread;
    const QRect box =
        toDevice.mapRect(rectangle.translated(shadow.offset).adjusted(-growth, -growth, growth, growth))
            .toRect();
    if (box.isEmpty())
        return;
    // Only the edges differ, so one small image serves boxes of every larger size.
    const int edge = reach + int(std::ceil(radius * scale + deviation));
    const QSize size = box.size().boundedTo({2 * edge + 1, 2 * edge + 1});
    const QPixmap image = blurredBox(size, (radius + growth) * scale, deviation, reach, shadow.color);
    const int across = (image.width() - 1) / 2, down = (image.height() - 1) / 2;
    painter.save();
    painter.setTransform(toDevice.inverted(), true);
    painter.setOpacity(painter.opacity() * shadow.color.alphaF());
    qDrawBorderPixmap(&painter, box.adjusted(-reach, -reach, reach, reach), {across, down, across, down},
                      image);
    painter.restore();
}

// Both ends of a stretch on whole pixels. What is small has the same size wherever it lies: of two thin lines
// none looks bolder, and a dot is round.
static std::pair<double, double> onWholePixels(double from, double to) {
    constexpr double small = 32;
    const double start = std::round(from), length = to - from;
    return {start, length < small ? start + std::max(std::round(length), 1.0) : std::round(to)};
}

void paintSurface(QPainter& painter, const QRectF& rectangle, const Surface& surface) {
    const QTransform toDevice = painter.deviceTransform();
    const QRectF onScreen = toDevice.mapRect(rectangle);
    const auto [left, right] = onWholePixels(onScreen.left(), onScreen.right());
    const auto [top, bottom] = onWholePixels(onScreen.top(), onScreen.bottom());
    const QRectF outer = toDevice.inverted().mapRect(QRectF(QPointF(left, top), QPointF(right, bottom)));

    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    if (!surface.shadows.isEmpty()) {
        painter.save();
        // Nothing of a shadow shows below the box itself.
        const int inset = int(std::ceil(surface.radius)) + 1;
        const QRect hidden = outer.toAlignedRect().adjusted(inset, inset, -inset, -inset);
        if (surface.background.alpha() == 255 && hidden.isValid())
            painter.setClipRegion(QRegion(QRect(-16384, -16384, 32768, 32768)) - hidden, Qt::IntersectClip);
        for (const Shadow& shadow : surface.shadows)
            paintShadow(painter, outer, surface.radius, shadow);
        painter.restore();
    }

    const double scale = scaleOf(toDevice);
    const double width = std::max(std::round(surface.borderWidth * scale), 1.0) / scale;
    const bool bordered = surface.border.alpha() > 0 && surface.borderWidth > 0;
    const QPainterPath shape = rounded(outer, surface.radius);
    painter.fillPath(shape, surface.background);
    if (bordered) {
        const QRectF inner = outer.adjusted(width, width, -width, -width);
        painter.fillPath(shape - rounded(inner, surface.radius - width), surface.border);
    }
    painter.restore();
}

} // namespace vossik
