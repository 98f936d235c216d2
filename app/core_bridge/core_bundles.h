// The policy bundles in the core: signed documents by which the service steers its clients, and stops them.
#pragma once

#include "core_bridge/rust_ffi_bindings.h"

namespace vossik {

class CoreBundles {
public:
    CoreBundles(RustFfiBindings& bindings, LogLine log);

    bool isLoaded() const { return m_bindings.isLoaded(); }
    // False before the library is loaded, and for a core that lacks one of the functions that belong
    // together.
    bool hasBundleRuntime() const;
    // What the core tells of its bundle runtime, read until it does; null when it has none or is not loaded
    // yet.
    const Json* bundleRuntimeCapability();
    std::optional<Json> bundleStatus();
    // Whether `bundleClearRemoteKillSwitch` can ever succeed, which takes the key too.
    bool clearsKillSwitches() const;
    QString coreVersion() { return m_bindings.coreVersionText(); }

    // These answer the core's code: 0 for success, `unsupportedByCore` when it lacks the function.
    int bundleSetClientIdentity(const Json& identity);
    int bundleSetSessionKey(const QString& hex);
    int bundleClearRemoteKillSwitch(const QString& switchId, std::int64_t sequence);
    // Of the call of these that was made last.
    QString lastError();

    // On a worker. Gives how many envelopes the core has taken, or a code below zero. Fails with an
    // ArgumentError, and without a call, when there is too much of them.
    Task<int> loadMany(Json envelopes);
    // The same for one that was loaded; 0 when it holds now.
    Task<int> activate(QString bundleId);

private:
    struct Answer {
        int code = 0;
        QString error;
    };
    static Answer call(const QString& libraryPath, const char* function, const QByteArray& argument);
    int report(const char* call, const Answer& answer) const;

    RustFfiBindings& m_bindings;
    const LogLine m_log;
    std::optional<Json> m_capabilities;
};

} // namespace vossik
