#include "core_bridge/core_bundles.h"

#include "base/async/worker.h"

namespace vossik {

namespace {

constexpr qsizetype largestLoad = 5'242'880;
constexpr int incompleteInterface = -4;

} // namespace

CoreBundles::CoreBundles(RustFfiBindings& bindings, LogLine log)
    : m_bindings(bindings)
    , m_log(std::move(log)) {}

bool CoreBundles::hasBundleRuntime() const {
    return m_bindings.isLoaded() && m_bindings.functions().vlk_bundle_load_many;
}

const Json* CoreBundles::bundleRuntimeCapability() {
    const auto known = [this] {
        const Json* const runtime = m_capabilities ? member(*m_capabilities, "bundle_runtime") : nullptr;
        return runtime && runtime->is_object() ? runtime : nullptr;
    };
    if (!known() && hasBundleRuntime())
        m_capabilities = m_bindings.queryCapabilities();
    return known();
}

std::optional<Json> CoreBundles::bundleStatus() {
    return hasBundleRuntime() ? m_bindings.readJson("bundleStatus", m_bindings.functions().vlk_bundle_status)
                              : std::nullopt;
}

bool CoreBundles::clearsKillSwitches() const {
    return m_bindings.isLoaded() && m_bindings.functions().vlk_bundle_set_session_key &&
           m_bindings.functions().vlk_bundle_clear_remote_kill_switch;
}

int CoreBundles::bundleSetClientIdentity(const Json& identity) {
    if (!hasBundleRuntime())
        return unsupportedByCore;
    const QByteArray text = jsonBytes(identity);
    const int code = m_bindings.functions().vlk_bundle_set_client_identity(text.constData());
    m_log(QStringLiteral("[VlkCore] bundleSetClientIdentity(%1B) -> %2").arg(text.size()).arg(code));
    return code;
}

int CoreBundles::bundleSetSessionKey(const QString& hex) {
    if (!m_bindings.isLoaded() || !m_bindings.functions().vlk_bundle_set_session_key)
        return unsupportedByCore;
    const int code = m_bindings.functions().vlk_bundle_set_session_key(hex.toLatin1().constData());
    m_log(QStringLiteral("[VlkCore] bundleSetSessionKey(%1B hex) -> %2").arg(hex.size()).arg(code));
    return code;
}

int CoreBundles::bundleClearRemoteKillSwitch(const QString& switchId, std::int64_t sequence) {
    if (!m_bindings.isLoaded() || !m_bindings.functions().vlk_bundle_clear_remote_kill_switch)
        return unsupportedByCore;
    const int code = m_bindings.functions().vlk_bundle_clear_remote_kill_switch(
        switchId.toUtf8().constData(), static_cast<std::uint64_t>(sequence));
    m_log(QStringLiteral("[VlkCore] bundleClearRemoteKillSwitch() -> %1").arg(code));
    return code;
}

// Not that of the bindings, which may be of another call on a worker.
QString CoreBundles::lastError() {
    const CoreFunctions& core = m_bindings.functions();
    return takeText(core.vlk_last_error(), core.vlk_frs).value_or(QString());
}

Task<int> CoreBundles::loadMany(Json envelopes) {
    if (!hasBundleRuntime())
        co_return incompleteInterface;
    co_return report("loadMany",
                     co_await onWorker([path = m_bindings.libraryPath(), envelopes = std::move(envelopes)] {
                         const QByteArray text = jsonBytes(envelopes);
                         if (text.size() > largestLoad)
                             throw ArgumentError(
                                 QStringLiteral("bundle load_many input exceeds 5 MiB cap (%1 UTF-8 bytes; "
                                                "%2 UTF-16 units)")
                                     .arg(text.size())
                                     .arg(QString::fromUtf8(text).size()));
                         return call(path, "vlk_bundle_load_many", text);
                     }));
}

Task<int> CoreBundles::activate(QString bundleId) {
    if (!hasBundleRuntime())
        co_return incompleteInterface;
    co_return report("activate", co_await onWorker([path = m_bindings.libraryPath(), id = bundleId.toUtf8()] {
                         return call(path, "vlk_bundle_activate", id);
                     }));
}

CoreBundles::Answer CoreBundles::call(const QString& libraryPath, const char* function,
                                      const QByteArray& argument) {
    const CoreLibrary library(libraryPath);
    Answer answer{library.get<std::int32_t(const char*)>({function})(argument.constData())};
    if (answer.code < 0)
        answer.error =
            takeText(library.get<char*()>({"vlk_last_error"})(), library.get<void(char*)>({"vlk_frs"}))
                .value_or(QString());
    return answer;
}

int CoreBundles::report(const char* call, const Answer& answer) const {
    if (answer.code < 0)
        m_log(QStringLiteral("[BundleRuntime] %1 failed: rc=%2 last_error=%3")
                  .arg(QString::fromLatin1(call), QString::number(answer.code), answer.error));
    return answer.code;
}

} // namespace vossik
