#include "tunnel/startup_recovery.h"

#include "base/text.h"
#include "tunnel/core_answer.h"

namespace vossik {

StartupRecovery::StartupRecovery(Services services)
    : m_services(std::move(services)) {}

QString pendingTunReconnectKey() {
    return QStringLiteral("rust_core_pending_tun_reconnect_v1");
}

Task<> StartupRecovery::recoverDesktopNetwork() {
    const TunnelSurroundings& around = m_services.around;
    std::exception_ptr failure;
    // Where a clean-up looks too, should this one fail.
    m_services.control.change([&around](ConnectionState& state) {
        state.httpPort = around.settings.current().localHttpPort;
        state.socksPort = around.settings.current().localSocksPort;
    });
    try {
        co_await sweepRoutes();
        const ConnectionState& state = m_services.control.state();
        if (co_await around.systemProxy.recover({.http = state.httpPort, .socks = state.socksPort}))
            log(QStringLiteral("Recovering desktop proxy state from previous session"));
        m_services.control.change([&around](ConnectionState& state) {
            state.lastErrorMessage.reset();
            state.lostProxyEntries = around.systemProxy.takeLostEntries();
        });
        co_return;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    const bool isMacTun = errorText(failure).toLower().contains(
        QStringLiteral("macos tun route/dns cleanup was not confirmed"));
    m_services.control.proxyPort = m_services.control.state().httpPort;
    m_services.control.set(&ConnectionState::lastErrorMessage,
                           isMacTun ? QStringLiteral("Stale macOS TUN route/DNS cleanup was not confirmed")
                                    : proxyNotRestoredText());
    m_services.cleanup.schedule();
    log(QStringLiteral("Desktop network recovery failed; recovery state retained for retry: ") +
        errorText(failure));
    std::rethrow_exception(failure);
}

// The user gets his proxy settings back whatever becomes of it.
Task<> StartupRecovery::sweepRoutes() {
    const TunnelSurroundings& around = m_services.around;
    try {
        co_await around.core.initialize(); // only a loaded library can sweep
        const int routes =
            co_await answerWithin(longestCoreChange, around.clock, around.core.recoverOrphanedNativeTun());
        if (routes > 0)
            log(QStringLiteral("Recovered %1 stale native-TUN route(s) from a previous unclean exit")
                    .arg(routes));
        else if (routes == -1)
            log(QStringLiteral("Native-TUN orphan sweep failed inside the core: ") +
                m_services.core.lastError().value_or(QStringLiteral("no detail")));
    } catch (const std::exception&) {
        log(QStringLiteral("Native-TUN orphan sweep failed: ") + errorText(std::current_exception()));
    }
}

Task<std::optional<Json>> StartupRecovery::takePendingTunReconnect(std::function<bool()> isWelcome) {
    PreferencesStore& preferences = m_services.around.preferences;
    co_await preferences.open();
    if (!isWelcome())
        co_return std::nullopt;
    const Json* stored = preferences.value(pendingTunReconnectKey());
    if (!stored)
        co_return std::nullopt;
    const std::optional<Json> record = readPending(textOf(stored).value_or(QString()));
    // It may not come again, so the disk has to have forgotten it.
    if (!co_await preferences.remove(pendingTunReconnectKey()))
        co_return std::nullopt;
    co_return record;
}

std::optional<Json> StartupRecovery::readPending(const QString& text) const {
    const std::optional<Json> record = parseJson(text);
    if (!record || !record->is_object()) {
        log(QStringLiteral("Failed to parse pending TUN reconnect request: no JSON object"));
        return std::nullopt;
    }
    using std::chrono::milliseconds;
    const auto now =
        std::chrono::duration_cast<milliseconds>(m_services.around.clock.now().time_since_epoch());
    if (const auto created = asInt(member(*record, "createdAt"));
        created && now.count() - *created > milliseconds(std::chrono::minutes(5)).count()) {
        log(QStringLiteral("Ignoring stale pending TUN reconnect request older than 5 minutes"));
        return std::nullopt;
    }
    const QString airport = readOptionalText(member(*record, "airportId")).value_or(QString());
    if (!airport.isEmpty() && airport != m_services.around.airport.effectiveAirportId()) {
        log(QStringLiteral("Ignoring pending TUN reconnect for different airport: ") + airport);
        return std::nullopt;
    }
    return record;
}

} // namespace vossik
