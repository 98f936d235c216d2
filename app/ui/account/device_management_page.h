// The account's devices: how many are online against its limit, and the way to throw one out.
#pragma once

#include "account/device_manager.h"
#include "base/async/scoped_task.h"
#include "ui/common/icons.h"
#include "ui/common/ui_text.h"

namespace vossik {

class LoadedPage;

class DeviceManagementPage : public QWidget {
    Q_OBJECT

public:
    struct Services {
        std::function<Task<DeviceListResult>()> fetch;
        std::function<Task<DeviceRemovalResult>(QString deviceId)> remove;
        Clock& clock;
    };
    explicit DeviceManagementPage(Services services, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    QWidget* makeContent(const DeviceListResult& list);
    QWidget* makeSummary(const DeviceListResult& list);
    QWidget* makeCard(const DeviceInfo& device);
    ScopedTask confirmAndRemove(DeviceInfo device);

    const Services m_services;
    LoadedPage* m_page;
    TaskScope m_scope;
};

// When a device was last seen, in seconds since 1970: "now", "5m", "23h", "6d", or else the day "3/7".
QString formatLastActivity(std::int64_t lastActive, std::chrono::system_clock::time_point now);

} // namespace vossik
