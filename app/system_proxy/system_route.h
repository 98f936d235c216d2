// Puts back the proxy settings that an earlier release of the client has left in secure storage.
#pragma once

#include "base/command_runner.h"
#include "foundation/secure_storage.h"

namespace vossik {

// Who sits before the screen, when the client itself runs as another user.
struct DesktopUser {
    QString name;
    std::int64_t id = 0;
    bool hasSudo = false; // else `runuser` reaches him
};

class SystemRoute {
public:
    enum class System { windows, linux };

    struct Services {
        System system;
        CommandRunner& commands;
        SecureStorageService& storage;
        Clock& clock;
        LogLine log;
        JournalLine journal;
        std::function<std::optional<DesktopUser>()> findDesktopUser; // for Linux; may fail
    };

    explicit SystemRoute(Services services);

    // Once at each start. Tells whether there was something to put back; fails after it has logged why, and
    // the next start tries again.
    Task<bool> sweepStaleProxies();

    // For a Mac: fails with a TimeoutError when the program has to be ended, whatever its exit code is
    // otherwise.
    Task<CommandResult> runNetworksetup(QStringList arguments);

private:
    // One desktop's backup: a marker says that it is whole.
    struct Backup {
        QString desktop;
        StoredName marker;
        QStringList payload; // the names of its values in secure storage
        Task<> (SystemRoute::*restore)();
        Task<> (SystemRoute::*lastResort)(); // leaves the desktop without a proxy
        QLatin1StringView occasion, subject; // as the log words them
    };

    Task<bool> sweep();
    Task<bool> readBackupMarker(StoredName marker);
    Task<> restoreFromBackup(Backup backup);
    Task<QString> payload(QString name);

    Task<> restoreWindowsBackup();
    Task<> turnWindowsProxyOff();
    Task<> writeProxyEnable(std::int64_t number);
    Task<> writeRegistryString(QString name, QString text);
    Task<> deleteRegistryValue(QString name);
    Task<> runReg(QStringList arguments, QString label);

    Task<> restoreGnomeBackup();
    Task<> resetGnomeMode();
    Task<> restoreKdeBackup();
    Task<> resetKdeProxyType();
    Task<QString> findKwriteconfig();
    Task<> notifyKdeProxyChanged();
    QStringList kdeArguments(const QString& key, const QString& value) const;
    Task<CommandResult> runAsDesktopUser(QString program, QStringList arguments);
    Task<> runChecked(QString program, QStringList arguments, QString label);

    const Services m_services;
    std::optional<DesktopUser> m_desktopUser;
    QString m_kwriteconfig;
};

// None when the client runs as the user himself. Fails when nobody can be found.
std::optional<DesktopUser> findDesktopUser();

} // namespace vossik
