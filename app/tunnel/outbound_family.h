// How many ways out of the running configuration carry TCP, and how many UDP.
#pragma once

#include "base/async/notifier.h"
#include "core_bridge/rust_ffi_bindings.h"

namespace vossik {

struct OutboundFamilyEntry {
    QString tag;
    bool supportsUdp = false;
    QString kind;

    bool operator==(const OutboundFamilyEntry&) const = default;
};

struct OutboundFamilySummary {
    std::int64_t tcp = 0;
    std::int64_t udp = 0;
    std::int64_t meta = 0;
    std::vector<OutboundFamilyEntry> byTag;
    bool hasByTagList = true; // older cores only count

    bool hasProxy() const;
    bool hasUdpProxy() const;
    bool operator==(const OutboundFamilySummary&) const = default;
};

class OutboundFamily {
public:
    OutboundFamily(RustFfiBindings& core, LogLine log);

    // Fails with a FormatError for a report of another form; the last summary then stays.
    OutboundFamilySummary refresh();
    const Notifier<OutboundFamilySummary>& summary() const { return m_summary; }

private:
    RustFfiBindings& m_core;
    const LogLine m_log;
    Notifier<OutboundFamilySummary> m_summary;
};

// Fails like `refresh`.
OutboundFamilySummary readOutboundFamily(const std::optional<Json>& capabilities);

} // namespace vossik
