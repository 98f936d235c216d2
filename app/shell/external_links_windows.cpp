#include "shell/external_links.h"

#include <shlobj.h>

namespace vossik {

std::optional<Command> commandThatOpens(const QUrl& link) {
    wchar_t folder[MAX_PATH];
    const UINT length = GetSystemDirectoryW(folder, MAX_PATH);
    // An administrator's browser would have his rights.
    if (IsUserAnAdmin() || length == 0 || length >= MAX_PATH)
        return std::nullopt;
    // Encoded, so that nothing in the link is taken for another argument.
    return Command{
        .program = QString::fromWCharArray(folder, int(length)) + QStringLiteral("\\rundll32.exe"),
        .arguments = {QStringLiteral("url.dll,FileProtocolHandler"), QString::fromLatin1(link.toEncoded())},
        .label = QStringLiteral("open link")};
}

} // namespace vossik
