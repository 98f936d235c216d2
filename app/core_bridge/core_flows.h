// The records that the native core keeps of closed connections.
#pragma once

#include "core_bridge/rust_ffi_bindings.h"

namespace vossik {

// Reads a record's key "<32 hexadecimal digits>:<revision>"; none for any other text.
std::optional<Json> readFlowKey(const QString& key);

// All of it answers "nothing" while the library is not loaded.
class CoreFlows {
public:
    explicit CoreFlows(RustFfiBindings& bindings);

    // An object whose "flows" are the latest closed connections, at most 200.
    std::optional<Json> recentFlowsJson(int limit);
    // What a report may tell of the latest ones: a list of four at most, without the addresses.
    Json summarizeRecentFlows(std::optional<std::chrono::system_clock::time_point> time = {});
    // The same as above for those not acknowledged yet; the recent ones when the core cannot tell them apart.
    std::optional<Json> pendingFlowsJson(int limit = 200);
    bool canAcknowledge() const;
    QString coreVersion();
    // Takes up to 500 keys "<32 hexadecimal digits>:<revision>". One bad key rejects all.
    bool acknowledgeUploadedFlows(const QStringList& keys);

private:
    RustFfiBindings& m_bindings;
};

} // namespace vossik
