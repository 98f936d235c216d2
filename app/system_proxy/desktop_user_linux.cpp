#include "system_proxy/system_route.h"

#include <QDir>
#include <QStandardPaths>
#include <pwd.h>
#include <unistd.h>

namespace vossik {

std::optional<DesktopUser> findDesktopUser() {
    if (geteuid() != 0)
        return std::nullopt;
    // Who has started the client as root, else the first who has a session.
    QByteArray id = qgetenv("SUDO_UID");
    if (id.isEmpty())
        id = qgetenv("PKEXEC_UID");
    for (const QString& folder :
         QDir(QStringLiteral("/run/user")).entryList(QDir::Dirs | QDir::NoDotAndDotDot))
        if (id.isEmpty() && folder != QStringLiteral("0"))
            id = folder.toUtf8();
    const passwd* user = id.isEmpty() ? nullptr : getpwuid(id.toUInt());
    if (!user)
        throw SystemError(QStringLiteral("no user is logged in"));
    return DesktopUser{QString::fromLocal8Bit(user->pw_name), user->pw_uid,
                       !QStandardPaths::findExecutable(QStringLiteral("sudo")).isEmpty()};
}

} // namespace vossik
