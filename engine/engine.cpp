#include "engine/engine.h"

#include "base/async/task.h"
#include "engine/messenger.h"
#include "engine/plugins/clipboard.h"
#include "engine/plugins/connectivity.h"
#include "engine/plugins/deep_links.h"
#include "engine/plugins/device_identifier.h"
#include "engine/plugins/displays.h"
#include "engine/plugins/file_selection.h"
#include "engine/plugins/local_notifications.h"
#include "engine/plugins/plugins.h"
#include "engine/plugins/tray.h"
#include "engine/plugins/url_launcher.h"
#include "engine/plugins/window_manager.h"
#include "engine/registrar.h"
#include "engine/view.h"
#include <QCoreApplication>
#include <QDir>
#include <QEvent>
#include <QFontDatabase>
#include <QStandardPaths>
#include <stdexcept>
#include <typeinfo>

namespace vossik {

struct Engine::Private : QObject {
    Private(View& view, EngineProject project)
        : view(view)
        , project(std::move(project)) {}

    void scheduleFrame() {
        if (!begun || frameScheduled)
            return;
        frameScheduled = true;
        // After the layout and the painting that are due by then.
        QCoreApplication::postEvent(this, new QEvent(QEvent::User), Qt::LowEventPriority - 1);
    }

    void customEvent(QEvent*) override {
        frameScheduled = false;
        if (!held && !shown.isCompleted()) {
            view.showPicture();
            shown.complete();
        }
        for (const auto& callback : std::exchange(frameCallbacks, {}))
            callback();
    }

    template <class T>
    T& plugin() const {
        for (const auto& [name, registrar] : registrars)
            if (auto* plugin = dynamic_cast<T*>(registrar->plugin()))
                return *plugin;
        throw std::logic_error(std::string("No plugin is registered as ") + typeid(T).name());
    }

    View& view;
    const EngineProject project;
    Messenger messenger;
    std::vector<std::pair<std::string, std::unique_ptr<Registrar>>> registrars;
    std::function<void(std::exception_ptr)> uncaughtErrorHandler;

    std::vector<std::function<void()>> frameCallbacks;
    Completer<> shown;
    bool begun = false;
    bool frameScheduled = false;
    bool held = false;
};

Engine::Engine(View& view, EngineProject project)
    : m(std::make_unique<Private>(view, std::move(project))) {}

Engine::~Engine() = default;

Messenger& Engine::messenger() {
    return m->messenger;
}

View& Engine::view() const {
    return m->view;
}

const EngineProject& Engine::project() const {
    return m->project;
}

Registrar& Engine::registrarForPlugin(const std::string& name) {
    for (const auto& [known, registrar] : m->registrars)
        if (known == name)
            return *registrar;
    return *m->registrars.emplace_back(name, std::make_unique<Registrar>(*this)).second;
}

Plugins Engine::plugins() const {
    return {m->plugin<DeepLinks>(),          m->plugin<Connectivity>(),
            m->plugin<FileSelection>(),      m->plugin<DeviceIdentifier>(),
            m->plugin<LocalNotifications>(), m->plugin<Clipboard>(),
            m->plugin<Displays>(),           m->plugin<Tray>(),
            m->plugin<UrlLauncher>(),        m->plugin<WindowManager>()};
}

void Engine::afterNextFrame(std::function<void()> callback) {
    m->frameCallbacks.push_back(std::move(callback));
    m->scheduleFrame();
}

void Engine::beginFrames() {
    m->begun = true;
    m->scheduleFrame();
}

void Engine::scheduleFrame() {
    m->scheduleFrame();
}

void Engine::holdFirstFrame() {
    m->held = true;
}

void Engine::releaseFirstFrame() {
    m->held = false;
    m->scheduleFrame();
}

Task<> Engine::firstFrameShown() const {
    return m->shown.task();
}

void Engine::reloadSystemFonts() {
    // Qt reads the system's fonts anew when a font of the application's own goes.
    const QDir fonts(QStandardPaths::standardLocations(QStandardPaths::FontsLocation).value(0));
    for (const QString& name : fonts.entryList({QStringLiteral("*.ttf")}, QDir::Files)) {
        const int font = QFontDatabase::addApplicationFont(fonts.filePath(name));
        if (font >= 0) {
            QFontDatabase::removeApplicationFont(font);
            return;
        }
    }
}

void Engine::setUncaughtErrorHandler(std::function<void(std::exception_ptr)> handler) {
    m->uncaughtErrorHandler = std::move(handler);
}

const std::function<void(std::exception_ptr)>& Engine::uncaughtErrorHandler() const {
    return m->uncaughtErrorHandler;
}

#ifdef _WIN32
std::optional<LRESULT> Engine::offerWindowMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    for (const auto& [name, registrar] : m->registrars)
        if (const auto& delegate = registrar->topLevelWindowDelegate())
            if (const auto result = delegate(window, message, wparam, lparam))
                return result;
    return std::nullopt;
}
#endif

} // namespace vossik
