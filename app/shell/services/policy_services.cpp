/*
 * Applies what the service has decided about the signed-in account. follow() first enters the
 * account's scope and then asks the service for news through fetcher. What comes of it is kept in
 * runtime, from which pause() and isStillPaused() read. When runtime wants the connection ended,
 * it calls endConnection(), which sees to it until nothing is left or the switch is released.
 */
#include "shell/services/policy_services.h"

#include "identity/account_identifier.h"

namespace vossik {

Task<> PolicyServices::initAuthenticatedBundleRuntime() {
    const QString account = accountScopeOf(m_account.session.accountId());
    const QString airport = m_road.airport.effectiveAirportId();
    // Policies belong to an account at an airport, so without either the fetcher enters no scope.
    // follow() still asks the service afterwards.
    if (account.isEmpty() || airport.isEmpty()) {
        m_log(QStringLiteral(
            "[AuthGate] Bundle runtime scope unavailable: authenticated account or airport is missing"));
        co_return;
    }
    co_await fetcher.enterAccount(account, airport);
}

Task<> PolicyServices::follow() {
    co_await initAuthenticatedBundleRuntime();
    co_await fetcher.tickNow();
}

std::optional<ServicePause> PolicyServices::pause() const {
    if (!runtime.isKillSwitchEngaged())
        return std::nullopt;
    // A status is expected here because the switch is engaged. A missing policy or message does
    // not lift the pause, it only leaves the text empty.
    const KillSwitchPolicy policy = runtime.status().value().killSwitchPolicy.value_or(KillSwitchPolicy());
    return ServicePause{.userMessage = policy.userMessage.value_or(QString()),
                        .reasonCode = policy.reasonCode,
                        .needsCoreUpdate = runtime.remoteClearNeedsNewerCore(),
                        .onlyNode = runtime.onlyStoppedNode()};
}

Task<bool> PolicyServices::isStillPaused() {
    if (runtime.isKillSwitchEngaged())
        co_await fetcher.tickNow();
    co_return runtime.isKillSwitchEngaged();
}

QString PolicyServices::currentBuildId() {
    // Version 2.1.0, build 45 and commit abc give "2.1.0+45@abc"; without a known commit it is
    // "2.1.0+45".
    QString build = QStringLiteral("%1+%2").arg(product::version, product::buildNumber);
    if (!product::buildCommit.isEmpty() && product::buildCommit != u"unknown")
        build += u'@' + product::buildCommit.toString();
    return build;
}

Task<QString> PolicyServices::sessionKeyHex() {
    co_return QString::fromLatin1((co_await m_storage.secureStorage.masterKey()).toHex());
}

// Until it is down, or may stand again. Only the clean-up is repeated: the user may wish for another node by
// then, and a disconnect would cancel that.
Task<> PolicyServices::endConnection() {
    // Stays false when the disconnect throws, so the clean-up below takes over.
    bool isDown = false;
    try {
        isDown = co_await m_disconnect();
    } catch (const std::exception&) {
        m_log(QStringLiteral("[Main] kill-switch disconnect callback error: ") +
              errorText(std::current_exception()));
    }
    while (!isDown && runtime.isKillSwitchEngaged()) {
        co_await m_clock.sleep(std::chrono::seconds(5));
        isDown = co_await m_finishCleanup();
    }
}

Task<> PolicyServices::forgetRules() {
    m_rules.routing.resetForAirportChange();
    co_return;
}

} // namespace vossik
