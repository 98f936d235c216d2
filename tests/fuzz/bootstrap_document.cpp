// Whatever a server sends as an airport's document, it is refused by name or can be written and read again.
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
    } catch (const ClientBootstrapException& refusal) {
        if (refusal.message().isEmpty())
            std::abort();
    }
    return 0;
}
