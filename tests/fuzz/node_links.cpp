// Whatever links hold, also in base64, their nodes can be compared, stored and read again.
#include "proxy_config/link_parsers.h"
#include "proxy_config/server_node.h"

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const LogLine silent = [](const QString&) {};
    const QByteArray bytes(data, qsizetype(size));
    const QString text = QString::fromUtf8(bytes);
    const QString encoded = QString::fromLatin1(bytes.toBase64());
    // The same bytes serve as plain links, as the query of a link that is otherwise complete, and
    // as base64 behind three schemes, because random input would seldom form valid base64 by
    // itself.
    const QString links = text + QStringLiteral("\nmorvane://p@h?") + text + QStringLiteral("\nss://") +
                          encoded + QStringLiteral("\nvmess://") + encoded + QStringLiteral("\ntarrick://") +
                          encoded;
    for (const ServerNode& node : parseLinkList(links, silent)) {
        // The hash itself does not matter; computing it must merely get through whatever the node
        // holds.
        qHash(node, 0);
        if (!parseJson(jsonBytes(node.toMap())))
            std::abort();
    }
    return 0;
}
