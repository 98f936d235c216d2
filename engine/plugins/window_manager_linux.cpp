/*
 * Drives the top-level window that holds the root widget, through Qt alone. ensureInitialized has
 * to run first: it sets m_window, which the other window calls use unchecked, and installs this
 * object as the window's event filter. Calls go straight to the window; what then happens to it,
 * by the program or by the user, comes back through eventFilter as events, lifecycle updates or
 * resizing by the border.
 */
#include "engine/engine.h"
#include "engine/plugins/icon_file.h"
#include "engine/plugins/register_plugins.h"
#include "engine/plugins/window_manager.h"
#include "engine/registrar.h"
#include "engine/view.h"
#include <QEvent>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QScreen>
#include <QWidget>
#include <QWindow>

namespace vossik {

namespace {

class LinuxWindowManager final : public QObject, public WindowManager {
public:
    explicit LinuxWindowManager(Engine& engine)
        : m_engine(engine) {}

    void ensureInitialized() override {
        // A second call would connect the lambda again and update the state twice for each change.
        if (m_window)
            return;
        m_window = m_engine.view().root().window();
        m_window->installEventFilter(this);
        // Connected only now, as updateLifecycleState reads m_window.
        connect(qGuiApp, &QGuiApplication::applicationStateChanged, this, [this] { updateLifecycleState(); });
    }

    void setTitleBarStyle(TitleBarStyle style) override {
        // Changing a window flag hides the window, so its visibility is read before and restored
        // at the end.
        const bool visible = isVisible();
        const bool hidden = style == TitleBarStyle::Hidden;
        m_window->setWindowFlag(Qt::FramelessWindowHint, hidden);
        // The desktop takes the borders away with the title bar, so the window needs one to be resized by.
        m_border = hidden ? 5 : 0;
        // The margins keep laid out children off the border, so presses there reach the window and
        // its filter.
        m_window->setContentsMargins(m_border, m_border, m_border, m_border);
        m_window->setVisible(visible);
    }

    Task<> waitUntilReadyToShow(WindowOptions options) override {
        m_window->setWindowTitle(options.title);
        // No window may be larger than what the screen shows.
        const QSize room = m_window->screen()->availableGeometry().size();
        // An unset QSize is -1 by -1 and becomes 0 by 0, which is no minimum.
        m_window->setMinimumSize(options.minimumSize.expandedTo({0, 0}).boundedTo(room));
        m_window->resize(options.size.boundedTo(room));
        setTitleBarStyle(options.titleBarStyle);
        if (options.center)
            center();
        return m_engine.firstFrameShown();
    }

    bool isVisible() const override { return m_window->isVisible(); }
    bool isMinimized() const override { return m_window->isMinimized(); }
    bool isMaximized() const override { return m_window->isMaximized(); }
    bool isFullScreen() const override { return m_window->isFullScreen(); }

    void setTitle(const QString& title) override { m_window->setWindowTitle(title); }

    void show() override { m_window->show(); }
    void hide() override { m_window->hide(); }
    void focus() override {
        m_window->raise();
        m_window->activateWindow();
    }
    void minimize() override { m_window->showMinimized(); }
    // Clears one bit only, so a window minimized while maximized comes back maximized.
    void restore() override { m_window->setWindowState(m_window->windowState() & ~Qt::WindowMinimized); }
    void maximize() override { m_window->showMaximized(); }
    void unmaximize() override { m_window->setWindowState(m_window->windowState() & ~Qt::WindowMaximized); }
    void center() override {
        const QRect area = m_window->screen()->availableGeometry();
        m_window->resize(m_window->size().boundedTo(area.size()));
        QRect geometry = m_window->frameGeometry();
        // On an area 1920 wide from 0, a frame 1000 wide gets left 460. One 2000 wide gets -40,
        // which the move below raises to 0.
        geometry.moveCenter(area.center());
        // One that cannot be small enough still shows the bar by which it is moved.
        m_window->move(std::max(geometry.left(), area.left()), std::max(geometry.top(), area.top()));
    }
    void startDragging() override {
        // The native window is null until it has been created; the call then does nothing.
        if (auto* window = m_window->windowHandle())
            window->startSystemMove();
    }

    void setIcon(const QString& path) override { m_window->setWindowIcon(readIcon(path)); }

    // Passes through eventFilter as well, so while closing is prevented this only emits Close.
    void close() override { m_window->close(); }
    void setPreventClose(bool prevent) override { m_preventClose = prevent; }
    bool isPreventClose() const override { return m_preventClose; }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        switch (event->type()) {
        case QEvent::Close:
            if (!m_preventClose)
                break;
            // Ignoring refuses the close, and returning true keeps the event from the window's own
            // handler.
            event->ignore();
            events.emit(WindowEvent::Close);
            return true;
        case QEvent::MouseButtonPress:
            startResizing(static_cast<QMouseEvent*>(event)->position().toPoint());
            break;
        case QEvent::Move:
            events.emit(WindowEvent::Move);
            break;
        case QEvent::Resize:
            events.emit(WindowEvent::Resize);
            break;
        case QEvent::Show:
        case QEvent::Hide:
        case QEvent::WindowStateChange:
            updateLifecycleState();
            break;
        default:
            break;
        }
        return false;
    }

private:
    // With a border of 5 on an 800 by 600 window, a press at (797, 2) sets right and top and
    // resizes by that corner. With a border of 0 no press inside the window matches.
    void startResizing(QPoint position) {
        Qt::Edges edges;
        edges.setFlag(Qt::LeftEdge, position.x() < m_border);
        edges.setFlag(Qt::TopEdge, position.y() < m_border);
        edges.setFlag(Qt::RightEdge, position.x() >= m_window->width() - m_border);
        edges.setFlag(Qt::BottomEdge, position.y() >= m_window->height() - m_border);
        if (edges)
            m_window->windowHandle()->startSystemResize(edges);
    }

    Engine& m_engine;
    QWidget* m_window = nullptr;
    int m_border = 0;
    bool m_preventClose = false;
};

} // namespace

void registerWindowManager(Registrar& registrar) {
    registrar.publish(std::make_unique<LinuxWindowManager>(registrar.engine()));
}

} // namespace vossik
