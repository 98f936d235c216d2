// What can be pressed: by pointer, by keyboard and by assistive technology alike.
#pragma once

#include "ui/common/theme.h"

#include <QPushButton>

namespace vossik {

// A part of a page that acts as one button. What it shows is laid out in it like in any widget; its text is
// the name that assistive technology reads.
class TappableSurface : public QPushButton {
    Q_OBJECT

public:
    explicit TappableSurface(const QString& label = {}, QWidget* parent = nullptr);

    // The text is shown as it is: an "&" in it makes no shortcut.
    void setText(const QString& text);

    void setRadius(double radius);
    // The least width and height.
    void setMinimumExtent(int extent) { setMinimumSize(extent, extent); }
    // Whether it changes its colour below the pointer.
    void setHighlighted(bool highlighted) { m_isHighlighted = highlighted; }

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

    // The surface, the highlight of its state, and the ring that shows the keyboard's place.
    void paintBox(QPainter& painter, const Surface& surface, const QColor& highlight) const;
    bool isHovered() const { return isEnabled() && underMouse(); }

private:
    double m_radius = 8;
    bool m_isHighlighted = true;
};

// Whether a widget has the focus and the user moves it by keyboard.
bool showsFocus(const QWidget* widget);

} // namespace vossik
