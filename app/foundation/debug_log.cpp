/*
 * Keeps a debug log for as long as a session lasts. logLine brings a line to the event-loop
 * thread, take prints and queues it, and write seals the queue in batches on a worker and appends
 * them to the session's file. open makes a new key, empties the file and sets the timer that ends
 * the session; forgetSession wipes the key and drops what is still queued. m_isOpen lets logLine
 * give up early on other threads, while take relies on m_session.
 */
#include "foundation/debug_log.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "foundation/crypto.h"
#include "foundation/encrypted_log.h"

#include <QFile>

namespace vossik {

namespace {

constexpr const char* twoFactorFile = "debug.log.enc";
constexpr const char* localFile = "debug.local.log.enc";

Task<> nothingToWrite() {
    co_return;
}

bool isAllowed(const std::function<bool()>& confirm) {
    try {
        // An empty function counts as a refusal too, since calling it throws
        // std::bad_function_call.
        return confirm();
    } catch (const std::exception&) {
        return false;
    }
}

} // namespace

DebugLog::DebugLog(Clock& clock, RandomSource& random, QString folder, LogLine print)
    : m_clock(clock)
    , m_random(random)
    , m_folder(std::move(folder))
    , m_print(std::move(print))
    , m_writing(nothingToWrite()) {}

DebugLog::~DebugLog() {
    forgetSession();
}

void DebugLog::logLine(const QString& message) {
    if (!m_isOpen)
        return;
    const QString line = timedLine(m_clock.now(), message);
    if (isEventLoopThread()) {
        take(line);
        return;
    }
    // The posted call may run after the log is gone, so it holds a weak pointer to m_life, which
    // expires with the log.
    post([this, life = std::weak_ptr(m_life), line] {
        if (!life.expired())
            take(line);
    });
}

void DebugLog::take(const QString& line) {
    // The session may have ended between logLine's check and a posted call.
    if (!m_session)
        return;
    m_print(line);
    m_unwritten += line;
    // One writer at a time: a running one finds the new line in its next round. The constructor's
    // empty task lets this test work before the first line.
    if (m_writing.isFinished())
        m_writing = write();
}

// The lines that come while a worker writes are its next batch.
ScopedTask DebugLog::write() {
    constexpr qint64 longestFile = 2 << 20;
    while (m_session && !m_unwritten.isEmpty()) {
        // A copy of its own, which the end of the session does not wipe under the worker's hands.
        QByteArray key(m_session->key.constData(), m_session->key.size());
        // Drawn before the capture below empties m_unwritten, so the count fits. Three lines take
        // 36 bytes, and the third uses bytes 24 to 35.
        const QByteArray nonces = m_random.bytes(gcmNonceSize * m_unwritten.size());
        co_await onWorker([key = std::move(key), nonces, file = m_session->file,
                           lines = std::exchange(m_unwritten, {})]() mutable {
            QByteArrayList records;
            for (const QString& line : lines)
                records += sealRecord(
                    key, QByteArrayView(nonces).sliced(gcmNonceSize * records.size(), gcmNonceSize),
                    line.toUtf8());
            wipe(key);
            appendToLog(file, longestFile, records.join('\n'));
        });
    }
}

void DebugLog::openTwoFactorSession(std::optional<std::chrono::system_clock::time_point> expiry,
                                    QString token, std::chrono::milliseconds duration,
                                    const std::function<bool()>& confirm) {
    if (!isAllowed(confirm))
        return;
    if (expiry) {
        // Rounded down, so that the session does not outlast the token: 900 microseconds left
        // become 0 and are refused. An earlier session stays open then.
        const auto left = std::chrono::floor<std::chrono::milliseconds>(*expiry - m_clock.now());
        if (left.count() <= 0)
            throw StateError(QStringLiteral("debug token expired before logging enable"));
        duration = std::min(duration, left);
    }
    open(DebugLogSessionType::airportTwoFactor, twoFactorFile, std::move(token), duration);
}

void DebugLog::openLocalSession(std::chrono::milliseconds duration) {
    open(DebugLogSessionType::localDiagnostic, localFile, {}, duration);
}

void DebugLog::open(DebugLogSessionType type, const char* fileName, QString token,
                    std::chrono::milliseconds duration) {
    forgetSession();
    // Set before clearLogFile, which takes the path from the session.
    m_session = {.key = m_random.bytes(aesKeySize),
                 .type = type,
                 .token = std::move(token),
                 .file = m_folder + u'/' + QString::fromLatin1(fileName),
                 .expiry = m_clock.now() + duration};
    ++m_sessionCounter;
    // Nobody has the key of what an earlier session wrote.
    clearLogFile();
    // Must precede logLine, which would drop the first line otherwise.
    m_isOpen = true;
    m_expiryTimer = m_clock.after(duration, [this] { closeSession(); });
    logLine(QStringLiteral("[SecureLogger] Encrypted debug logging enabled until ") +
            utcDateTime(m_session->expiry).toLocalTime().toString(Qt::ISODateWithMs));
    m_isEnabled.set(true);
}

void DebugLog::closeSession() {
    forgetSession();
    m_isEnabled.set(false);
}

void DebugLog::closeTwoFactorSession() {
    if (m_session && m_session->type == DebugLogSessionType::airportTwoFactor)
        closeSession();
}

void DebugLog::forgetSession() {
    // Without this the timer of a replaced session would close its successor.
    m_expiryTimer.cancel();
    m_isOpen = false;
    m_unwritten.clear();
    if (!m_session)
        return;
    // Wiped first, as reset would merely free the memory.
    wipe(m_session->key);
    m_session.reset();
    ++m_sessionCounter;
    m_shownText.set({});
}

Task<QString> DebugLog::readTail() const {
    if (!m_session)
        co_return QString();
    // A copy of its own, which the end of the session does not wipe under the worker's hands.
    QByteArray key(m_session->key.constData(), m_session->key.size());
    // Lines still queued are missing here; whoever needs them awaits written() first.
    co_return co_await onWorker([key = std::move(key), file = m_session->file]() mutable {
        const QString lines = readLogTail(file, key, 192 << 10);
        wipe(key);
        return lines;
    });
}

void DebugLog::clearLogFile() {
    m_unwritten.clear();
    // Without a session this empties the two-factor file and leaves the local one alone.
    QFile file(m_session ? m_session->file : m_folder + u'/' + QString::fromLatin1(twoFactorFile));
    if (file.exists() && file.open(QIODevice::WriteOnly | QIODevice::Truncate))
        file.close();
}

} // namespace vossik
