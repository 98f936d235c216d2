// Whatever a subscription holds, each of its nodes gives a whole configuration for the core or a failure of
// ours.
#include "proxy_config/proxy_config.h"
#include "proxy_config/subscription_content.h"

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const LogLine silent = [](const QString&) {};
    const QString text = QString::fromUtf8(data, qsizetype(size));
    const QList<ServerNode> nodes = parseSubscriptionContentOnWorker(text, silent);
    for (const ServerNode& node : nodes) {
        try {
            const Json configuration =
                ProxyConfig::assemble({.node = node, .chainExitNode = nodes.first()},
                                      {.apiDnsServers = {}, .now = {}, .log = silent, .print = silent});
            if (!parseJson(jsonBytes(configuration)))
                std::abort();
        } catch (const Error&) {
        }
    }
    return 0;
}
