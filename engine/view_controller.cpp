#include "engine/view_controller.h"

#include "engine/application.h"
#include "engine/engine.h"
#include "engine/view.h"
#include <QApplication>
#include <QDebug>
#include <QLibrary>
#include <QThread>
#include <QWidget>

namespace vossik {

struct ViewController::Private {
    class QtApplication;

    int argumentCount = 1;
    char programName[7] = "vossik";
    char* arguments[2] = {programName, nullptr};
    std::unique_ptr<QApplication> qtApplication;
    std::unique_ptr<View> view;
    std::unique_ptr<Engine> engine;
    std::unique_ptr<Application> application;
};

class ViewController::Private::QtApplication : public QApplication {
public:
    explicit QtApplication(Private& controller)
        : QApplication(controller.argumentCount, controller.arguments)
        , m_controller(controller) {}

    // Qt cannot carry any further what an event handler throws.
    bool notify(QObject* receiver, QEvent* event) override {
        try {
            return QApplication::notify(receiver, event);
        } catch (...) {
            if (!m_controller.engine || !m_controller.engine->uncaughtErrorHandler())
                throw;
            m_controller.engine->uncaughtErrorHandler()(std::current_exception());
            return false;
        }
    }

protected:
    // A widget inside a window that is not Qt's is not told of these by Qt.
    bool event(QEvent* event) override {
        const auto type = event->type();
        if (m_controller.view && m_controller.view->root().isWindow() &&
            (type == QEvent::ApplicationPaletteChange || type == QEvent::ApplicationFontChange ||
             type == QEvent::LanguageChange))
            sendEvent(&m_controller.view->root(), event);
        return QApplication::event(event);
    }

private:
    Private& m_controller;
};

ViewController::ViewController(int width, int height, const EngineProject& project)
    : m(std::make_unique<Private>()) {
    if (!QCoreApplication::instance()) {
        // From there Qt would load code of other programs.
        qunsetenv("QT_PLUGIN_PATH");
        qunsetenv("QT_QPA_PLATFORM_PLUGIN_PATH");
        m->qtApplication = std::make_unique<Private::QtApplication>(*m);
        // The runner ends the program, when its window goes.
        QGuiApplication::setQuitOnLastWindowClosed(false);
    }

    QLibrary library(QString::fromStdWString(project.applicationLibraryPath));
    library.setLoadHints(QLibrary::PreventUnloadHint);
    const auto entry = ApplicationEntry(library.resolve(project.entryPoint.c_str()));
    if (!entry) {
        qCritical() << "The application library cannot be used:" << library.errorString();
        return;
    }
    m->view = std::make_unique<View>(width, height);
    m->engine = std::make_unique<Engine>(*m->view, project);

    auto start = [this, entry] {
        Engine& engine = *m->engine;
        m->application.reset(entry(engine, engine.plugins(), engine.project().entryArguments));
        engine.beginFrames();
    };
    QMetaObject::invokeMethod(&m->view->root(), start, Qt::QueuedConnection);
}

ViewController::~ViewController() {
    m->application.reset();
    // What the application deleted "later" still refers to the engine.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    m->engine.reset();
    m->view.reset();
}

Engine* ViewController::engine() const {
    return m->engine.get();
}

View* ViewController::view() const {
    return m->view.get();
}

void ViewController::forceRedraw() {
    m->view->root().update();
    m->engine->scheduleFrame();
}

#ifdef _WIN32
std::optional<LRESULT> ViewController::handleTopLevelWindowProc(HWND window, UINT message, WPARAM wparam,
                                                                LPARAM lparam) {
    if (!m->engine)
        return std::nullopt;
    if (const auto result = m->engine->offerWindowMessage(window, message, wparam, lparam))
        return result;
    // A dialog or menu that is open now would lose its window, and Qt the event loop that it stands in.
    if (message == WM_CLOSE && (!IsWindowEnabled(window) || QThread::currentThread()->loopLevel() > 0))
        return 0;
    return std::nullopt;
}
#endif

} // namespace vossik
