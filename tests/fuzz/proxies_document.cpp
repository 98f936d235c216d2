// The same for documents, whose aliases and nesting must not blow up either.
#include "proxy_config/server_node.h"
#include "proxy_config/subscription_content.h"

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const LogLine silent = [](const QString&) {};
    const QString text = QStringLiteral("proxies:\n") + QString::fromUtf8(data, qsizetype(size));
    for (const ServerNode& node : parseProxiesDocument(text, silent)) {
        qHash(node, 0);
        if (!parseJson(jsonBytes(node.toMap())))
            std::abort();
    }
    return 0;
}
