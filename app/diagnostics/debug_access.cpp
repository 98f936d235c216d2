#include "diagnostics/debug_access.h"

#include "base/error.h"
#include "base/regex.h"
#include "base/text.h"

namespace vossik {

// The token begins with the second since 1970 at which it expires; all else is the service's business. None
// for what is no token.
static std::optional<std::chrono::system_clock::time_point> expiryOf(const QString& token) {
    static const QRegularExpression form = regex(u"^(\\d+)\\.[0-9a-fA-F]+\\.[0-9a-fA-F]+$");
    const qint64 seconds = form.match(token).captured(1).toLongLong();
    if (seconds <= 0)
        return std::nullopt;
    return std::chrono::system_clock::time_point(std::chrono::seconds(seconds));
}

Task<std::optional<DebugAccessGrant>> verifyDebugCode(ServiceCalls& service, RequestScope scope,
                                                      QString code) {
    if (code.size() != 6)
        throw ArgumentError(QStringLiteral("code is required"));
    const Json answer = co_await service.request(QStringLiteral("airport.2fa_verify"), {{"code", code}});
    scope.ensureCurrent();
    const Json* duration = member(answer, "expires_in");
    const QString token = textOf(member(answer, "debug_token")).value_or(QString());
    const qint64 seconds = duration ? textForm(*duration).toLongLong() : 0;
    if (boolOf(member(answer, "valid")) != true || !expiryOf(token) || seconds <= 0)
        co_return std::nullopt;
    co_return DebugAccessGrant{scope, token, std::chrono::seconds(seconds)};
}

void openDebugLog(DebugLog& log, const Clock& clock, const DebugAccessGrant& grant) {
    if (!grant.scope.isCurrent())
        throw StateError(QStringLiteral("debug grant scope changed; retry 2FA"));
    const auto expiry = expiryOf(grant.token);
    if (!expiry || *expiry <= clock.now())
        throw StateError(QStringLiteral("debug token expired before enable (clock skew or delayed dialog)"));
    log.openTwoFactorSession(expiry, grant.token, grant.duration, [] { return true; });
}

} // namespace vossik
