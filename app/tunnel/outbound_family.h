// How many ways out of the running configuration carry TCP, and how many UDP.
#pragma once

#include "core_bridge/rust_ffi_bindings.h"

namespace vossik {

struct OutboundFamilyEntry {
    QString tag;
    bool supportsUdp = false;
    QString kind;
};

struct OutboundFamilySummary {
    std::int64_t tcp = 0;
    std::int64_t udp = 0;
    std::vector<OutboundFamilyEntry> byTag;
    bool hasByTagList = true; // older cores only count

    bool hasProxy() const;
    bool hasUdpProxy() const;
};

// Fails with a FormatError for a report of another form.
OutboundFamilySummary readOutboundFamily(const std::optional<Json>& capabilities);
// Logs it when the airport has no way out for UDP. Fails in the same way.
void checkOutboundFamily(RustFfiBindings& core, const LogLine& log);

} // namespace vossik
