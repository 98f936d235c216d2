#include "system_proxy/system_route.h"

#include "base/text.h"
#include "system_proxy/windows_settings.h"

namespace vossik {

using namespace std::chrono_literals;

namespace {

const StoredName windowsMarker{QStringLiteral("windows_proxy_backup_marker")};
const StoredName gnomeMarker{QStringLiteral("linux_gnome_proxy_backup_marker")};
const StoredName kdeMarker{QStringLiteral("linux_kde_proxy_backup_marker")};

const QString registryKey = QStringLiteral("HKCU\\") + WindowsSettings::internetSettingsKey;

struct GnomeSetting {
    QString name;
    QString schema;
    QString key;
};
const GnomeSetting gnomeSettings[] = {
    {QStringLiteral("http_host"), QStringLiteral("org.gnome.system.proxy.http"), QStringLiteral("host")},
    {QStringLiteral("http_port"), QStringLiteral("org.gnome.system.proxy.http"), QStringLiteral("port")},
    {QStringLiteral("https_host"), QStringLiteral("org.gnome.system.proxy.https"), QStringLiteral("host")},
    {QStringLiteral("https_port"), QStringLiteral("org.gnome.system.proxy.https"), QStringLiteral("port")},
    {QStringLiteral("socks_host"), QStringLiteral("org.gnome.system.proxy.socks"), QStringLiteral("host")},
    {QStringLiteral("socks_port"), QStringLiteral("org.gnome.system.proxy.socks"), QStringLiteral("port")},
    {QStringLiteral("ignore_hosts"), QStringLiteral("org.gnome.system.proxy"),
     QStringLiteral("ignore-hosts")},
    {QStringLiteral("mode"), QStringLiteral("org.gnome.system.proxy"), QStringLiteral("mode")},
};
const QStringList kdeKeys{QStringLiteral("httpProxy"),  QStringLiteral("httpsProxy"),
                          QStringLiteral("socksProxy"), QStringLiteral("ftpProxy"),
                          QStringLiteral("NoProxyFor"), QStringLiteral("ProxyType")};

const QString windowsPrefix = QStringLiteral("windows_proxy_backup_");
const QString gnomePrefix = QStringLiteral("linux_gnome_proxy_backup_");
const QString kdePrefix = QStringLiteral("linux_kde_proxy_backup_");

QStringList withPrefix(const QString& prefix, const QStringList& names) {
    QStringList result;
    for (const QString& name : names)
        result += prefix + name;
    return result;
}

QStringList gnomePayload() {
    QStringList names;
    for (const GnomeSetting& setting : gnomeSettings)
        names += setting.name;
    return withPrefix(gnomePrefix, names);
}

} // namespace

SystemRoute::SystemRoute(Services services)
    : m_services(std::move(services)) {}

Task<bool> SystemRoute::sweepStaleProxies() {
    try {
        const bool isRestored = co_await sweep();
        if (!isRestored)
            m_services.log(QStringLiteral("[SystemRoute] Startup stale-proxy sweep found no backups"));
        co_return isRestored;
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[SystemRoute] Startup stale-proxy sweep failed: ") +
                       errorText(std::current_exception()));
        throw;
    }
}

Task<bool> SystemRoute::sweep() {
    if (m_services.system == System::windows) {
        if (!co_await readBackupMarker(windowsMarker))
            co_return false;
        m_services.log(QStringLiteral("[SystemRoute] Startup sweep restoring Windows proxy backup"));
        co_await restoreFromBackup(
            {QStringLiteral("Windows"), windowsMarker,
             withPrefix(windowsPrefix,
                        {QStringLiteral("enable"), QStringLiteral("server"), QStringLiteral("override")}),
             &SystemRoute::restoreWindowsBackup, &SystemRoute::turnWindowsProxyOff,
             QLatin1StringView("recovery"), QLatin1StringView("state")});
        co_return true;
    }

    try {
        m_desktopUser = m_services.findDesktopUser();
    } catch (const std::exception&) {
        m_services.log(
            QStringLiteral("[SystemRoute] Startup sweep could not resolve the desktop user; restoring "
                           "as the current user: ") +
            errorText(std::current_exception()));
    }
    bool isRestored = false;
    if (co_await readBackupMarker(gnomeMarker)) {
        m_services.log(QStringLiteral("[SystemRoute] Startup sweep restoring GNOME proxy backup"));
        co_await restoreFromBackup({QStringLiteral("GNOME"), gnomeMarker, gnomePayload(),
                                    &SystemRoute::restoreGnomeBackup, &SystemRoute::resetGnomeMode,
                                    QLatin1StringView("startup recovery"), QLatin1StringView("settings")});
        isRestored = true;
    }
    if (!co_await readBackupMarker(kdeMarker))
        co_return isRestored;
    m_kwriteconfig = co_await findKwriteconfig();
    if (m_kwriteconfig.isEmpty()) {
        m_services.log(
            QStringLiteral("[SystemRoute] Startup sweep found KDE backup marker but kwriteconfig is "
                           "unavailable; leaving marker for later restore"));
        co_return isRestored;
    }
    m_services.log(QStringLiteral("[SystemRoute] Startup sweep restoring KDE proxy backup"));
    co_await restoreFromBackup({QStringLiteral("KDE"), kdeMarker, withPrefix(kdePrefix, kdeKeys),
                                &SystemRoute::restoreKdeBackup, &SystemRoute::resetKdeProxyType,
                                QLatin1StringView("startup recovery"), QLatin1StringView("settings")});
    co_await notifyKdeProxyChanged();
    co_return true;
}

