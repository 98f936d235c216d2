// Shows a picture as large as the window allows. The user zooms with the wheel or with + and -, moves what is
// larger than the window by dragging it or with the arrow keys, and closes it with a press.
#pragma once

#include "base/async/task.h"

#include <QImage>
#include <QWidget>

namespace vossik {

class PictureViewer : public QWidget {
    Q_OBJECT

public:
    explicit PictureViewer(QImage picture, QWidget* parent = nullptr);

    QSize sizeHint() const override { return {10'000, 10'000}; } // all there is

Q_SIGNALS:
    void closeRequested();

protected:
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    QRectF place() const;
    void moveBy(QPointF distance);
    void zoomBy(double factor, QPointF place); // which stays where it is

    const QImage m_picture;
    double m_zoom = 1; // of the picture that just fits
    QPointF m_offset;  // from the middle
    QPointF m_pressedAt;
    QPointF m_draggedTo;
    bool m_isDragged = false;
};

Task<> showPicture(const QWidget* context, QImage picture);

} // namespace vossik
