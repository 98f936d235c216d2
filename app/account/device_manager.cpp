#include "account/device_manager.h"

#include "base/error_as.h"
#include "base/text.h"
#include "foundation/product_settings.h"
#include "foundation/refusals.h"

#include <algorithm>

namespace vossik {

using namespace std::chrono_literals;

namespace {

constexpr int attempts = 3;

RegistrationResult dropped(const char16_t* message) {
    return {.message = QString::fromUtf16(message)};
}

RegistrationResult cancelled() {
    return dropped(u"会话已变化，设备注册已取消");
}

} // namespace

DeviceManager::DeviceManager(Services services)
    : m_services(std::move(services)) {}

Task<> DeviceManager::initialize() {
    co_await m_services.installation.get();
    const std::optional<QString> userId = co_await m_services.storage.read(storedNames::userId);
    if (!m_currentUserId && userId && !userId->isEmpty())
        m_currentUserId = userId;
}

// --- Whose device it is ---

DeviceManager::Session DeviceManager::beginSession(std::optional<QString> userId) {
    if (userId != m_currentUserId) {
        m_heartbeatTimer.cancel();
        ++m_sessionGeneration;
        m_isRegistered = false;
        m_isLimitExceeded = false;
        m_currentUserId = std::move(userId);
    }
    return session();
}

// Whoever changes the user meanwhile writes too, so the last one to write has the present user.
Task<> DeviceManager::persistCurrentUserId() {
    for (std::optional<Session> written; written != session();) {
        written = session();
        if (written->userId)
            co_await m_services.storage.write(storedNames::userId, *written->userId);
        else
            co_await m_services.storage.remove(storedNames::userId);
    }
}

Task<bool> DeviceManager::setUserId(QString userId, std::function<bool()> isCurrent) {
    if (!isCurrent())
        co_return false;
    const Session begun = beginSession(userId);
    const std::exception_ptr failure = co_await persistCurrentUserId().failure();
    if (isCurrent()) {
        if (failure)
            std::rethrow_exception(failure);
        co_return true;
    }
    if (begun == session()) {
        beginSession(std::nullopt);
        co_await persistCurrentUserId();
    }
    co_return false;
}

Task<> DeviceManager::unregister() {
    m_heartbeatTimer.cancel();
    ++m_sessionGeneration;
    m_isRegistered = false;
    m_isLimitExceeded = false;
    m_currentUserId.reset();
    co_await persistCurrentUserId();
    co_await m_services.storage.remove(storedNames::deviceRegisteredAt);
}

Task<bool> DeviceManager::unregisterForUser(QString userId) {
    if (userId != m_currentUserId)
        co_return false;
    co_await unregister();
    co_return true;
}

// --- Registration ---

Task<RegistrationResult> DeviceManager::registerDevice(QString userId) {
    print("registerDevice called");
    if (trimmed(userId).isEmpty())
        co_return RegistrationResult{.failure = DeviceRegisterError::invalidDevice,
                                     .message = QStringLiteral("用户标识为空")};
    const Session begun = beginSession(userId);
    co_await persistCurrentUserId();
    if (begun != session())
        co_return cancelled();
    const Json parameters = co_await registrationParameters(userId);
    if (begun != session())
        co_return cancelled();
    print("registerDevice: device metadata collected");

    const auto hasMarker = std::make_shared<bool>(false);
    if (const auto refusal = co_await sendRegistration(parameters, begun, hasMarker))
        co_return *refusal;
    if (begun != session()) {
        log(QStringLiteral("Registration result dropped: session ended while in flight"));
        co_return dropped(u"会话已变化，设备注册结果已丢弃");
    }
    m_isRegistered = true;
    m_isLimitExceeded = false;
    if (!*hasMarker)
        co_await writeMarker();
    if (begun != session() || !m_isRegistered) {
        log(QStringLiteral("Registration commit dropped: session ended while persisting registration state"));
        co_return dropped(u"会话已变化，设备注册结果已丢弃");
    }
    startHeartbeat();
    co_return RegistrationResult{.isOk = true};
}

Task<RegistrationResult> DeviceManager::reRegister() {
    return m_reRegistration.run([this]() -> Task<RegistrationResult> {
        if (m_currentUserId)
            return registerDevice(*m_currentUserId);
        const Completer<RegistrationResult> result;
        result.complete(dropped(u"当前会话没有用户标识"));
        return result.task();
    });
}

Task<> DeviceManager::writeMarker() {
    return m_services.storage.write(
        storedNames::deviceRegisteredAt,
        utcDateTime(m_services.clock.now()).toLocalTime().toString(Qt::ISODateWithMs));
}

Task<Json> DeviceManager::registrationParameters(QString userId) {
    Json parameters = {{"device_id", co_await getDeviceId()},
                       {"device_name", co_await getDeviceName()},
                       {"device_type", "windows"},
                       {"user_id", userId},
                       {"client_version", product::version.toString()}};
    parameters.update(co_await m_services.fingerprint.fingerprintMembers());
    co_return parameters;
}

Task<std::optional<RegistrationResult>> DeviceManager::sendRegistration(Json parameters, Session begun,
                                                                        std::shared_ptr<bool> hasMarker) {
    const ServiceCalls::AcceptAnswer accept = [this, hasMarker](const Json&) {
        *hasMarker = true;
        return writeMarker();
    };
    for (int attempt = 0;; ++attempt) {
        if (begun != session())
            co_return cancelled();
        std::optional<QString> limit;
        QString message = QStringLiteral("网络错误");
        QString errorDescription;
        try {
            co_await m_services.calls.request(QStringLiteral("device.register"), parameters, accept);
            co_return std::nullopt;
        } catch (const DeviceLimitReached& error) {
            limit = error.message().isEmpty() ? QStringLiteral("Device limit reached") : error.message();
        } catch (const EncryptedHttpException& error) {
            if (error.code() == 3001)
                limit = error.message();
            message = error.message();
            errorDescription = error.text();
        } catch (const std::exception&) {
            errorDescription = errorText(std::current_exception());
        }
        if (limit) {
            if (begun != session())
                co_return dropped(u"会话已变化，设备上限结果已丢弃");
            handleDeviceLimit(*limit);
            co_return RegistrationResult{.failure = DeviceRegisterError::limitExceeded, .message = *limit};
        }
        if (attempt + 1 == attempts) {
            log(QStringLiteral("registerDevice failed: ") + errorDescription);
            co_return RegistrationResult{.failure = DeviceRegisterError::networkError, .message = message};
        }
        // The answer alone may have been lost.
        const bool isDone = co_await isInList(*textOf(member(parameters, "device_id"))) == true;
        if (begun != session())
            co_return cancelled();
        if (isDone)
            co_return std::nullopt;
        const std::uint64_t base = 500u << attempt;
        const std::chrono::milliseconds wait(base + m_services.random.below(base));
        log(QStringLiteral("registerDevice retry %1/%2 in %3ms: %4")
                .arg(attempt + 1)
                .arg(attempts)
                .arg(wait.count())
                .arg(errorDescription));
        co_await m_services.clock.sleep(wait);
    }
}

// --- The list of devices ---

Task<std::optional<bool>> DeviceManager::isInList(QString deviceId) {
    const DeviceListResult list = co_await fetchDeviceListShared();
    if (!list.isOk)
        co_return std::nullopt;
    co_return std::ranges::find(list.devices, deviceId, &DeviceInfo::deviceId) != list.devices.end();
}

Task<DeviceListResult> DeviceManager::fetchDeviceListShared() {
    if (!m_sharedListRequest || m_sharedListRequest->generation != m_sessionGeneration ||
        m_sharedListRequest->task.isFinished())
        m_sharedListRequest = SharedList{m_sessionGeneration, getDeviceList(session())};
    return m_sharedListRequest->task;
}

Task<DeviceListResult> DeviceManager::getDeviceList(Session begun) {
    if (!begun.userId)
        co_return DeviceListResult{.message = QStringLiteral("当前会话没有用户标识")};
    Json answer;
    try {
        answer = co_await m_services.calls.request(QStringLiteral("device.list"),
                                                   {{"page", 1}, {"page_size", 1000}});
    } catch (const std::exception&) {
        log(QStringLiteral("getDeviceList failed: ") + errorText(std::current_exception()));
        co_return DeviceListResult{.message = QStringLiteral("获取设备列表失败")};
    }
    if (begun != session())
        co_return DeviceListResult{.message = QStringLiteral("会话已变化，设备列表结果已丢弃")};
    DeviceListResult list{.isOk = true,
                          .maxDevices = asInt(member(answer, "max_devices")).value_or(3),
                          .isUnlimited = boolOf(member(answer, "unlimited"))};
    if (const Json* devices = member(answer, "devices"); devices && devices->is_array())
        for (const Json& device : *devices)
            list.devices.push_back(DeviceInfo::fromJson(device));
    co_return list;
}

Task<DeviceRemovalResult> DeviceManager::removeDevice(QString deviceId) {
    const Session begun = session();
    if (!begun.userId || begun.userId->isEmpty())
        co_return DeviceRemovalResult{.message = QStringLiteral("当前会话没有用户标识")};
    const std::exception_ptr failure = co_await requestRemoval(deviceId).failure();
    m_sharedListRequest.reset(); // it may still tell of the device
    if (failure) {
        log(QStringLiteral("removeDevice failed: ") + errorText(failure));
        const auto* refusal = errorAs<EncryptedHttpException>(failure);
        // The answer alone may have been lost.
        const bool isDone = isUncertainOutcome(failure) && co_await isInList(deviceId) == false;
        if (!isDone)
            co_return DeviceRemovalResult{.message = refusal ? refusal->message() : QString()};
    }
    if (begun != session())
        co_return DeviceRemovalResult{.message = QStringLiteral("会话已变化，设备移除结果已丢弃")};
    // There is room now for this device, which was refused before.
    if (m_isLimitExceeded)
        co_await registerDevice(*begun.userId).end();
    co_return DeviceRemovalResult{.isOk = true};
}

Task<> DeviceManager::requestRemoval(QString deviceId) {
    ServiceCalls::AcceptAnswer forgetThisOne;
    if (deviceId == co_await getDeviceId())
        forgetThisOne = [this](const Json&) { return forgetRegistration(); };
    co_await m_services.calls.request(QStringLiteral("device.remove"), {{"target_device_id", deviceId}},
                                      forgetThisOne);
}

Task<> DeviceManager::forgetRegistration() {
    m_heartbeatTimer.cancel();
    m_isRegistered = false;
    m_isLimitExceeded = false;
    return m_services.storage.remove(storedNames::deviceRegisteredAt);
}

// --- What the service decides ---

void DeviceManager::handleDeviceKick(const QString& reason) {
    log(QStringLiteral("Processing device kick: stopping heartbeat, clearing state"));
    beginSession(std::nullopt);
    forgetKickedUser().detach();
    try {
        if (kickedHook)
            kickedHook(reason);
        log(QStringLiteral("Device kicked callback executed successfully"));
    } catch (const std::exception&) {
        log(QStringLiteral("! Device kicked callback error: ") + errorText(std::current_exception()));
    }
}

Task<> DeviceManager::forgetKickedUser() {
    try {
        co_await persistCurrentUserId();
    } catch (const std::exception&) {
        log(QStringLiteral("Failed to clear kicked user id: ") + errorText(std::current_exception()));
    }
    try {
        co_await m_services.storage.remove(storedNames::deviceRegisteredAt);
    } catch (const std::exception&) {
        log(QStringLiteral("Failed to clear registration marker: ") + errorText(std::current_exception()));
    }
}

void DeviceManager::handleDeviceLimit(const QString& message) {
    m_heartbeatTimer.cancel();
    m_isRegistered = false;
    const bool isKnown = std::exchange(m_isLimitExceeded, true);
    try {
        if (deviceLimitHook && !isKnown)
            deviceLimitHook(message);
    } catch (const std::exception&) {
        log(QStringLiteral("! Device-limit callback error: ") + errorText(std::current_exception()));
    }
}

void DeviceManager::print(const char* line) const {
    m_services.print(QStringLiteral("[DeviceManager] ") + QLatin1StringView(line));
}

} // namespace vossik
