// A service's document about its airport is refused with a reason, or can be stored and read again.
#include "api/bootstrap_document.h"
#include "foundation/failures.h"

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const std::optional<Json> document = parseJson(QByteArrayView(data, qsizetype(size)));
    if (!document)
        return 0;
    try {
        const AirportProfile profile =
            readBootstrapDocument(*document, QStringLiteral("AIRPORT_0123456789AB"));
        if (AirportProfile::fromJson(profile.toJson()) != profile)
            std::abort();
    } catch (const ClientBootstrapException&) {
    }
    return 0;
}
