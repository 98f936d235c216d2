#include "diagnostics/system_tools.h"

#include <QStringDecoder>

namespace vossik {

Command pingCommand(const QString& host) {
    return {.program = QStringLiteral("ping"),
            .arguments = {QStringLiteral("-n"), QStringLiteral("4"), QStringLiteral("-w"),
                          QStringLiteral("2000"), host}};
}

Command flushDnsCommand() {
    return {.program = QStringLiteral("ipconfig"), .arguments = {QStringLiteral("/flushdns")}};
}

// Most of them write in the code page of the system.
QString systemText(const QByteArray& output) {
    QStringDecoder utf8(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    const QString text = utf8(output);
    return utf8.hasError() ? QString::fromLocal8Bit(output) : text;
}

} // namespace vossik
