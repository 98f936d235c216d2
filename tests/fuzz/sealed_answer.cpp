// An answer that the service did not seal never opens, and always fails in the same way.
#include "api/message_envelope.h"

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const std::optional<Json> envelope = parseJson(QByteArrayView(data, qsizetype(size)));
    if (!envelope)
        return 0;
    try {
        openMessage(*envelope, QByteArray(32, 'k'), 1'700'000'000);
        std::abort();
    } catch (const EnvelopeRefused&) {
    }
    return 0;
}
