// The log of the client: silent until a debug-logging session is open, and encrypted on the disk.
#pragma once

#include "base/async/clock.h"
#include "base/async/notifier.h"
#include "base/async/scoped_task.h"
#include "base/enumeration.h"
#include "base/log_line.h"
#include "base/random.h"

#include <QStringList>
#include <atomic>

namespace vossik {

VOSSIK_ENUMERATION(DebugLogSessionType, localDiagnostic, airportTwoFactor);

class DebugLog {
public:
    struct Session {
        QByteArray key; // lives in memory alone
        DebugLogSessionType type;
        QString token; // what the service granted it with; empty for a local one
        QString file;
        std::chrono::system_clock::time_point expiry;
    };

    DebugLog(Clock& clock, RandomSource& random, QString folder, LogLine print);
    ~DebugLog();

    // Every component's LogLine ends here, from any thread. Never fails; without a session it does nothing.
    // The file gets the lines a moment later.
    void logLine(const QString& message);
    // Ends when the file has all lines until now.
    Task<> written() const { return m_writing; }

    // Replaces any session, once `confirm` still allows it. Fails with a StateError when the expiry has
    // passed.
    void openTwoFactorSession(std::optional<std::chrono::system_clock::time_point> expiry, QString token,
                              std::chrono::milliseconds duration, const std::function<bool()>& confirm);
    void openLocalSession(std::chrono::milliseconds duration);
    void closeSession();
    // For another account or airport: what the former one granted ends.
    void closeTwoFactorSession();

    const std::optional<Session>& session() const { return m_session; }
    // Grows whenever a session opens or ends, so that late results can tell whose they are.
    int sessionCounter() const { return m_sessionCounter; }
    const Notifier<bool>& isEnabled() const { return m_isEnabled; }
    // The log as a screen last showed it.
    Notifier<QString>& shownText() { return m_shownText; }

    // The last lines of the session, at most 192 KiB of the file; empty without one.
    Task<QString> readTail() const;
    void clearLogFile();

    TaskScope& taskScope() { return m_scope; }

private:
    void take(const QString& line);
    ScopedTask write();
    void open(DebugLogSessionType type, const char* fileName, QString token,
              std::chrono::milliseconds duration);
    void forgetSession();

    Clock& m_clock;
    RandomSource& m_random;
    const QString m_folder;
    const LogLine m_print;
    std::optional<Session> m_session;
    int m_sessionCounter = 0;
    Timer m_expiryTimer;
    Notifier<bool> m_isEnabled;
    Notifier<QString> m_shownText;
    std::atomic<bool> m_isOpen = false; // for other threads
    const std::shared_ptr<const void> m_life = std::make_shared<char>();
    QStringList m_unwritten;
    Task<> m_writing;
    TaskScope m_scope;
};

} // namespace vossik
