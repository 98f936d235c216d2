#include "base/machine.h"

#include <QSysInfo>

namespace vossik {

QString operatingSystemVersion() {
    return QSysInfo::prettyProductName();
}

// Only the superuser may read it here, and keys must not change with who starts the client.
QByteArray smbiosTable() {
    return {};
}

} // namespace vossik
