// The versions of the client and of the native core that it has loaded.
#pragma once

#include "base/async/flow.h"
#include "base/async/notifier.h"
#include "base/json.h"
#include "base/log_line.h"

namespace vossik {

struct RuntimeVersionInfo {
    QString appVersion;
    QString buildNumber;
    std::optional<QString> coreVersion; // none until the core has told it

    bool operator==(const RuntimeVersionInfo&) const = default;
};

// What the native core tells about itself.
class CoreVersionSource {
public:
    virtual ~CoreVersionSource() = default;
    // Loads the core's library unless that is done; false when it cannot be loaded.
    virtual Task<bool> ensureLoaded() = 0;
    // Read afresh when the library is loaded, else as last read; none when they never were.
    virtual std::optional<Json> capabilities() = 0;
    virtual std::optional<Json> runtimeStatus() = 0;
    // Of the library's file; asked only when it is loaded.
    virtual QString binaryVersion() = 0;
};

// Version and build number of the running program's file, where the system keeps them.
RuntimeVersionInfo installedVersion();

class AppRuntimeInfo {
public:
    // `builtIn` is the version that was decided when the product was built; what is empty there is taken from
    // `readInstalled`.
    AppRuntimeInfo(RuntimeVersionInfo builtIn, CoreVersionSource& core, LogLine log,
                   std::function<RuntimeVersionInfo()> readInstalled = installedVersion);

    const RuntimeVersionInfo& value() const { return m_value.value(); }
    [[nodiscard]] Subscription observe(std::function<void(const RuntimeVersionInfo&)> observer);

    // Neither fails. `load` runs once; the core is asked again by each call that finds no question under way.
    Task<> load();
    Task<> loadCoreVersion();

private:
    Task<> loadAll();
    Task<> readCoreVersion();
    Task<std::optional<QString>> askCore();

    CoreVersionSource& m_core;
    const LogLine m_log;
    const std::function<RuntimeVersionInfo()> m_readInstalled;
    Notifier<RuntimeVersionInfo> m_value;
    std::optional<Task<>> m_load;
    SingleFlight<> m_coreQuery;
};

} // namespace vossik
