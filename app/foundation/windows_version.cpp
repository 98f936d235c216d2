#include "foundation/windows_version.h"

#include "base/regex.h"

namespace vossik {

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

WindowsVersion windowsVersionOf(const QString& systemText) {
    static const QRegularExpression numbers = regex(u"(\\d+)\\.(\\d+) \\(Build (\\d+)\\)$");
    const QRegularExpressionMatch match = numbers.match(systemText);
    if (!match.hasMatch())
        return {};
    return {match.captured(1).toInt(), match.captured(2).toInt(), match.captured(3).toInt()};
}

} // namespace vossik
