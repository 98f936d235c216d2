#include "foundation/debug_log.h"

#include "base/error.h"
#include "foundation/crypto.h"
#include "foundation/encrypted_log.h"

#include <QFile>

namespace vossik {

namespace {

constexpr const char* twoFactorFile = "debug.log.enc";
constexpr const char* localFile = "debug.local.log.enc";

bool isAllowed(const std::function<bool()>& confirm) {
    try {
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
    , m_print(std::move(print)) {}

DebugLog::~DebugLog() {
    forgetSession();
}

void DebugLog::logLine(const QString& message) {
    constexpr qint64 longestFile = 2 << 20;
    if (!m_session)
        return;
    const QString line = timedLine(m_clock.now(), message);
    m_print(line);
    appendToLog(m_session->file, longestFile,
                sealRecord(m_session->key, m_random.bytes(gcmNonceSize), line.toUtf8()));
}

void DebugLog::openTwoFactorSession(std::optional<std::chrono::system_clock::time_point> expiry,
                                    QString token, std::chrono::milliseconds duration,
                                    const std::function<bool()>& confirm) {
    if (!isAllowed(confirm))
        return;
    if (expiry) {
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
    m_session = {.key = m_random.bytes(aesKeySize),
                 .type = type,
                 .token = std::move(token),
                 .file = m_folder + u'/' + QString::fromLatin1(fileName),
                 .expiry = m_clock.now() + duration};
    ++m_sessionCounter;
    // Nobody has the key of what an earlier session wrote.
    clearLogFile();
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
    m_expiryTimer.cancel();
    if (!m_session)
        return;
    wipe(m_session->key);
    m_session.reset();
    ++m_sessionCounter;
    m_shownText.set({});
}

void DebugLog::clearLogFile() {
    QFile file(m_session ? m_session->file : m_folder + u'/' + QString::fromLatin1(twoFactorFile));
    if (file.exists() && file.open(QIODevice::WriteOnly | QIODevice::Truncate))
        file.close();
}

} // namespace vossik