Task<bool> SystemRoute::readBackupMarker(StoredName marker) {
    try {
        co_return co_await m_services.storage.read(marker) == QStringLiteral("1");
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[SystemRoute] Failed to read backup marker %1: %2")
                           .arg(marker.text, errorText(std::current_exception())));
    }
    co_return false;
}

Task<QString> SystemRoute::payload(QString name) {
    co_return (co_await m_services.storage.read({name})).value_or(QString());
}

Task<> SystemRoute::restoreFromBackup(Backup backup) {
    const auto report = [this](const QString& text) {
        m_services.log(QStringLiteral("[SystemRoute] ") + text);
        m_services.journal(QStringLiteral("proxy-restore"), text);
    };
    std::exception_ptr failure;
    bool isRestored = false;
    try {
        if (co_await m_services.storage.read(backup.marker) != QStringLiteral("1")) {
            m_services.log(
                QStringLiteral("[SystemRoute] %1 proxy backup marker disappeared during %2; leaving "
                               "system proxy untouched")
                    .arg(backup.desktop, backup.occasion));
            co_return;
        }
        co_await (this->*backup.restore)();
        isRestored = true;
        co_await m_services.storage.remove(backup.marker);
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (failure) {
        report(QStringLiteral("%1 proxy restore failed: %2").arg(backup.desktop, errorText(failure)));
        if (!isRestored)
            co_await (this->*backup.lastResort)();
        std::rethrow_exception(failure);
    }
    // Without the marker, what stays of these does no harm.
    for (const QString& name : backup.payload) {
        try {
            co_await m_services.storage.remove({name});
        } catch (const std::exception&) {
            report(
                QStringLiteral("%1 proxy backup payload cleanup failed for %2 after successful restore: %3")
                    .arg(backup.desktop, name, errorText(std::current_exception())));
        }
    }
    m_services.log(
        QStringLiteral("[SystemRoute] Restored %1 proxy %2 from backup").arg(backup.desktop, backup.subject));
}

Task<> SystemRoute::restoreWindowsBackup() {
    const QString enable = trimmed(co_await payload(windowsPrefix + QStringLiteral("enable")));
    if (enable.isEmpty()) {
        co_await deleteRegistryValue(QStringLiteral("ProxyEnable"));
    } else {
        const std::optional<std::int64_t> number = parseRegistryNumber(enable);
        if (!number || *number < 0 || *number > UINT32_MAX)
            throw FormatError(QStringLiteral("Windows ProxyEnable backup is not a valid REG_DWORD"));
        co_await writeProxyEnable(*number);
    }
    co_await writeRegistryString(QStringLiteral("ProxyServer"),
                                 co_await payload(windowsPrefix + QStringLiteral("server")));
    co_await writeRegistryString(QStringLiteral("ProxyOverride"),
                                 co_await payload(windowsPrefix + QStringLiteral("override")));
}

Task<> SystemRoute::turnWindowsProxyOff() {
    try {
        co_await writeProxyEnable(0);
    } catch (const std::exception&) {
        const QString text = QStringLiteral("Windows proxy last-resort ProxyEnable=0 also failed: ") +
                             errorText(std::current_exception());
        m_services.log(QStringLiteral("[SystemRoute] ") + text);
        m_services.journal(QStringLiteral("proxy-restore"), text);
    }
}

Task<> SystemRoute::writeProxyEnable(std::int64_t number) {
    return runReg({QStringLiteral("add"), registryKey, QStringLiteral("/v"), QStringLiteral("ProxyEnable"),
                   QStringLiteral("/t"), QStringLiteral("REG_DWORD"), QStringLiteral("/d"),
                   QString::number(number), QStringLiteral("/f")},
                  QStringLiteral("write Windows registry DWORD ProxyEnable"));
}

Task<> SystemRoute::writeRegistryString(QString name, QString text) {
    if (text.isEmpty())
        return deleteRegistryValue(name);
    return runReg({QStringLiteral("add"), registryKey, QStringLiteral("/v"), name, QStringLiteral("/t"),
                   QStringLiteral("REG_SZ"), QStringLiteral("/d"), text, QStringLiteral("/f")},
                  QStringLiteral("write Windows registry string ") + name);
}

Task<> SystemRoute::deleteRegistryValue(QString name) {
    std::exception_ptr failure;
    try {
        co_await runReg(
            {QStringLiteral("delete"), registryKey, QStringLiteral("/v"), name, QStringLiteral("/f")},
            QStringLiteral("delete Windows registry value ") + name);
        co_return;
    } catch (const CommandFailure&) {
        failure = std::current_exception();
    }
    const auto query = [this](QStringList more) {
        return m_services.commands.runChildProcess(
            {.program = QStringLiteral("reg"),
             .arguments = QStringList{QStringLiteral("query"), registryKey} + more});
    };
    const CommandResult value = co_await query({QStringLiteral("/v"), name});
    const CommandResult key = co_await query({});
    const bool isAbsent = value.exitCode != 0 && key.exitCode == 0;
    if (!isAbsent)
        std::rethrow_exception(failure);
}

Task<> SystemRoute::runReg(QStringList arguments, QString label) {
    const Command command{.program = QStringLiteral("reg"), .arguments = arguments, .label = label};
    const CommandResult result = co_await m_services.commands.runChildProcess(command);
    if (result.exitCode == 0)
        co_return;
    QStringList parts{QStringLiteral("%1 exit=%2").arg(label).arg(result.exitCode)};
    if (const QString text = trimmed(CommandRunner::decodeOutput(result.standardError)); !text.isEmpty())
        parts += QStringLiteral("stderr=") + text;
    if (const QString text = trimmed(CommandRunner::decodeOutput(result.standardOutput)); !text.isEmpty())
        parts += QStringLiteral("stdout=") + text;
    throw CommandFailure(command, parts.join(QStringLiteral(", ")));
}

Task<CommandResult> SystemRoute::runNetworksetup(QStringList arguments) {
    const auto start = m_services.clock.steady();
    CommandResult result = co_await m_services.commands.runChildProcess(
        {.program = QStringLiteral("/usr/sbin/networksetup"),
         .arguments = arguments,
         .timeLimit = 5s,
         .environment = {{QStringLiteral("LC_ALL"), QStringLiteral("C")}}});
    if (m_services.clock.steady() - start >= 5s)
        throw TimeoutError(
            QStringLiteral("networksetup %1 exceeded its hard deadline").arg(arguments.join(u' ')));
    co_return result;
}

Task<> SystemRoute::restoreGnomeBackup() {
    for (const GnomeSetting& setting : gnomeSettings) {
        const QString value = co_await payload(gnomePrefix + setting.name);
        if (!value.isEmpty())
            co_await runChecked(QStringLiteral("gsettings"),
                                {QStringLiteral("set"), setting.schema, setting.key, value},
                                QStringLiteral("set %1 %2").arg(setting.schema, setting.key));
    }
}

Task<> SystemRoute::resetGnomeMode() {
    try {
        co_await runAsDesktopUser(QStringLiteral("gsettings"),
                                  {QStringLiteral("set"), QStringLiteral("org.gnome.system.proxy"),
                                   QStringLiteral("mode"), QStringLiteral("none")});
    } catch (const std::exception&) {
        // The restore's own failure is the one that counts.
    }
}

QStringList SystemRoute::kdeArguments(const QString& key, const QString& value) const {
    return {QStringLiteral("--file"),
            QStringLiteral("kioslaverc"),
            QStringLiteral("--group"),
            QStringLiteral("Proxy Settings"),
            QStringLiteral("--key"),
            key,
            value};
}

Task<> SystemRoute::restoreKdeBackup() {
    for (const QString& key : kdeKeys) {
        const QString value = co_await payload(kdePrefix + key);
        const bool isSet = !value.isEmpty();
        co_await runChecked(
            m_kwriteconfig, kdeArguments(key, isSet ? value : QStringLiteral("--delete")),
            QStringLiteral("%1 KDE %2").arg(isSet ? QStringLiteral("set") : QStringLiteral("delete"), key));
    }
}

Task<> SystemRoute::resetKdeProxyType() {
    try {
        co_await runAsDesktopUser(m_kwriteconfig,
                                  kdeArguments(QStringLiteral("ProxyType"), QStringLiteral("0")));
    } catch (const std::exception&) {
        // The restore's own failure is the one that counts.
    }
}

Task<QString> SystemRoute::findKwriteconfig() {
    for (const QString& tool : {QStringLiteral("kwriteconfig6"), QStringLiteral("kwriteconfig5")}) {
        try {
            const CommandResult result = co_await runAsDesktopUser(tool, {QStringLiteral("--version")});
            // Behind `env`, a program that is missing has this exit code.
            if (result.exitCode != 127)
                co_return tool;
        } catch (const std::exception&) {
            // Not installed.
        }
    }
    co_return QString();
}

Task<> SystemRoute::notifyKdeProxyChanged() {
    const QString what = QStringLiteral("[SystemRoute] Linux (KDE) dbus-send reparseSlaveConfiguration ");
    try {
        const CommandResult result = co_await runAsDesktopUser(
            QStringLiteral("dbus-send"),
            {QStringLiteral("--type=signal"), QStringLiteral("/KIO/Scheduler"),
             QStringLiteral("org.kde.KIO.Scheduler.reparseSlaveConfiguration"), QStringLiteral("string:")});
        if (result.exitCode != 0)
            m_services.log(what + QStringLiteral("failed: exit=%1").arg(result.exitCode));
    } catch (const std::exception&) {
        m_services.log(what + QStringLiteral("threw: ") + errorText(std::current_exception()));
    }
}

Task<CommandResult> SystemRoute::runAsDesktopUser(QString program, QStringList arguments) {
    if (m_desktopUser) {
        const QString runtime = QStringLiteral("/run/user/%1").arg(m_desktopUser->id);
        const QStringList inner =
            QStringList{QStringLiteral("env"),
                        QStringLiteral("-u"),
                        QStringLiteral("XDG_CONFIG_HOME"),
                        QStringLiteral("DBUS_SESSION_BUS_ADDRESS=unix:path=%1/bus").arg(runtime),
                        QStringLiteral("XDG_RUNTIME_DIR=") + runtime,
                        program} +
            arguments;
        if (m_desktopUser->hasSudo) {
            program = QStringLiteral("sudo");
            arguments = QStringList{QStringLiteral("-n"), QStringLiteral("-u"), m_desktopUser->name,
                                    QStringLiteral("-H"), QStringLiteral("--")} +
                        inner;
        } else {
            program = QStringLiteral("runuser");
            arguments = QStringList{QStringLiteral("-u"), m_desktopUser->name, QStringLiteral("--")} + inner;
        }
    }
    return m_services.commands.runChildProcess({.program = program, .arguments = arguments});
}

Task<> SystemRoute::runChecked(QString program, QStringList arguments, QString label) {
    const Command command{.program = program, .arguments = arguments, .label = label};
    CommandResult result;
    try {
        result = co_await runAsDesktopUser(program, arguments);
    } catch (const std::exception&) {
        const QString error = errorText(std::current_exception());
        m_services.log(
            QStringLiteral("[SystemRoute] Linux %1 failed to spawn \"%2\": %3").arg(label, program, error));
        throw CommandFailure(command, QStringLiteral("%1 spawn: %2").arg(label, error));
    }
    if (result.exitCode == 0)
        co_return;
    const QString ending = QStringLiteral("exit=%1 stderr=%2")
                               .arg(result.exitCode)
                               .arg(trimmed(CommandRunner::decodeOutput(result.standardError)));
    m_services.log(QStringLiteral("[SystemRoute] Linux %1 failed: \"%2\" %3").arg(label, program, ending));
    throw CommandFailure(command, QStringLiteral("%1 %2").arg(label, ending));
}

} // namespace vossik
