#include "shell/device_registration.h"

#include "foundation/redaction.h"
#include "shell/client_services.h"
#include "ui/common/dialogs.h"
#include "ui/common/feedback_toast.h"

namespace vossik {

using namespace std::chrono_literals;

DeviceRegistration::DeviceRegistration(ClientServices& services, AuthGate& gate, StartupReports& reports,
                                       QWidget& window)
    : m_services(services)
    , m_gate(gate)
    , m_reports(reports)
    , m_window(window)
    , m_accountReady(gate.accountReady.listen([this](const auto&) { registerDevice().detach(); }))
    , m_connectivity(services.road.isOnline.observe([this](bool isOnline) {
        m_hasNetworkReturned = isOnline;
        if (isOnline && m_nextAttempt.isActive())
            comeBack();
    })) {
    services.account.devices.kickedHook = [this](const QString& reason) { onDeviceKicked(reason).detach(); };
    services.account.devices.deviceLimitHook = [this](const QString& message) {
        showDeviceLimitDialog(message).detach();
    };
}

DeviceRegistration::~DeviceRegistration() {
    m_services.account.devices.kickedHook = {};
    m_services.account.devices.deviceLimitHook = {};
}

ScopedTask DeviceRegistration::registerDevice() {
    m_nextAttempt.cancel();
    AirportSource& airport = m_services.road.airportService;
    // First, since a new configuration cuts short what is under way.
    const bool isOutdated = airport.isServedFromCache();
    const bool isCurrent = !isOutdated || !co_await airport.reload();
    if (!co_await request() || !isCurrent) {
        m_isServiceMissed = true;
        comeBackLater();
    } else if (std::exchange(m_isServiceMissed, false) || isOutdated) {
        serviceReturned.emit({});
    }
}

// Soon when the network has just come: this attempt may have begun before, or before all of it worked.
void DeviceRegistration::comeBackLater() {
    const std::chrono::seconds pause = std::exchange(m_hasNetworkReturned, false) ? 5s : 5min;
    m_nextAttempt = m_services.clock.after(pause, [this] { comeBack(); });
}

void DeviceRegistration::comeBack() {
    m_nextAttempt.cancel();
    if (m_gate.isSignedIn() && !m_gate.isLeaving() && !m_gate.isRejected())
        registerDevice().detach();
}

// Whether the service has decided.
ScopedTaskOf<bool> DeviceRegistration::request() {
    mark("device.register.resolve_user.start");
    const QString userId = co_await resolveUserId();
    if (userId.isEmpty()) {
        log(QStringLiteral("No userId available for device registration"));
        mark("device.register.no_user");
        co_return false;
    }
    mark("device.register.request.start");
    std::exception_ptr failure;
    try {
        const Task<RegistrationResult> registering = m_services.account.devices.registerDevice(userId);
        const auto result = co_await waitAtMost(m_services.clock, registering, 15s);
        if (!result) {
            registering.ignoreFailure();
            log(QStringLiteral("Device registration timeout"));
            mark("device.register.timeout");
        } else if (result->isOk) {
            log(QStringLiteral("Device registered successfully"));
            mark("device.register.request.ready");
            co_return true;
        } else if (result->failure == DeviceRegisterError::limitExceeded) {
            log(QStringLiteral("Device limit exceeded: ") + result->message);
            mark("device.register.limit_exceeded", result->message);
            comeBackLater(); // somebody may remove a device elsewhere
            co_return true;
        } else {
            log(QStringLiteral("Device registration failed: ") + result->message);
            mark("device.register.failed", result->message);
        }
        co_return false;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    log(QStringLiteral("Device registration error: ") + redactSensitiveText(failure));
    co_await m_reports.reportStartupIssue(
        QStringLiteral("startup_device_register_failure"),
        QStringLiteral("Device registration failed after startup was released"), failure);
    co_return false;
}

Task<QString> DeviceRegistration::resolveUserId() {
    const QString airportId = m_services.road.airport.effectiveAirportId();
    const auto isUser = [&](const QString& id) { return !id.isEmpty() && id != airportId; };
    if (const QString known = m_services.account.session.accountId(); isUser(known))
        co_return known;
    try {
        const Task<Json> asking = m_services.account.session.userInfo();
        const std::optional<Json> user = co_await waitAtMost(m_services.clock, asking, 5s);
        if (!user)
            asking.ignoreFailure();
        for (const char* name : {"id", "uuid"})
            if (const QString id = asText(user ? member(*user, name) : nullptr).value_or(QString());
                isUser(id))
                co_return id;
    } catch (const std::exception&) {
        log(QStringLiteral("Failed to get user info for device registration: ") +
            redactSensitiveText(std::current_exception()));
    }
    co_return QString();
}

ScopedTask DeviceRegistration::onDeviceKicked(QString reason) {
    m_services.storage.breadcrumbs.state(QStringLiteral("device_kicked"));
    log(QStringLiteral("Device kicked, logging out... reason=") + reason);
    co_await m_gate.leaveEndedSession({SessionEnd::deviceRefused, reason});
}

ScopedTask DeviceRegistration::showDeviceLimitDialog(QString message) {
    comeBackLater();
    if (m_isDeviceLimitDialogShown)
        co_return;
    m_isDeviceLimitDialogShown = true;
    const std::uint64_t generation = m_services.road.session.current();
    const UiText explanation{u"请移除一台不再使用的设备，本机随后会自动登记。",
                             u"Remove a device that you no longer use, and this one takes its place."};
    const bool isWanted = co_await showConfirmDialog(
        &m_window, {.icon = Icon::laptop,
                    .title = &AppLocalizations::deviceLimitReached,
                    .message =
                        [message, explanation](const AppLocalizations& strings) {
                            const QString text = explanation.in(strings);
                            return message.isEmpty() ? text : message + QStringLiteral("\n\n") + text;
                        },
                    .confirmLabel = {u"管理设备", u"Manage devices"},
                    .cancelLabel = &AppLocalizations::cancel,
                    .isFromOutside = true});
    m_isDeviceLimitDialogShown = false;
    if (isWanted && generation == m_services.road.session.current())
        devicesWanted.emit({});
}

void DeviceRegistration::mark(const char* stage, const QString& detail) const {
    m_services.storage.trace.markStartupStage(QString::fromLatin1(stage), detail);
}

void DeviceRegistration::log(const QString& line) const {
    m_services.log(QStringLiteral("[AuthGate] ") + line);
}

} // namespace vossik
