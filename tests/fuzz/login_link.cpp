// Any program can hand a link to the client: it names an airport and a secret, or is none.
#include "account/quick_login_link.h"
#include "base/error.h"

#include <cstdlib>

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const QString text = QString::fromUtf8(data, qsizetype(size));
    for (const QString& link : {text, QStringLiteral("tolvenarx://login?") + text,
                                QStringLiteral("tolvenarx://confirm-desktop?") + text}) {
        try {
            const auto parsed = QuickLoginLink::parse(link);
            if (parsed && parsed->token.isEmpty() && parsed->sid.isEmpty())
                std::abort();
        } catch (const FormatError&) {
            // It lacks something.
        }
    }
    return 0;
}
