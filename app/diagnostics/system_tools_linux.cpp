/*
 * Builds the Linux command lines for pinging a host and emptying the DNS cache, without running
 * them, and turns the bytes of such programs into text.
 */
#include "diagnostics/system_tools.h"

namespace vossik {

Command pingCommand(const QString& host) {
    return {.program = QStringLiteral("ping"),
            .arguments = {QStringLiteral("-c"), QStringLiteral("4"), QStringLiteral("-W"),
                          QStringLiteral("2"), host}};
}

Command flushDnsCommand() {
    return {.program = QStringLiteral("resolvectl"), .arguments = {QStringLiteral("flush-caches")}};
}

QString systemText(const QByteArray& output) {
    return CommandRunner::decodeOutput(output);
}

} // namespace vossik
