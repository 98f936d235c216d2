#include "base/async/task_life.h"
#include "base/files.h"
#include "engine/application.h"
#include "shell/startup.h"

#include <QCoreApplication>
#include <QStandardPaths>

namespace vossik {

namespace {

class Client final : public Application {
public:
    Client(Engine& engine, const Plugins& plugins, const std::vector<std::string>& arguments)
        : m_services(placeOf(arguments), plugins, m_clock, m_random, print)
        , m_startup(engine, m_services) {
        m_startup.run();
    }

private:
    static ClientPlace placeOf([[maybe_unused]] const std::vector<std::string>& arguments) {
        ClientPlace place{.programFolder = QCoreApplication::applicationDirPath(),
                          .supportFolder = QStandardPaths::writableLocation(QStandardPaths::AppDataLocation)};
#ifdef VOSSIK_DEVELOPMENT
        // "--service-root=FILE": the root that the certificate of a service on this machine stands on.
        constexpr std::string_view option = "--service-root=";
        for (const std::string& argument : arguments)
            if (argument.starts_with(option))
                place.serviceRoot = readFile(QString::fromStdString(argument.substr(option.size())));
#endif
        return place;
    }

    // The console is for developers alone.
    static void print([[maybe_unused]] const QString& line) {
#ifdef VOSSIK_DEVELOPMENT
        qInfo().noquote() << line;
#endif
    }

    const TaskLife m_life;
    SystemClock m_clock;
    SecureRandom m_random;
    ClientServices m_services;
    Startup m_startup;
};

} // namespace

} // namespace vossik

extern "C" vossik::Application* vossikMain(vossik::Engine& engine, const vossik::Plugins& plugins,
                                           const std::vector<std::string>& arguments) {
    return new vossik::Client(engine, plugins, arguments);
}
