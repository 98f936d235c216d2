#include "foundation/windows_version.h"

#include "base/regex.h"

namespace vossik {

using namespace std::chrono_literals;

QString WindowsVersion::name() const {
    if (major >= 10)
        return build >= 22000 ? QStringLiteral("Windows 11") : QStringLiteral("Windows 10");
    if (major == 6 && minor == 3)
        return QStringLiteral("Windows 8.1");
    if (major == 6 && minor == 2)
        return QStringLiteral("Windows 8");
    if (major == 6 && minor == 1)
        return QStringLiteral("Windows 7");
    return QStringLiteral("Windows %1.%2").arg(major).arg(minor);
}

Task<WindowsVersion> detectWindowsVersion(QString systemText, CommandRunner& commands) {
    // "Windows 8.1" stands before "Windows 8", which it contains.
    constexpr struct {
        QStringView name;
        int major, minor;
    } known[] = {{u"Windows 11", 10, 0},
                 {u"Windows 10", 10, 0},
                 {u"Windows 8.1", 6, 3},
                 {u"Windows 8", 6, 2},
                 {u"Windows 7", 6, 1}};
    for (const auto& [name, major, minor] : known) {
        if (systemText.contains(name)) {
            const int build = regex(u"Build\\s+(\\d+)").match(systemText).captured(1).toInt();
            co_return WindowsVersion{major, minor, build};
        }
    }
    try {
        const CommandResult result =
            co_await commands.runChildProcess({.program = QStringLiteral("cmd"),
                                               .arguments = {QStringLiteral("/c"), QStringLiteral("ver")},
                                               .timeLimit = 10s});
        const QRegularExpressionMatch match =
            regex(u"(\\d+)\\.(\\d+)\\.(\\d+)").match(CommandRunner::decodeOutput(result.standardOutput));
        if (match.hasMatch())
            co_return WindowsVersion{match.captured(1).toInt(), match.captured(2).toInt(),
                                     match.captured(3).toInt()};
    } catch (const std::exception&) {
        // Whatever hides its version is taken for a present one.
    }
    co_return WindowsVersion();
}

} // namespace vossik
