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

namespace {

// Qt cannot carry what an event handler throws any further than this.
class EngineApplication : public QApplication {
public:
    EngineApplication(int& argc, char** argv, std::function<void(std::exception_ptr)> onError)
        : QApplication(argc, argv)
        , m_onError(std::move(onError)) {}

    bool notify(QObject* receiver, QEvent* event) override {
        try {
            return QApplication::notify(receiver, event);
        } catch (...) {
            m_onError(std::current_exception());
            return false;
        }
    }

private:
    std::function<void(std::exception_ptr)> m_onError;
};

} // namespace

struct ViewController::Private {
    int argumentCount = 1;
    char programName[7] = "vossik";
    char* arguments[2] = {programName, nullptr};
    std::unique_ptr<QApplication> qtApplication;
    std::unique_ptr<View> view;
    std::unique_ptr<Engine> engine;
    std::unique_ptr<Application> application;

    void handleError(std::exception_ptr error) {
        if (!engine || !engine->uncaughtErrorHandler())
            std::rethrow_exception(error);
        engine->uncaughtErrorHandler()(error);
    }
};

ViewController::ViewController(int width, int height, const EngineProject& project)
    : m(std::make_unique<Private>()) {
    if (!QCoreApplication::instance()) {
        m->qtApplication = std::make_unique<EngineApplication>(
            m->argumentCount, m->arguments, [this](std::exception_ptr error) { m->handleError(error); });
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
    // Closing would end Qt under the feet of an open modal dialog.
    if (message == WM_CLOSE && QThread::currentThread()->loopLevel() > 0)
        return 0;
    return std::nullopt;
}
#endif

} // namespace vossik
