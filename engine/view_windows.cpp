#include "engine/view.h"

#include <QWidget>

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
        setProperty("_q_embedded_native_parent_handle", QVariant::fromValue(WId(container)));
        setWindowFlag(Qt::FramelessWindowHint);
    }

protected:
    bool nativeEvent(const QByteArray&, void* nativeMessage, qintptr* result) override {
        const auto& message = *static_cast<MSG*>(nativeMessage);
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

    static LRESULT CALLBACK handleMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
        const auto* view = reinterpret_cast<Private*>(GetWindowLongPtrW(window, GWLP_USERDATA));
        if (view && view->root) {
            switch (message) {
            case WM_SIZE:
                MoveWindow(view->rootWindow(), 0, 0, LOWORD(lparam), HIWORD(lparam), TRUE);
                return 0;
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
    windowClass.hbrBackground = HBRUSH(COLOR_WINDOW + 1);
    RegisterClassW(&windowClass); // fails harmlessly for the second view
    m->container =
        CreateWindowExW(0, windowClass.lpszClassName, L"", WS_CHILD | WS_VISIBLE | WS_CLIPCHILDREN, 0, 0,
                        width, height, HWND_MESSAGE, nullptr, windowClass.hInstance, nullptr);
    SetWindowLongPtrW(m->container, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(m.get()));
    m->root = std::make_unique<Root>(m->container);
    MoveWindow(m->rootWindow(), 0, 0, width, height, FALSE);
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
}

HWND View::nativeWindow() const {
    return m->container;
}

HWND View::topLevelWindow() const {
    return GetAncestor(m->container, GA_ROOT);
}

} // namespace vossik
