// Draws the boxes that all elements are made of: a rounded background with a border and shadows.
#pragma once

#include <QColor>
#include <QList>
#include <QPointF>

class QPainter;
class QRectF;

namespace vossik {

struct Shadow {
    QColor color;
    QPointF offset;
    double blur;
    double spread;

    bool operator==(const Shadow&) const = default;
};

struct Surface {
    QColor background = Qt::transparent;
    QColor border = Qt::transparent;
    double borderWidth = 1;
    double radius = 0;
    QList<Shadow> shadows;
};

// Edges fall on whole pixels of the screen, so that thin borders stay sharp at every scale. Shadows reach
// beyond the rectangle.
void paintSurface(QPainter& painter, const QRectF& rectangle, const Surface& surface);

} // namespace vossik
