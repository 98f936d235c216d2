#include "account/device_records.h"

#include <algorithm>

namespace vossik {

DeviceInfo DeviceInfo::fromJson(const Json& object) {
    const auto text = [&object](const char* name, const char* otherwise) {
        return textOf(member(object, name)).value_or(QString::fromLatin1(otherwise));
    };
    const auto flag = [&object](const char* name) { return boolOf(member(object, name)).value_or(false); };
    return {.deviceId = text("device_id", ""),
            .deviceName = text("device_name", "Unknown Device"),
            .deviceType = text("device_type", "unknown"),
            .lastActive = asInt(member(object, "last_active")).value_or(0),
            .isCurrent = flag("is_current"),
            .isOnline = flag("is_online"),
            .clientVersion = textOf(member(object, "client_version"))};
}

int DeviceListResult::onlineDevices() const {
    return int(std::ranges::count_if(devices, &DeviceInfo::isOnline));
}

bool DeviceListResult::hasNoLimit() const {
    // The service's own word goes first. Without it a maximum of 0, or of 999 and up, means no
    // limit; the default of -1 does not.
    return isUnlimited.value_or(maxDevices == 0 || maxDevices >= 999);
}

} // namespace vossik
