// Binds this installation to the signed-in user at the service: registers it, keeps it alive with heartbeats,
// and tells when the service no longer wants it.
#pragma once

#include "account/device_records.h"
#include "foundation/failures.h"
#include "foundation/service_calls.h"
#include "identity/device_fingerprint.h"

namespace vossik {

class DeviceManager {
public:
    struct Services {
        ServiceCalls& calls;
        SecureStorageService& storage;
        InstallationIdentifier& installation;
        DeviceFingerprint& fingerprint;
        Clock& clock;
        RandomSource& random;
        std::function<void(const QString&)> notifySubscriptionVersion; // of the account's nodes
        LogLine log;
        LogLine print; // to the console alone
    };

    explicit DeviceManager(Services services);

    // Reads whose device this was when the client ended.
    Task<> initialize();

    // Fails only when secure storage does.
    Task<RegistrationResult> registerDevice(QString userId);
    Task<RegistrationResult> reRegister();
    // For a sign-out. The device keeps its identifier.
    Task<> unregister();
    // The same if this is the present user; tells whether it was.
    Task<bool> unregisterForUser(QString userId);
    // For a sign-in that is not finished: takes the user back when `isCurrent` no longer holds once the disk
    // has him, and then gives false.
    Task<bool> setUserId(QString userId, std::function<bool()> isCurrent);

    Task<HeartbeatResult> sendHeartbeat();
    // Callers side by side share one request.
    Task<DeviceListResult> fetchDeviceListShared();
    // Takes a device of the user's from the account; it may be this one. Never fails.
    Task<DeviceRemovalResult> removeDevice(QString deviceId);

    // Called with the service's own words.
    std::function<void(const QString& reason)> kickedHook;
    std::function<void(const QString& message)> deviceLimitHook; // not again by each attempt that meets it

    bool isRegistered() const { return m_isRegistered; }
    const std::optional<QString>& currentUserId() const { return m_currentUserId; }
    Task<QString> getDeviceId() { return m_services.installation.get(); }
    Task<QString> getDeviceName() { return m_services.fingerprint.getDeviceName(); }

private:
    struct Session {
        std::uint64_t generation;
        std::optional<QString> userId;
        bool operator==(const Session&) const = default;
    };
    struct SharedList {
        std::uint64_t generation;
        Task<DeviceListResult> task;
    };

    Session session() const { return {m_sessionGeneration, m_currentUserId}; }
    Session beginSession(std::optional<QString> userId);
    Task<> persistCurrentUserId();
    Task<> writeMarker();
    Task<> forgetRegistration();
    Task<Json> registrationParameters(QString userId);
    // None when the device is registered.
    Task<std::optional<RegistrationResult>> sendRegistration(Json parameters, Session session,
                                                             std::shared_ptr<bool> hasMarker);
    Task<> requestRemoval(QString deviceId);
    // None when the service does not tell.
    Task<std::optional<bool>> isInList(QString deviceId);
    Task<DeviceListResult> getDeviceList(Session session);

    void startHeartbeat();
    void restartHeartbeatTimer(bool hasJitter);
    void applyHeartbeatBackoff();
    Task<HeartbeatResult> beat();
    void applyInterval(std::int64_t asked);
    Task<HeartbeatResult> handleRefusal(EncryptedHttpException error);
    HeartbeatResult handleFailure(const QString& errorText, QString message);
    void handleDeviceKick(const QString& reason);
    void handleDeviceLimit(const QString& message);
    Task<> forgetKickedUser();

    void log(const QString& line) const { m_services.log(QStringLiteral("[DeviceManager] ") + line); }
    void print(const char* line) const;

    const Services m_services;
    std::uint64_t m_sessionGeneration = 0;
    std::optional<QString> m_currentUserId;
    bool m_isRegistered = false;
    bool m_isLimitExceeded = false;
    std::chrono::seconds m_heartbeatInterval{300};
    int m_consecutiveFailures = 0; // heartbeats in a row
    bool m_isHeartbeatInFlight = false;
    Timer m_heartbeatTimer;
    std::optional<SharedList> m_sharedListRequest;
    SingleFlight<RegistrationResult> m_reRegistration;
};

} // namespace vossik
