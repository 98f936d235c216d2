// What the service tells about a user's devices.
#pragma once

#include "base/enumeration.h"
#include "base/json.h"

#include <vector>

namespace vossik {

VOSSIK_ENUMERATION(DeviceRegisterError, unknown, limitExceeded, invalidDevice, networkError);

struct RegistrationResult {
    bool isOk = false;
    DeviceRegisterError failure = DeviceRegisterError::unknown; // meaningful unless ok
    QString message;
};

struct HeartbeatResult {
    bool isValid = false;
    std::chrono::seconds next{}; // until the next one; 0 when there is none to come
    bool isKicked = false;
    bool isNotFound = false; // the service did not know the device
    std::optional<QString> message;
    std::optional<QString> subscriptionVersion;
};

struct DeviceInfo {
    QString deviceId;
    QString deviceName;
    QString deviceType;
    std::int64_t lastActive = 0; // Unix seconds
    bool isCurrent = false;
    bool isOnline = false;
    std::optional<QString> clientVersion;

    static DeviceInfo fromJson(const Json& object);
    bool operator==(const DeviceInfo&) const = default;
};

struct DeviceListResult {
    bool isOk = false;
    std::int64_t maxDevices = -1;
    std::vector<DeviceInfo> devices;
    std::optional<QString> message;
    std::optional<bool> isUnlimited; // as far as the service says it

    int onlineDevices() const;
    // Whether the account may have as many devices as it likes.
    bool hasNoLimit() const;
    bool operator==(const DeviceListResult&) const = default;
};

struct DeviceRemovalResult {
    bool isOk = false;
    QString message; // why not; may be empty
};

} // namespace vossik
