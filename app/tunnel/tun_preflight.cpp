#include "tunnel/tun_preflight.h"

#include "base/async/flow.h"
#include "base/async/worker.h"
#include "foundation/failures.h"
#include "foundation/redaction.h"

#include <QFileInfo>
#include <QRegularExpression>

namespace vossik {

namespace {

using namespace std::chrono_literals;

QString quoted(const QString& argument) {
    static const QRegularExpression special(QStringLiteral("[\\s\"\\\\]"));
    if (argument.isEmpty())
        return QStringLiteral("\"\"");
    if (!special.match(argument).hasMatch())
        return argument;
    QString text(u'"');
    int backslashes = 0;
    for (const QChar character : argument) {
        if (character == u'\\') {
            ++backslashes;
            continue;
        }
        // Only before a quote does a backslash stand for anything but itself.
        text += QString(character == u'"' ? 2 * backslashes + 1 : backslashes, u'\\') + character;
        backslashes = 0;
    }
    return text + QString(2 * backslashes, u'\\') + u'"';
}

} // namespace

QString quoteWindowsArguments(const QStringList& arguments) {
    QStringList parts;
    for (const QString& argument : arguments)
        parts += quoted(argument);
    return parts.join(u' ');
}

TunPreflight::TunPreflight(Services services)
    : m_services(std::move(services)) {}

WindowsTunPreflightStatus TunPreflight::readiness() const {
    using enum WindowsTunPreflightStatus;
    TunPlatform& platform = m_services.platform;
    if (m_services.tunnelMode() != TunnelMode::tun)
        return notApplicable;
    if (platform.isArm64())
        return arm64Unsupported;
    if (!platform.isAdministrator())
        return needsAdmin;
    return platform.isDriverRegistered() ? ready : wintunDriverMissing;
}

Task<> TunPreflight::run() {
    TunPlatform& platform = m_services.platform;
    if (platform.isArm64())
        throw WindowsTunArm64UnsupportedException();
    if (!platform.isAdministrator())
        throw WindowsTunRequiresAdminException();
    if (platform.isDriverRegistered())
        co_return;
    log(QStringLiteral("Wintun driver service not registered in SCM; invoking bundled pre-installer"));
    const int result = co_await runInstaller();
    if (result == 0)
        log(QStringLiteral("Wintun pre-installer succeeded (exit=0)"));
    else
        log(QStringLiteral(
                "Wintun pre-installer returned non-zero exit=%1; falling through to legacy runtime "
                "install path")
                .arg(result));
}

Task<int> TunPreflight::runInstaller() const {
    const QString installer =
        QFileInfo(m_services.program).absolutePath() + QStringLiteral("/wintun_installer.exe");
    if (!QFileInfo::exists(installer))
        co_return -1;
    const Task<CommandResult> run = m_services.commands.runChildProcess(
        {.program = installer, .arguments = {}, .label = {}, .timeLimit = 60s, .environment = {}});
    run.ignoreFailure();
    // It may hang in the driver, where nothing ends it.
    if (!co_await LimitedAwaiter(m_services.clock, run, 61s))
        co_return -2;
    try {
        co_return (co_await run).exitCode;
    } catch (const CommandFailure&) {
        co_return -2;
    }
}

Task<ElevatedRestart> TunPreflight::restartElevated(std::function<Task<bool>()> quit) {
    return m_restart.run([this, quit = std::move(quit)] { return restart(quit); });
}

Task<ElevatedRestart> TunPreflight::restart(std::function<Task<bool>()> quit) {
    const QString arguments = quoteWindowsArguments(m_services.arguments);
    log(QStringLiteral("Triggering UAC self-restart: %1 (args=%2)")
            .arg(m_services.program,
                 arguments.isEmpty() ? QStringLiteral("<none>") : redactSensitiveText(arguments)));
    // It returns when the user has answered.
    ElevatedRestart result =
        co_await onWorker([platform = &m_services.platform, program = m_services.program, arguments] {
            return platform->startElevated(program, arguments);
        });
    if (result == ElevatedRestart::spawned) {
        log(QStringLiteral(
            "Elevated instance spawned; delaying 250ms before exit to narrow mutex race window"));
        co_await m_services.clock.sleep(250ms);
        log(QStringLiteral("Exiting current process now"));
        if (co_await quit())
            co_return result;
        result = ElevatedRestart::failed;
    }
    m_services.platform.stay();
    co_return result;
}

} // namespace vossik
