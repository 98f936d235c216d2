// A document about ways through the core is refused with a reason, or leads only to proper addresses.
#include "api/api_transport_document.h"

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    try {
        const ApiTransportDocument document = ApiTransportDocument::parse(
            QString::fromUtf8(data, qsizetype(size)), QStringLiteral("AIRPORT_0123456789AB"));
        for (const QString& origin : document.origins)
            if (!origin.startsWith(u"https://"))
                std::abort();
    } catch (const FormatError&) {
    }
    return 0;
}
