#include "account/background_retry.h"

#include <algorithm>
#include <array>

namespace vossik {

using namespace std::chrono_literals;

BackgroundRetry::BackgroundRetry(Services services,
                                 std::function<void(SessionVerificationOutcome, bool)> finish)
    : m_services(std::move(services))
    , m_finish(std::move(finish)) {}

void BackgroundRetry::startBackgroundRetry() {
    if (m_run || !m_services.isWanted())
        return;
    m_run = Run{.number = ++m_runs, .sessionGeneration = m_services.session.currentGeneration()};
    const std::uint64_t number = m_run->number;
    m_run->userInfo = m_services.session.observeUserInfo([this, number](const std::uint64_t& generation) {
        if (!isCurrent(number) || generation != m_run->sessionGeneration)
            return;
        if (m_run->isInFlight)
            m_run->hasUserInfo = true;
        else
            accept(QStringLiteral("user_info"));
    });
    m_run->connectivity = m_services.isOnline.observe([this, number](bool isOnline) {
        if (isOnline && isCurrent(number))
            runBackgroundRetry(true).detach();
    });
    schedule();
}

void BackgroundRetry::stop() {
    m_run.reset();
}

void BackgroundRetry::startAutoConnectHold() {
    m_hold = m_services.clock.after(180s, [] {});
}

bool BackgroundRetry::isCurrent(std::uint64_t number) const {
    return m_run && m_run->number == number && m_services.isWanted() &&
           m_services.session.currentGeneration() == m_run->sessionGeneration;
}

void BackgroundRetry::schedule() {
    constexpr std::array<std::chrono::seconds, 5> delays = {30s, 60s, 120s, 300s, 600s};
    const auto delay = delays[std::min<std::size_t>(m_run->attempt - 1, delays.size() - 1)];
    mark("scheduled", QStringLiteral("attempt=%1 delay=%2s").arg(m_run->attempt).arg(delay.count()));
    m_run->timer = m_services.clock.after(delay, [this] { runBackgroundRetry(false).detach(); });
}

Task<> BackgroundRetry::runBackgroundRetry(bool isByConnectivity) {
    if (!m_run)
        co_return;
    const std::uint64_t number = m_run->number;
    if (!isCurrent(number)) {
        stop();
        co_return;
    }
    if (m_run->isInFlight) {
        m_run->isWantedAgain = m_run->isWantedAgain || isByConnectivity;
        co_return;
    }
    m_run->timer.cancel();
    m_run->isInFlight = true;
    m_run->hasUserInfo = false;
    m_run->isByConnectivity = isByConnectivity;
    const SessionVerificationOutcome outcome =
        co_await m_services.verification.verifyOnce([this, number] { return isCurrent(number); });
    if (!m_run || m_run->number != number)
        co_return;
    m_run->isInFlight = false;

    const QString detail = QStringLiteral("attempt=%1").arg(m_run->attempt);
    switch (outcome) {
    case SessionVerificationOutcome::accepted:
    case SessionVerificationOutcome::offlineTrusted:
        accept({});
        break;
    case SessionVerificationOutcome::unverified:
        if (m_run->hasUserInfo) {
            accept(QStringLiteral("user_info"));
            break;
        }
        mark("inconclusive", detail);
        ++m_run->attempt;
        if (std::exchange(m_run->isWantedAgain, false))
            runBackgroundRetry(true).detach();
        else
            schedule();
        break;
    case SessionVerificationOutcome::rejected:
    case SessionVerificationOutcome::rejectionTeardownPending:
        mark("rejected", detail);
        stop();
        m_finish(outcome, false);
        break;
    case SessionVerificationOutcome::superseded:
        mark("superseded", detail);
        stop();
        break;
    }
}

void BackgroundRetry::accept(const QString& source) {
    const bool mayConnect = !isAutoConnectHeld() && m_services.isAppVisible() && !m_run->isByConnectivity;
    mark("accepted", QStringLiteral("attempt=%1%2 auto_connect=%3")
                         .arg(m_run->attempt)
                         .arg(source.isEmpty() ? QString() : QStringLiteral(" via=") + source,
                              mayConnect ? QStringLiteral("allowed") : QStringLiteral("withheld")));
    stop();
    m_finish(SessionVerificationOutcome::accepted, mayConnect);
}

void BackgroundRetry::mark(const char* stage, const QString& detail) const {
    m_services.trace.markStartupStage(
        QStringLiteral("auth.session.background_retry.") + QLatin1StringView(stage), detail);
}

} // namespace vossik
