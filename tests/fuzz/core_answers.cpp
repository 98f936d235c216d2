// What the core tells of its work is read, or refused as no proper text.
#include "core_bridge/cored_client.h"
#include "core_bridge/latency_probe.h"

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const QByteArrayView text(data, qsizetype(size));
    ProbeResult::parse(text);
    try {
        TrafficSnapshot::parse(text);
    } catch (const FormatError&) {
    }
    return 0;
}
