#include "engine/view.h"

#include <QEvent>
#include <QWidget>
#include <QWindow>

namespace vossik {

// Where the runner's window claims a part of its frame that lies under the view, such as the upper border by
// which it is resized, the view lets the mouse through.
static bool belongsToFrame(HWND window, LPARAM position) {
    return SendMessageW(GetAncestor(window, GA_ROOT), WM_NCHITTEST, 0, position) != HTCLIENT;
}

namespace {

class Root : public QWidget {
public:
    explicit Root(HWND container) {
        // Makes Qt create the widget as a child of a window that is not Qt's.
        constexpr char parent[] = "_q_embedded_native_parent_handle";
        setProperty(parent, QVariant::fromValue(WId(container)));
        winId();
        // With it, Qt would place dialogs as if the container lay in the screen's corner.
        windowHandle()->setProperty(parent, QVariant());
    }

protected:
    // The runner's window is as closed to the user as the root while a dialog is open before it.
    bool event(QEvent* event) override {
        if (event->type() == QEvent::WindowBlocked || event->type() == QEvent::WindowUnblocked)
            EnableWindow(GetAncestor(HWND(winId()), GA_ROOT), event->type() == QEvent::WindowUnblocked);
        return QWidget::event(event);
    }

    bool nativeEvent(const QByteArray&, void* nativeMessage, qintptr* result) override {
        const auto& message = *static_cast<MSG*>(nativeMessage);
        // Qt now scales what the runner has scaled already, so the container fits it again.
        if (message.message == WM_DPICHANGED_AFTERPARENT)
            PostMessageW(GetParent(message.hwnd), WM_SIZE, 0, 0);
        // Alt+Space is for the menu of the runner's window. Qt would look for one of its own.
        if (message.wParam == VK_SPACE &&
            (message.message == WM_SYSKEYDOWN || message.message == WM_SYSCHAR)) {
            if (message.message == WM_SYSCHAR)
                PostMessageW(GetAncestor(message.hwnd, GA_ROOT), WM_SYSCOMMAND, SC_KEYMENU, VK_SPACE);
            *result = 0;
            return true;
        }
        if (message.message != WM_NCHITTEST || !belongsToFrame(message.hwnd, message.lParam))
            return false;
        *result = HTTRANSPARENT;
        return true;
    }
};

} // namespace

struct View::Private {
    HWND container = nullptr;
    std::unique_ptr<QWidget> root;

    HWND rootWindow() const { return HWND(root->winId()); }

    void fitRoot() const {
        RECT area{};
        GetClientRect(container, &area);
        MoveWindow(rootWindow(), 0, 0, area.right, area.bottom, TRUE);
    }

    // So that the runner's window is never white before a dark picture.
    void fillBackground(HDC context) const {
        const QColor colour = root->palette().color(QPalette::Window);
        const HBRUSH brush = CreateSolidBrush(RGB(colour.red(), colour.green(), colour.blue()));
        RECT area{};
        GetClientRect(container, &area);
        FillRect(context, &area, brush);
        DeleteObject(brush);
    }

    static LRESULT CALLBACK handleMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
        const auto* view = reinterpret_cast<Private*>(GetWindowLongPtrW(window, GWLP_USERDATA));
        if (view && view->root) {
            switch (message) {
            case WM_SIZE:
                view->fitRoot();
                return 0;
            case WM_ERASEBKGND:
                view->fillBackground(HDC(wparam));
                return 1;
            case WM_SETFOCUS:
                SetFocus(view->rootWindow());
                return 0;
            case WM_NCHITTEST:
                if (belongsToFrame(window, lparam))
                    return HTTRANSPARENT;
                break;
            }
        }
        return DefWindowProcW(window, message, wparam, lparam);
    }
};

View::View(int width, int height)
    : m(std::make_unique<Private>()) {
    WNDCLASSW windowClass{};
    windowClass.lpfnWndProc = Private::handleMessage;
    windowClass.hInstance = GetModuleHandleW(nullptr);
    windowClass.lpszClassName = L"VossikView";
    windowClass.hCursor = LoadCursorW(nullptr, IDC_ARROW);
    RegisterClassW(&windowClass); // fails harmlessly for the second view
    m->container =
        CreateWindowExW(0, windowClass.lpszClassName, L"", WS_CHILD | WS_VISIBLE | WS_CLIPCHILDREN, 0, 0,
                        width, height, HWND_MESSAGE, nullptr, windowClass.hInstance, nullptr);
    SetWindowLongPtrW(m->container, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(m.get()));
    m->root = std::make_unique<Root>(m->container);
}

View::~View() {
    m->root.reset();
    DestroyWindow(m->container);
}

QWidget& View::root() const {
    return *m->root;
}

void View::showPicture() {
    m->root->show();
    m->fitRoot(); // Qt gives a window that is shown for the first time a size of its own choice
}

HWND View::nativeWindow() const {
    return m->container;
}

HWND View::topLevelWindow() const {
    return GetAncestor(m->container, GA_ROOT);
}

} // namespace vossik
