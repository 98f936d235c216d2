#include "diagnostics/system_tools.h"

#include <QStringDecoder>
#include <windows.h>

namespace vossik {

Command pingCommand(const QString& host) {
    return {.program = QStringLiteral("ping"),
            .arguments = {QStringLiteral("-n"), QStringLiteral("4"), QStringLiteral("-w"),
                          QStringLiteral("2000"), host}};
}

Command flushDnsCommand() {
    return {.program = QStringLiteral("ipconfig"), .arguments = {QStringLiteral("/flushdns")}};
}

// Most of them write in the code page of consoles, which in many languages is not that of the system.
QString systemText(const QByteArray& output) {
    QStringDecoder utf8(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    const QString text = utf8(output);
    if (!utf8.hasError())
        return text;
    std::wstring converted(std::size_t(output.size()), L'\0'); // never longer than the bytes
    converted.resize(std::size_t(MultiByteToWideChar(CP_OEMCP, 0, output.constData(), int(output.size()),
                                                     converted.data(), int(converted.size()))));
    return QString::fromStdWString(converted);
}

} // namespace vossik
