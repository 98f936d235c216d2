// The heartbeat of the device manager.
#include "account/device_manager.h"
#include "foundation/refusals.h"

#include <algorithm>

namespace vossik {

using namespace std::chrono_literals;

void DeviceManager::startHeartbeat() {
    log(QStringLiteral("Heartbeat started (interval: %1s)").arg(m_heartbeatInterval.count()));
    restartHeartbeatTimer(false);
    sendHeartbeat().detach();
}

void DeviceManager::restartHeartbeatTimer(bool hasJitter) {
    const auto beatAgain = [this] { sendHeartbeat().detach(); };
    if (!hasJitter) {
        m_heartbeatTimer = m_services.clock.every(m_heartbeatInterval, beatAgain);
        return;
    }
    const std::chrono::milliseconds interval = m_heartbeatInterval;
    const std::chrono::milliseconds delay(
        m_services.random.below(static_cast<std::uint64_t>(interval.count()) + 1));
    m_heartbeatTimer = m_services.clock.after(delay, [this] {
        restartHeartbeatTimer(false);
        sendHeartbeat().detach();
    });
}

// After a failure the devices must not all come back at the same moment.
void DeviceManager::applyHeartbeatBackoff() {
    const auto longer = std::clamp<std::chrono::seconds>(m_heartbeatInterval * 2, 60s, 600s);
    if (m_consecutiveFailures > 1) {
        if (longer == m_heartbeatInterval)
            return;
        log(QStringLiteral("Heartbeat backoff: %1s → %2s (failures=%3)")
                .arg(m_heartbeatInterval.count())
                .arg(longer.count())
                .arg(m_consecutiveFailures));
        m_heartbeatInterval = longer;
    }
    restartHeartbeatTimer(true);
}

Task<HeartbeatResult> DeviceManager::sendHeartbeat() {
    print(m_isRegistered ? "sendHeartbeat: isRegistered=true" : "sendHeartbeat: isRegistered=false");
    if (!m_isRegistered) {
        print("Heartbeat skipped: device not registered");
        co_return HeartbeatResult{.isValid = true, .next = 300s};
    }
    if (m_isHeartbeatInFlight) {
        print("Heartbeat skipped: previous still in flight");
        co_return HeartbeatResult{.isValid = true, .next = m_heartbeatInterval};
    }
    m_isHeartbeatInFlight = true;
    const Task<HeartbeatResult> beating = beat();
    co_await beating.end();
    m_isHeartbeatInFlight = false;
    co_return co_await beating;
}

Task<HeartbeatResult> DeviceManager::beat() {
    const Session begun = session();
    const Json members = m_services.fingerprint.networkMembers();
    log(QStringLiteral("Heartbeat sending → device=%1...")
            .arg(m_services.installation.current().first(
                std::min<qsizetype>(16, m_services.installation.current().size()))));
    std::optional<EncryptedHttpException> refusal;
    QString failure;
    Json answer;
    try {
        answer = co_await m_services.calls.request(QStringLiteral("device.heartbeat"), members);
    } catch (const EncryptedHttpException& error) {
        refusal = error;
    } catch (const std::exception&) {
        failure = errorText(std::current_exception());
    }
    if (begun != session()) {
        log(refusal ? QStringLiteral("Heartbeat error dropped: session ended while in flight (code=%1)")
                          .arg(refusal->code())
            : failure.isEmpty() ? QStringLiteral("Heartbeat response dropped: session ended while in flight")
                                : QStringLiteral("Heartbeat failure dropped: session ended while in flight"));
        co_return HeartbeatResult();
    }
    if (refusal)
        co_return co_await handleRefusal(*refusal);
    if (!failure.isEmpty())
        co_return handleFailure(failure, QStringLiteral("心跳失败"));

    const std::int64_t next = asInt(member(answer, "next_heartbeat")).value_or(300);
    const HeartbeatResult result{.isValid = boolOf(member(answer, "is_valid")).value_or(true),
                                 .next = std::chrono::seconds(next),
                                 .subscriptionVersion = textOf(member(answer, "subscription_version"))};
    m_consecutiveFailures = 0;
    log(QStringLiteral("Heartbeat response → valid=%1, kicked=false, notFound=false, nextInterval=%2s")
            .arg(result.isValid ? QStringLiteral("true") : QStringLiteral("false"))
            .arg(next));
    applyInterval(next);
    try {
        if (result.subscriptionVersion)
            m_services.notifySubscriptionVersion(*result.subscriptionVersion);
    } catch (const std::exception&) {
        log(QStringLiteral("notifySubscriptionVersion error (ignored): ") +
            errorText(std::current_exception()));
    }
    co_return result;
}

void DeviceManager::applyInterval(std::int64_t asked) {
    const std::chrono::seconds interval(std::clamp<std::int64_t>(asked, 30, 300));
    if (asked <= 0 || interval == m_heartbeatInterval)
        return;
    log(QStringLiteral("Heartbeat interval changed: %1s → %2s (server requested %3s)")
            .arg(m_heartbeatInterval.count())
            .arg(interval.count())
            .arg(asked));
    m_heartbeatInterval = interval;
    restartHeartbeatTimer(false);
}

Task<HeartbeatResult> DeviceManager::handleRefusal(EncryptedHttpException error) {
    HeartbeatResult result{.message = error.message()};
    // Only the service itself may end the session of a device.
    const std::int64_t code = isSealedRefusal(error) ? error.code() : 0;
    if (code == 3002) {
        log(QStringLiteral("! Device KICKED by server (v2): ") + error.message());
        handleDeviceKick(error.message());
        result.isKicked = true;
    } else if (code == 3003) {
        log(QStringLiteral("! Device NOT FOUND (v2 code 3003), re-registering..."));
        result.isNotFound = true;
        try {
            const RegistrationResult registration = co_await reRegister();
            log(registration.isOk ? QStringLiteral("Re-registration successful after 3003")
                                  : QStringLiteral("Re-registration failed: ") + registration.message);
        } catch (const std::exception&) {
            log(QStringLiteral("Re-registration error: ") + errorText(std::current_exception()));
        }
    } else if (code == 3004) {
        log(QStringLiteral("! Device offline due to limit (v2): ") + error.message());
        handleDeviceLimit(error.message());
    } else {
        result = handleFailure(error.text(), error.message());
    }
    co_return result;
}

HeartbeatResult DeviceManager::handleFailure(const QString& errorText, QString message) {
    ++m_consecutiveFailures;
    applyHeartbeatBackoff();
    log(QStringLiteral("Heartbeat FAILED (retry %1/3): %2").arg(m_consecutiveFailures).arg(errorText));
    return {.next = 60s, .message = std::move(message)};
}

} // namespace vossik
