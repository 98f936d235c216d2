// A computer whose proxy settings the client changes, with its preferences file, for as many runs of the
// client as a test needs.
#pragma once

#include "base/files.h"
#include "system_proxy/system_proxy.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_command_runner.h"
#include "tests/support/fake_windows_settings.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vossik {

class ProxiedComputer {
public:
    using Config = WinInetConnectionConfig;

    // In memory where that can be had, since thousands of writes are flushed.
    QTemporaryDir folder{
        (QDir(QStringLiteral("/dev/shm")).exists() ? QStringLiteral("/dev/shm") : QDir::tempPath()) +
        QStringLiteral("/proxied-XXXXXX")};
    FakeClock clock;
    FakeWindowsSettings windows;
    FakeCommandRunner commands;
    QStringList log;

    QString preferencesPath() const { return folder.filePath(QStringLiteral("preferences.json")); }
    QString recordCopyPath() const { return folder.filePath(QStringLiteral("proxy.json")); }

    // Of the client; empty where there is none.
    struct Files {
        QByteArray preferences;
        QByteArray recordCopy;
    };
    Files files() const {
        const auto content = [](const QString& path) {
            return QFile::exists(path) ? readFile(path) : QByteArray();
        };
        return {content(preferencesPath()), content(recordCopyPath())};
    }
    void setFiles(const Files& files) const {
        for (const auto& [path, content] :
             {std::pair(preferencesPath(), files.preferences), {recordCopyPath(), files.recordCopy}}) {
            if (content.isEmpty())
                QFile::remove(path);
            else
                writeFileDurably(path, content);
        }
    }

    // One run of the client.
    struct Run {
        explicit Run(ProxiedComputer& computer, bool isWindows = true)
            : preferences(computer.preferencesPath(), [&](const QString& line) { computer.log += line; })
            , proxy({.windows = isWindows ? &computer.windows : nullptr,
                     .commands = computer.commands,
                     .preferences = preferences,
                     .recordCopyPath = computer.recordCopyPath(),
                     .clock = computer.clock,
                     .apiUrls = [] { return QStringList{QStringLiteral("https://api.example.test")}; },
                     .log = [&](const QString& line) { computer.log += line; },
                     .print = [](const QString&) {},
                     .journal = [&](const QString&, const QString& line) { computer.log += line; }}) {}
        PreferencesStore preferences;
        SystemProxy proxy;
    };

    // Waits for the task, letting time pass. Gives the text of its failure, empty when there was none.
    template <class T>
    QString failureOf(Task<T> task) {
        while (!task.isFinished()) {
            settle();
            clock.advance(std::chrono::milliseconds(120));
        }
        try {
            std::move(task).result();
        } catch (const Error& error) {
            return error.text();
        }
        return {};
    }

    bool hasLogged(const char* text) const { return log.join(u'\n').contains(QLatin1StringView(text)); }
};

inline bool isProxyOn(const RegistryValues& values) {
    return values[InternetSetting::ProxyEnable].asNumber() == 1;
}

} // namespace vossik
