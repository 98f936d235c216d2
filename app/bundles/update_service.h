// Asks the service whether there is a newer client for this system.
#pragma once

#include "base/machine.h"
#include "foundation/app_runtime_info.h"
#include "foundation/preferences_store.h"
#include "foundation/service_calls.h"

namespace vossik {

struct UpdateDownload {
    QString name;
    QString url;
};

struct UpdateInfo {
    bool hasUpdate = false; // and a place from where it may be had
    bool forceUpdate = false;
    QString latestVersion;
    QString releaseNotes;
    QList<UpdateDownload> downloads;
};
// Links that lead to foreign places are left out.
UpdateInfo parseUpdateInfo(const Json& answer);

// "1.12.3" is 11203; 20000 for what is no version.
int versionCodeOf(const QString& version);

class UpdateService {
public:
    struct Services {
        ServiceCalls& calls;
        PreferencesStore& preferences;
        Clock& clock;
        AppRuntimeInfo& runtimeInfo;
        std::function<Task<MachineFacts>()> machine;
        LogLine log;
    };
    explicit UpdateService(Services services);

    // None when the service does not tell. Never fails.
    Task<std::optional<UpdateInfo>> checkForUpdate();
    // For a day the user is left alone with what he has put off.
    bool shouldOfferAfterSkip() const;
    Task<> recordSkip();

private:
    void log(const QString& line) const { m_services.log(QStringLiteral("[UpdateService] ") + line); }

    const Services m_services;
};

} // namespace vossik
