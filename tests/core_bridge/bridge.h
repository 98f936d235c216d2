// The bindings with a stand-in library loaded, each with a data folder of its own.
#pragma once

#include "core_bridge/rust_ffi_bindings.h"
#include "tests/support/async.h"
#include "tests/support/fake_command_runner.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vossik {

// The variants of the stand-in are named after what they lack or do wrong.
class Bridge {
public:
    explicit Bridge(const char* library = VLKCORE_full, QString signerThumbprint = {})
        : bindings({QFileInfo(QString::fromUtf8(library)).path(), {}, signerThumbprint}, runner, log()) {}
    ~Bridge() {
        if (!bindings.isLoaded())
            return;
        control(Json::object());
        await(bindings.stop());
        if (bindings.functions().vlk_cored_stop)
            bindings.functions().vlk_cored_stop();
        settle();
    }

    LogLine log() {
        return [this](const QString& line) { lines += line; };
    }
    qsizetype count(const char* part) const { return lines.filter(QString::fromUtf8(part)).size(); }
    bool hasLine(const char* line) const { return lines.contains(QString::fromUtf8(line)); }

    // Loads the library and gives the core its data folder.
    void load() {
        ASSERT_TRUE(await(bindings.initialize())) << lines.join(u'\n').toStdString();
        control(Json::object());
        ASSERT_EQ(await(bindings.init(dataFolder())), 0);
        m_earlierCalls = report()["calls"];
    }
    QString dataFolder() const { return m_folder.path(); }

    // Scripts the stand-in's faults.
    void control(const Json& script) const {
        const QString path = dataFolder() + QStringLiteral("/standin-control.json");
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(jsonBytes(script));
    }
    void answer(const char* function, const Json& result) const {
        control({{"calls", {{function, {{"result", result}}}}}});
    }
    // How the stand-in was called: {"texts": {"open", "released_wrongly"}, "calls": {name: count}}.
    Json report() const {
        const CoreLibrary library(bindings.libraryPath());
        return parseJsonOrThrow(*takeBytes(library.get<char*()>({"vlk_standin_report"})(),
                                           library.get<void(char*)>({"vlk_frs"})));
    }
    // Since load()
    int calls(const char* function) const {
        return report()["calls"].value(function, 0) - m_earlierCalls.value(function, 0);
    }

    static QString configuration() {
        return QStringLiteral(R"({"L":{"lv":"info"},
            "I":[{"t":"b1","p":0,"l":"127.0.0.1","c":"mixed","s":{"au":"noauth","u":true}}],
            "O":[{"c":"a3","s":{"sv":[{"a":"127.0.0.1","p":443,"pw":"p"}]},"t":"p0"},
                 {"c":"b3","t":"d0","s":{"ds":"ui"}},{"c":"b4","t":"x0"}],
            "R":{"ds":"as","rl":[]},"observability":{"connection_session_id":"session-0"}})");
    }

    FakeCommandRunner runner;
    QStringList lines;
    RustFfiBindings bindings;

private:
    QTemporaryDir m_folder;
    Json m_earlierCalls = Json::object();
};

} // namespace vossik
