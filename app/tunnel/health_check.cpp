#include "tunnel/health_check.h"

#include "base/local_listener.h"
#include "foundation/redaction.h"

namespace vossik {

namespace {

using std::chrono::milliseconds;

constexpr milliseconds budget(10'000);
constexpr milliseconds shortestPause(25);
constexpr milliseconds longestPause(500);

QList<int> usable(const QList<int>& ports, const QList<int>& others = {}) {
    QList<int> usable;
    for (const int port : ports)
        if (port >= 1 && port <= 65535 && !usable.contains(port) && !others.contains(port))
            usable += port;
    return usable;
}

QString shown(const QList<int>& ports) {
    QStringList texts;
    for (const int port : ports)
        texts += QString::number(port);
    return u'[' + texts.join(QStringLiteral(", ")) + u']';
}

std::optional<QString> textIn(const std::optional<Json>& status, const char* name) {
    const std::optional<QString> text = status ? readOptionalText(member(*status, name)) : std::nullopt;
    return text != QStringLiteral("null") ? text : std::nullopt;
}

} // namespace

HealthCheck::HealthCheck(Clock& clock, CoreRuntime& core, CoreCapabilities& capabilities, LogLine log)
    : m_clock(clock)
    , m_core(core)
    , m_capabilities(capabilities)
    , m_log(std::move(log)) {}

Task<HealthCheck::Result> HealthCheck::run(QList<int> requiredPorts, QList<int> optionalPorts) {
    const QList<int> required = usable(requiredPorts);
    const QList<int> optional = usable(optionalPorts, required);
    if (required.isEmpty() && optional.isEmpty()) {
        m_log(QStringLiteral("[NativeCore] Health check called with no valid ports — failing fast"));
        co_return Result{};
    }
    const auto begin = m_clock.steady();
    const auto elapsed = [this, begin] {
        return std::chrono::duration_cast<milliseconds>(m_clock.steady() - begin);
    };
    int attempts = 0;
    for (milliseconds pause = shortestPause; elapsed() < budget;
         pause = std::clamp(pause * 2, shortestPause, longestPause)) {
        ++attempts;
        if (m_core.reportsRunning()) {
            if (const std::optional<QString> open = co_await findOpen(required, optional)) {
                m_log(QStringLiteral("[NativeCore] Health check passed on %1 (attempt %2, %3ms, optional=%4)")
                          .arg(*open)
                          .arg(attempts)
                          .arg(elapsed().count())
                          .arg(shown(optional)));
                co_return Result{.isHealthy = true};
            }
        } else if (std::optional<Result> end = giveUp()) {
            co_return *std::move(end);
        }
        const milliseconds left = budget - elapsed();
        if (left <= milliseconds(0))
            break;
        co_await m_clock.sleep(std::min(pause, left));
    }
    m_log(
        QStringLiteral("[NativeCore] Health check FAILED after %1 attempts in %2ms (required=%3 optional=%4)")
            .arg(attempts)
            .arg(elapsed().count())
            .arg(shown(required), shown(optional)));
    co_return Result{};
}

Task<std::optional<QString>> HealthCheck::findOpen(QList<int> required, QList<int> optional) {
    for (const int port : required)
        if (!co_await takesConnections(m_clock, port))
            co_return std::nullopt;
    if (!required.isEmpty())
        co_return QStringLiteral("required ports ") + shown(required);
    for (const int port : optional)
        if (co_await takesConnections(m_clock, port))
            co_return QStringLiteral("optional port %1").arg(port);
    co_return std::nullopt;
}

// A core that does not run and tells why will not run later either.
std::optional<HealthCheck::Result> HealthCheck::giveUp() const {
    const std::optional<Json> status = m_capabilities.runtimeStatus();
    const std::optional<QString> errorClass = textIn(status, "last_error_class");
    const std::optional<QString> runtimeError = textIn(status, "last_error_message");
    const std::optional<QString> coreError = m_core.lastError();
    const bool isFinal = errorClass == QStringLiteral("fatal_config") ||
                         errorClass == QStringLiteral("capability_missing") ||
                         errorClass == QStringLiteral("auth_or_policy");
    if (!isFinal && !runtimeError && !coreError)
        return std::nullopt;
    m_log(QStringLiteral("[NativeCore] Health check aborted early: class=%1 %2%3")
              .arg(errorClass.value_or(QStringLiteral("null")),
                   runtimeError ? QStringLiteral("runtime_error=") + redactSensitiveText(*runtimeError) + u' '
                                : QString(),
                   coreError ? QStringLiteral("ffi_error=") + redactSensitiveText(*coreError) : QString()));
    return Result{.coreError = coreError ? coreError : runtimeError};
}

} // namespace vossik
