// Writes down what reaches it from the runner, one line each, in the file that its first argument names. The
// other arguments say what it does with the window: "get" and "set" its bounds, "show", "hide" or "maximize"
// it, "ask" the user for a file before it, open its "menu". For "plugins" it tells where Qt looks for them.
#include "engine/application.h"
#include "base/async/clock.h"
#include "engine/engine.h"
#include "engine/method_channel.h"
#include "engine/plugins/deep_links.h"
#include "engine/plugins/file_selection.h"
#include "engine/plugins/window_manager.h"
#include <QFile>
#include <deque>

namespace vossik {
namespace {

QString asText(const Value& value) {
    if (const auto* yes = std::get_if<bool>(&value))
        return *yes ? QStringLiteral("true") : QStringLiteral("false");
    if (const auto* number = std::get_if<double>(&value))
        return QString::number(*number);
    QStringList entries;
    if (const auto* map = std::get_if<ValueMap>(&value))
        for (const auto& [key, entry] : *map)
            entries += QString::fromStdString(key) + u'=' + asText(entry);
    return entries.join(u' ');
}

class RunnerTestApplication final : public Application {
public:
    RunnerTestApplication(Engine& engine, const Plugins& plugins, const std::vector<std::string>& arguments)
        : m_report(QString::fromStdString(arguments.at(0)))
        , m_window(plugins.windowManager)
        , m_files(plugins.fileSelection)
        , m_geometry(engine.messenger(), "com.tolvenarx.app/windows_window_geometry")
        , m_power(engine.messenger(), "com.tolvenarx.app/desktop_power")
        , m_links(plugins.deepLinks.links.listen([this](const QString& link) { write(link); })) {
        m_report.open(QFile::WriteOnly | QFile::Append);
        m_power.setMethodCallHandler(
            [this](const MethodCall& call, MethodResult&) { write(QString::fromStdString(call.method)); });
        m_window.ensureInitialized();
        QStringList received;
        for (const std::string& argument : arguments)
            received += u'"' + QString::fromStdString(argument) + u'"';
        write(received.mid(1).join(u' '));
        m_steps.assign(arguments.begin() + 1, arguments.end());
        m_window.quit = [this] {
            write(QStringLiteral("quit"));
            m_closing = m_clock.every(std::chrono::milliseconds(100), [this] { m_window.close(); });
            return m_clock.sleep(std::chrono::milliseconds(300));
        };
        takeNextStep();
    }

private:
    void takeNextStep() {
        while (!m_steps.empty()) {
            const std::string step = m_steps.front();
            m_steps.pop_front();
            if (step == "show")
                m_window.show();
            if (step == "hide")
                m_window.hide();
            if (step == "maximize")
                m_window.maximize();
            if (step == "menu")
                m_window.showMenu();
            if (step == "plugins")
                write(QCoreApplication::libraryPaths().join(u' '));
            if (step == "ask")
                m_files.chooseFile({}).detach();
            if (step == "get")
                return call("getPhysicalWindowBounds");
            if (step == "set")
                return call("setPhysicalWindowBounds",
                            ValueMap{{"x", 100.0}, {"y", 100.0}, {"width", 400.0}, {"height", 300.0}});
        }
    }

    void call(const char* method, Value arguments = {}) {
        m_geometry.invokeMethod(method, std::move(arguments), [this](const MethodReply& reply) {
            const auto* value = std::get_if<Value>(&reply);
            write(value ? asText(*value) : QStringLiteral("no success"));
            takeNextStep();
        });
    }

    void write(const QString& line) {
        m_report.write(line.toUtf8() + '\n');
        m_report.flush();
    }

    QFile m_report;
    WindowManager& m_window;
    FileSelection& m_files;
    MethodChannel m_geometry;
    MethodChannel m_power;
    Subscription m_links;
    std::deque<std::string> m_steps;
    SystemClock m_clock;
    Timer m_closing;
};

} // namespace
} // namespace vossik

extern "C" Q_DECL_EXPORT vossik::Application* vossikMain(vossik::Engine& engine,
                                                         const vossik::Plugins& plugins,
                                                         const std::vector<std::string>& arguments) {
    return new vossik::RunnerTestApplication(engine, plugins, arguments);
}
