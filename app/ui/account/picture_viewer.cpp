/*
 * Draws one picture on a dark surface and turns wheel, keys and mouse into a zoom factor and an
 * offset from the middle. zoomBy sets the factor and leaves the shift to moveBy, which limits the
 * offset and repaints; place derives the rectangle from both values, for painting as for the
 * limits. A release without a drag asks to close, and that ends the dialog which showPicture waits
 * for.
 */
#include "ui/account/picture_viewer.h"

#include "ui/common/dialogs.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPainter>

namespace vossik {

constexpr double mostZoom = 8;

PictureViewer::PictureViewer(QImage picture, QWidget* parent)
    : QWidget(parent)
    , m_picture(std::move(picture)) {
    setAccessibleName(UiText(u"图片", u"Picture").in(this));
    setCursor(Qt::PointingHandCursor);
    setFocusPolicy(Qt::StrongFocus);
}

QRectF PictureViewer::place() const {
    const QSizeF fitting = QSizeF(m_picture.size()).scaled(size(), Qt::KeepAspectRatio);
    // A small one stays as it is until it is zoomed.
    const QSizeF size = (fitting.width() > m_picture.width() ? QSizeF(m_picture.size()) : fitting) * m_zoom;
    return {QRectF(rect()).center() + m_offset - QPointF(size.width(), size.height()) / 2, size};
}

void PictureViewer::moveBy(QPointF distance) {
    m_offset += distance;
    // Some of it stays in sight.
    const QSizeF size = place().size();
    // What sticks out on one side: a picture 1600 wide in a widget of 800 gives 400, so the offset
    // stays between -400 and 400. One that fits gets 0 and stays in the middle.
    const double across = std::max(0.0, (size.width() - width()) / 2),
                 down = std::max(0.0, (size.height() - height()) / 2);
    m_offset = {std::clamp(m_offset.x(), -across, across), std::clamp(m_offset.y(), -down, down)};
    update();
}

void PictureViewer::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    // With what lies behind every dialog.
    paintSurface(painter, rect(), {.background = QColor(0, 0, 0, 0xB8), .radius = 16});
    painter.drawImage(place(), m_picture);
}

void PictureViewer::zoomBy(double factor, QPointF place) {
    const double before = m_zoom;
    m_zoom = std::clamp(m_zoom * factor, 1.0, mostZoom);
    // From zoom 1 to 2, a point 100 right of the picture's middle would go to 200, so the picture
    // moves by 100 * (1 - 2) = -100. At the limit of the zoom the ratio is 1 and nothing moves.
    const QPointF fromMiddle = place - QRectF(rect()).center() - m_offset;
    moveBy(fromMiddle * (1 - m_zoom / before));
}

void PictureViewer::wheelEvent(QWheelEvent* event) {
    zoomBy(std::pow(1.0015, event->angleDelta().y()), event->position());
    event->accept();
}

void PictureViewer::keyPressEvent(QKeyEvent* event) {
    constexpr double step = 80;
    const QPointF middle = QRectF(rect()).center();
    switch (event->key()) {
    case Qt::Key_Plus:
    case Qt::Key_Equal: // the same key without Shift
        return zoomBy(1.25, middle);
    case Qt::Key_Minus:
        return zoomBy(1 / 1.25, middle);
    case Qt::Key_Left:
        return moveBy({step, 0});
    case Qt::Key_Right:
        return moveBy({-step, 0});
    case Qt::Key_Up:
        return moveBy({0, step});
    case Qt::Key_Down:
        return moveBy({0, -step});
    default:
        QWidget::keyPressEvent(event);
    }
}

void PictureViewer::mousePressEvent(QMouseEvent* event) {
    m_pressedAt = m_draggedTo = event->position();
    m_isDragged = false;
}

void PictureViewer::mouseMoveEvent(QMouseEvent* event) {
    if (!(event->buttons() & Qt::LeftButton))
        return;
    // Stays set until the next press, so a drag that returns to its start does not close the
    // picture.
    m_isDragged |= (event->position() - m_pressedAt).manhattanLength() >= QApplication::startDragDistance();
    moveBy(event->position() - m_draggedTo);
    m_draggedTo = event->position();
}

void PictureViewer::mouseReleaseEvent(QMouseEvent*) {
    if (!m_isDragged)
        Q_EMIT closeRequested();
}

Task<> showPicture(const QWidget* context, QImage picture) {
    co_await showAppDialog<bool>(context, [&](const std::function<void(bool)>& close) {
        auto* viewer = new PictureViewer(picture);
        // close is copied, as the signal comes after this function has returned.
        QObject::connect(viewer, &PictureViewer::closeRequested, viewer, [close] { close(true); });
        return viewer;
    });
}

} // namespace vossik
