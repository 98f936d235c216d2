// Takes the place of the system's title bar: the window is dragged by it, and it holds the window's buttons.
#pragma once

#include "engine/plugins/window_manager.h"

#include <QWidget>

namespace vossik {

// The window follows it when it is dragged, and changes its size when it is pressed twice. The right button
// opens the window's menu.
class WindowDragArea : public QWidget {
    Q_OBJECT

public:
    explicit WindowDragArea(WindowManager& window, QWidget* parent = nullptr);

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    // In the corner of the screen the mouse cannot miss the close button of a maximized window.
    void mouseReleaseEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

private:
    WindowManager& m_window;
    QPoint m_pressedAt;
};

class TitleStrip : public WindowDragArea {
    Q_OBJECT

public:
    static constexpr int usualHeight = 38;

    explicit TitleStrip(WindowManager& window, QWidget* parent = nullptr);
};

// Minimizes, maximizes or restores, and closes. For whatever stands at the window's upper corner.
QWidget* makeWindowControls(WindowManager& window);
// Maximizes the window, or gives it its former size back.
void toggleMaximize(WindowManager& window);

} // namespace vossik
