/*
 * Gathers the versions of the client and the core in one observed value. Loading first fills gaps
 * in the built-in version from the installed program, then asks the core. Later calls of load get
 * the task of the first, and calls that overlap share one core query. Exceptions derived from
 * std::exception are logged and end there.
 */
#include "foundation/app_runtime_info.h"

#include "base/error.h"
#include "base/text.h"

#include <QCoreApplication>

namespace vossik {

namespace {

std::optional<QString> coreVersionIn(const std::optional<Json>& report) {
    return report ? readOptionalText(member(*report, "core_version")) : std::nullopt;
}

} // namespace

RuntimeVersionInfo installedVersion() {
    // On Windows "2.0.0.741", from the program's resources.
    const QString version = QCoreApplication::applicationVersion();
    return {version.section(u'.', 0, 2), version.section(u'.', 3, 3)};
}

AppRuntimeInfo::AppRuntimeInfo(RuntimeVersionInfo builtIn, CoreVersionSource& core, LogLine log,
                               std::function<RuntimeVersionInfo()> readInstalled)
    : m_core(core)
    , m_log(std::move(log))
    , m_readInstalled(std::move(readInstalled))
    , m_value({trimmed(builtIn.appVersion), trimmed(builtIn.buildNumber)}) {}

Subscription AppRuntimeInfo::observe(std::function<void(const RuntimeVersionInfo&)> observer) {
    return m_value.observe(std::move(observer));
}

Task<> AppRuntimeInfo::load() {
    if (!m_load)
        m_load = loadAll();
    return *m_load;
}

Task<> AppRuntimeInfo::loadCoreVersion() {
    return m_coreQuery.run([this] { return readCoreVersion(); });
}

Task<> AppRuntimeInfo::loadAll() {
    RuntimeVersionInfo info = value();
    if (info.appVersion.isEmpty() || info.buildNumber.isEmpty()) {
        try {
            const RuntimeVersionInfo installed = m_readInstalled();
            if (info.appVersion.isEmpty())
                info.appVersion = trimmed(installed.appVersion);
            if (info.buildNumber.isEmpty())
                info.buildNumber = trimmed(installed.buildNumber);
            // Set before the core is asked, so observers see the client's version without waiting
            // for the library to load.
            m_value.set(info);
        } catch (const std::exception&) {
            m_log(QStringLiteral("[AppRuntimeInfo] PackageInfo load failed: %1")
                      .arg(errorText(std::current_exception())));
        }
    }
    co_await loadCoreVersion();
}

Task<> AppRuntimeInfo::readCoreVersion() {
    std::optional<QString> version;
    try {
        version = co_await askCore();
    } catch (const std::exception&) {
        m_log(QStringLiteral("[AppRuntimeInfo] Core version query failed: %1")
                  .arg(errorText(std::current_exception())));
    }
    // Taken after the wait, so that changes made meanwhile survive. A failed query also gets here
    // and resets the core version to none.
    RuntimeVersionInfo info = value();
    info.coreVersion = version;
    m_value.set(info);
}

Task<std::optional<QString>> AppRuntimeInfo::askCore() {
    // Must come before the reports are read, since they are fresh only once the library is loaded.
    // The runtime status outranks the capabilities, and the file's version is the last resort. If
    // loading fails, reports read earlier may still give a version.
    const bool isLoaded = co_await m_core.ensureLoaded();
    const std::optional<Json> capabilities = m_core.capabilities();
    if (const auto version = coreVersionIn(m_core.runtimeStatus()))
        co_return version;
    if (const auto version = coreVersionIn(capabilities))
        co_return version;
    co_return isLoaded ? unlessEmpty(trimmed(m_core.binaryVersion())) : std::nullopt;
}

} // namespace vossik
