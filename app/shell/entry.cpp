#include "base/async/task_life.h"
#include "base/files.h"
#include "engine/application.h"
#include "engine/engine.h"
#include "engine/plugins/window_manager.h"
#include "engine/view.h"
#include "foundation/product_settings.h"
#include "shell/folder_lock.h"
#include "shell/startup.h"
#include "ui/home/startup_issue_screen.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QPointer>
#include <QStandardPaths>
#include <QVBoxLayout>

namespace vossik {

namespace {

class Client final : public Application {
public:
    Client(Engine& engine, const Plugins& plugins, const std::vector<std::string>& arguments)
        : m_engine(engine)
        , m_plugins(plugins)
        , m_place(placeOf(arguments))
        , m_folder(m_place.supportFolder) {
        start();
    }

private:
    // Two clients on the same files would undo each other's changes.
    void start() {
        delete std::exchange(m_notice, nullptr);
        if (const std::optional<StartupIssue> issue = m_folder.lock()) {
            m_notice = new StartupIssueScreen(*issue, [this] {
                QMetaObject::invokeMethod(m_notice, [this] { start(); }, Qt::QueuedConnection);
            });
            auto* layout = m_engine.view().root().layout();
            if (!layout) {
                layout = new QVBoxLayout(&m_engine.view().root());
                layout->setContentsMargins({});
            }
            layout->addWidget(m_notice);
            m_engine.afterNextFrame([this] { showWindow().detach(); });
            return;
        }
        delete m_engine.view().root().layout();
        m_services.emplace(m_place, m_plugins, m_clock, m_random, print);
        m_startup.emplace(m_engine, *m_services);
        m_startup->run();
    }

    static ClientPlace placeOf([[maybe_unused]] const std::vector<std::string>& arguments) {
        // Qt names the last folder after the program.
        const QFileInfo ofProgram(QStandardPaths::writableLocation(QStandardPaths::AppDataLocation));
        ClientPlace place{.programFolder = QCoreApplication::applicationDirPath(),
                          .supportFolder = ofProgram.path() + u'/' + product::dataFolder.toString()};
#ifdef VOSSIK_DEVELOPMENT
        // "--service-root=FILE": the root that the certificate of a service on this machine stands on.
        // "--transport-mode=legacy": that service does not speak the new contract yet.
        constexpr std::string_view root = "--service-root=";
        constexpr std::string_view mode = "--transport-mode=";
        for (const std::string& argument : arguments) {
            if (argument.starts_with(root))
                place.serviceRoot = readFile(QString::fromStdString(argument.substr(root.size())));
            else if (argument.starts_with(mode))
                place.transportMode = transportModeOf(QString::fromStdString(argument.substr(mode.size())));
        }
#endif
        return place;
    }

    // The console is for developers alone.
    static void print([[maybe_unused]] const QString& line) {
#ifdef VOSSIK_DEVELOPMENT
        qInfo().noquote() << line;
#endif
    }

    Task<> showWindow() {
        m_plugins.windowManager.ensureInitialized();
        co_await m_plugins.windowManager.waitUntilReadyToShow({.size = {1000, 720},
                                                               .minimumSize = {800, 600},
                                                               .center = true,
                                                               .title = QStringLiteral("vossik")});
        m_plugins.windowManager.show();
    }

    Engine& m_engine;
    const Plugins m_plugins;
    const ClientPlace m_place;
    FolderLock m_folder;
    QPointer<QWidget> m_notice;
    const TaskLife m_life;
    SystemClock m_clock;
    SecureRandom m_random;
    std::optional<ClientServices> m_services;
    std::optional<Startup> m_startup;
};

} // namespace

} // namespace vossik

// Windows exports everything from a library that names nothing.
extern "C" Q_DECL_EXPORT vossik::Application* vossikMain(vossik::Engine& engine,
                                                         const vossik::Plugins& plugins,
                                                         const std::vector<std::string>& arguments) {
    return new vossik::Client(engine, plugins, arguments);
}
