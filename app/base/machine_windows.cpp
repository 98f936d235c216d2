#include "base/machine.h"

#include <QOperatingSystemVersion>
#include <QSettings>
#include <windows.h>

namespace vossik {

// Old sealed values have this text in their key, so its form stays.
QString operatingSystemVersion() {
    const QSettings system(
        QStringLiteral("HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion"),
        QSettings::NativeFormat);
    const auto version = QOperatingSystemVersion::current();
    return QStringLiteral("\"%1\" %2.%3 (Build %4)")
        .arg(system.value(QStringLiteral("ProductName")).toString())
        .arg(version.majorVersion())
        .arg(version.minorVersion())
        .arg(version.microVersion());
}

QByteArray smbiosTable() {
    constexpr DWORD rawSmbios = 0x52534D42; // 'RSMB'
    QByteArray table(GetSystemFirmwareTable(rawSmbios, 0, nullptr, 0), '\0');
    const UINT written = GetSystemFirmwareTable(rawSmbios, 0, table.data(), static_cast<DWORD>(table.size()));
    return written <= static_cast<UINT>(table.size()) ? table.first(written) : QByteArray();
}

} // namespace vossik
