#include "diagnostics/debug_access.h"

#include "base/regex.h"
#include "base/text.h"
#include "foundation/failures.h"

namespace vossik {

using namespace std::chrono_literals;

namespace {

// The token begins with the second since 1970 at which it expires; all else is the service's business. None
// for what is no token.
std::optional<std::chrono::system_clock::time_point> debugTokenExpiry(const QString& token) {
    static const QRegularExpression form = regex(u"^(\\d+)\\.[0-9a-fA-F]+\\.[0-9a-fA-F]+$");
    const qint64 seconds = form.match(token).captured(1).toLongLong();
    if (seconds <= 0)
        return std::nullopt;
    return std::chrono::system_clock::time_point(std::chrono::seconds(seconds));
}

void ensureUsable(const DebugAccessGrant& grant, const Clock& clock, const char* textWhenExpired) {
    if (!grant.scope.isCurrent())
        throw StateError(QStringLiteral("debug grant scope changed; retry 2FA"));
    const auto expiry = debugTokenExpiry(grant.token);
    if (!expiry || *expiry <= clock.now())
        throw StateError(QString::fromLatin1(textWhenExpired));
}

bool isTokenRefused(const EncryptedHttpException& refusal) {
    return refusal.code() == 4003;
}

} // namespace

Task<std::optional<DebugAccessGrant>> DebugAccess::verifyDebugCode(QString code) {
    if (code.size() != 6)
        throw ArgumentError(QStringLiteral("code is required"));
    const RequestScope scope(m_services.session, m_services.airport);
    const Json answer =
        co_await m_services.calls.request(QStringLiteral("airport.2fa_verify"), {{"code", code}});
    scope.ensureCurrent();
    const Json* duration = member(answer, "expires_in");
    const QString token = textOf(member(answer, "debug_token")).value_or(QString());
    const qint64 seconds = duration ? textForm(*duration).toLongLong() : 0;
    if (boolOf(member(answer, "valid")) != true || !debugTokenExpiry(token) || seconds <= 0)
        co_return std::nullopt;
    co_return DebugAccessGrant{scope, token, std::chrono::seconds(seconds)};
}

Task<> DebugAccess::enableDebugMode(DebugAccessGrant grant) {
    ensureUsable(grant, m_services.clock, "debug token expired before enable (clock skew or delayed dialog)");
    if (m_services.isLegacy) {
        co_await enableServiceLog(grant);
        ensureUsable(grant, m_services.clock, "debug token expired before local logging enable");
    }
    m_services.log.openTwoFactorSession(debugTokenExpiry(grant.token), grant.token, grant.duration,
                                        [] { return true; });
}

Task<> DebugAccess::enableServiceLog(DebugAccessGrant grant) {
    try {
        co_await callDebugLogAction("enable", grant.token);
        co_return;
    } catch (const EncryptedHttpException& refusal) {
        if (!isTokenRefused(refusal))
            throw;
    }
    // What has just granted the token may know it before the rest of the service does.
    co_await m_services.clock.sleep(250ms);
    grant.scope.ensureCurrent();
    co_await callDebugLogAction("enable", grant.token);
}

void DebugAccess::disableDebugMode() {
    const QString token = m_services.log.session() ? m_services.log.session()->token : QString();
    m_services.log.closeSession();
    if (m_services.isLegacy && !token.isEmpty())
        callDebugLogAction("disable", token).ignoreFailure();
}

Task<ServiceLog> DebugAccess::readServiceLog() {
    const int session = m_services.log.sessionCounter();
    if (!m_services.isLegacy || !m_services.log.session() || m_services.log.session()->token.isEmpty())
        co_return ServiceLog();
    ServiceLog log;
    try {
        const Json answer = co_await callDebugLogAction("tail", m_services.log.session()->token);
        QStringList lines;
        if (const Json* told = member(answer, "logs"); told && told->is_array())
            for (const Json& line : *told)
                lines += textForm(line);
        log.lines = lines.join(u'\n');
        log.message = textOf(member(answer, "message")).value_or(QString());
    } catch (const EncryptedHttpException& refusal) {
        if (!isTokenRefused(refusal))
            throw;
        if (session == m_services.log.sessionCounter()) {
            m_services.log.closeSession();
            log.refusal = std::current_exception();
        }
    }
    co_return log;
}

Task<Json> DebugAccess::callDebugLogAction(const char* action, QString token) {
    return m_services.calls.request(QStringLiteral("debug.log"),
                                    {{"debug_token", token}, {"action", action}});
}

} // namespace vossik
