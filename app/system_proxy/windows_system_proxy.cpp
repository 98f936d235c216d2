#include "system_proxy/windows_system_proxy.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "system_proxy/powershell_scripts.h"
#include "system_proxy/proxy_rules.h"

#include <QtEndian>

namespace vossik {

using Config = WinInetConnectionConfig;
using enum InternetSetting;

namespace {

const QStringList blobNames{QStringLiteral("DefaultConnectionSettings"),
                            QStringLiteral("SavedLegacySettings")};

std::uint32_t wordAt(const QByteArray& bytes, int offset) {
    return qFromLittleEndian<std::uint32_t>(bytes.constData() + offset);
}

} // namespace

WindowsSystemProxy::WindowsSystemProxy(WindowsSettings& settings, CommandRunner& commands, LogLine log)
    : m_settings(settings)
    , m_commands(commands)
    , m_log(std::move(log))
    , m_registry(settings, commands, m_log) {}

Task<Config> WindowsSystemProxy::readConnection(std::optional<QString> connection) {
    return onWorker([&settings = m_settings, connection] { return settings.readConnection(connection); });
}

Task<QStringList> WindowsSystemProxy::listEntryNames() {
    return onWorker([&settings = m_settings] { return settings.listEntryNames(); });
}

Task<> WindowsSystemProxy::applyConnection(Config config) {
    try {
        co_await onWorker([&settings = m_settings, config, isNotifying = m_isNotifying] {
            settings.writeConnection(config);
            if (isNotifying)
                settings.notifySettingsChanged();
        });
        co_return;
    } catch (const std::exception&) {
        m_log(QStringLiteral("[OrmicCore] wininet FFI apply failed, falling back to PowerShell (expected on "
                             "non-x64 or if wininet.dll is missing): ") +
              errorText(std::current_exception()));
    }
    try {
        co_await runScript(applyConnectionScript(config),
                           QStringLiteral("Apply Windows per-connection proxy via WinInet"));
    } catch (const std::exception&) {
        throw StateError(QStringLiteral("PowerShell WinInet configuration failed"));
    }
}

Task<> WindowsSystemProxy::applyConnectionVerified(Config config) {
    co_await applyConnection(config);
    const Config effective = co_await readConnection(config.connection);
    if (!effective.sameAs(config))
        throw StateError(QStringLiteral("WinInet effective configuration did not read back as applied"));
}

Task<> WindowsSystemProxy::refreshInternetSettings() {
    if (!m_isNotifying)
        co_return;
    try {
        co_await onWorker([&settings = m_settings] { settings.notifySettingsChanged(); });
        co_return;
    } catch (const std::exception&) {
        m_log(QStringLiteral("[OrmicCore] wininet FFI refresh failed, falling back to PowerShell: ") +
              errorText(std::current_exception()));
    }
    try {
        co_await runScript(refreshSettingsScript(), QStringLiteral("Refresh Windows Internet Settings"));
    } catch (const CommandFailure& failure) {
        m_log(QStringLiteral(
                  "[OrmicCore] WinInet refresh failed, registry write still applied: %1. On Windows 7 "
                  "SP1 without .NET Framework 3.5 SP1 this is expected — already-running apps will "
                  "pick up the new proxy state on next launch.")
                  .arg(failure.text()));
    }
}

Task<> WindowsSystemProxy::runScript(QString script, QString label) {
    co_await m_commands.run({.program = QStringLiteral("powershell"),
                             .arguments = {QStringLiteral("-NoProfile"), QStringLiteral("-Command"), script},
                             .label = label});
}

Task<> WindowsSystemProxy::clearOwnedConnectionBlobs(LocalPorts ports) {
    for (const QString& name : blobNames) {
        try {
            const auto data = m_settings.queryValue(WindowsSettings::connectionsKey, name);
            if (!data || !ConnectionSettingsBlob::advertisesOwnedProxy(data->bytes, ports))
                continue;
            if (const auto cleared = ConnectionSettingsBlob::withoutProxyFlag(data->bytes))
                m_settings.setValue(WindowsSettings::connectionsKey, name,
                                    {RegistryValueData::binary, *cleared});
            m_log(QStringLiteral("[OrmicCore] Windows %1 still advertised our proxy after disable; cleared "
                                 "PROXY_TYPE_PROXY directly")
                      .arg(name));
        } catch (const std::exception&) {
            m_log(QStringLiteral("[OrmicCore] Windows %1 proxy clear failed: %2")
                      .arg(name, errorText(std::current_exception())));
        }
    }
    co_await refreshInternetSettings();
}

// Where it cannot be read, the registry alone is put right.
Task<Config> WindowsSystemProxy::readNetwork() {
    try {
        co_return co_await readConnection(std::nullopt);
    } catch (const std::exception&) {
        m_log(QStringLiteral("[OrmicCore] WinInet read failed, going on with the registry alone: ") +
              errorText(std::current_exception()));
    }
    co_return Config();
}

Task<bool> WindowsSystemProxy::disableOwnedProxy(LocalPorts ports) {
    const Config network = co_await readNetwork();
    co_await clearOwnedConnectionBlobs(ports);
    const RegistryValueState enable = co_await m_registry.readValue(ProxyEnable);
    const RegistryValueState server = co_await m_registry.readValue(ProxyServer);
    const bool isEnabled = enable.asNumber() == 1;
    if (!isEnabled || !ProxyServerString::pointsToOwnedProxy(server.trimmedText(), ports)) {
        m_log(QStringLiteral("[OrmicCore] proxy_restore_skipped_foreign platform=windows"));
        if (!isEnabled)
            co_await verifyDisabled(ports);
        co_return false;
    }

    co_await m_registry.writeValue(ProxyEnable, RegistryValueState::number(0));
    co_await m_registry.writeValue(ProxyServer, {});
    co_await refreshInternetSettings();
    if (pointsToOwnedProxy(network, ports)) {
        QString failure;
        try {
            co_await applyConnectionVerified(network.withoutProxy());
        } catch (const std::exception&) {
            failure = errorText(std::current_exception());
        }
        if (!failure.isEmpty()) {
            m_log(QStringLiteral(
                      "[OrmicCore] WinInet proxy disable failed, falling back to registry refresh only: ") +
                  failure);
            co_await refreshInternetSettings();
        }
    }
    co_await clearOwnedConnectionBlobs(ports);
    co_await verifyDisabled(ports);
    co_return true;
}

Task<> WindowsSystemProxy::removeLeftoverAddress(LocalPorts ports) {
    const Config network = co_await readNetwork();
    if (!(network.flags & Config::proxy) && ProxyServerString::pointsToOwnedProxy(network.server, ports))
        co_await applyConnection(network.withoutProxy());
    const RegistryValueState enable = co_await m_registry.readValue(ProxyEnable);
    const RegistryValueState server = co_await m_registry.readValue(ProxyServer);
    if (enable.asNumber() != 1 && ProxyServerString::pointsToOwnedProxy(server.trimmedText(), ports))
        co_await m_registry.writeValue(ProxyServer, {});
}

Task<> WindowsSystemProxy::verifyDisabled(LocalPorts ports) {
    if (const auto number = (co_await m_registry.readValue(ProxyEnable)).asNumber(); number && number != 0)
        throw StateError(QStringLiteral("Windows ProxyEnable is not 0 after disable"));
    const RegistryValueState server = co_await m_registry.readValue(ProxyServer);
    if (ProxyServerString::pointsToOwnedProxy(server.trimmedText(), ports))
        throw StateError(QStringLiteral("Windows ProxyServer still points to owned proxy after disable"));
    for (const QString& name : blobNames) {
        std::optional<RegistryValueData> data;
        try {
            data = m_settings.queryValue(WindowsSettings::connectionsKey, name);
        } catch (const std::exception&) {
            m_log(QStringLiteral("[OrmicCore] Windows %1 read failed during verify: %2")
                      .arg(name, errorText(std::current_exception())));
        }
        if (data && ConnectionSettingsBlob::advertisesOwnedProxy(data->bytes, ports))
            throw StateError(
                QStringLiteral("Windows %1 still advertises our proxy after disable — browsers would "
                               "keep dialling a port we no longer serve")
                    .arg(name));
    }
}

Task<> WindowsSystemProxy::flush() {
    // At the end of the session the system does it.
    if (!m_isNotifying)
        co_return;
    try {
        co_await onWorker([&settings = m_settings] { settings.flush(); });
    } catch (const std::exception&) {
        m_log(QStringLiteral("[OrmicCore] Internet Settings flush failed: ") +
              errorText(std::current_exception()));
    }
}

bool ConnectionSettingsBlob::advertisesOwnedProxy(const QByteArray& bytes, LocalPorts ports) {
    if (bytes.size() < 16 || !(wordAt(bytes, 8) & Config::proxy))
        return false;
    const std::uint32_t length = wordAt(bytes, 12);
    return length <= bytes.size() - 16 &&
           ProxyServerString::pointsToOwnedProxy(QString::fromLatin1(bytes.mid(16, length)), ports);
}

std::optional<QByteArray> ConnectionSettingsBlob::withoutProxyFlag(QByteArray bytes) {
    if (bytes.size() < 16 || !(wordAt(bytes, 8) & Config::proxy))
        return std::nullopt;
    qToLittleEndian(wordAt(bytes, 4) + 1, bytes.data() + 4);
    qToLittleEndian((wordAt(bytes, 8) & ~Config::proxy) | Config::direct, bytes.data() + 8);
    return bytes;
}

} // namespace vossik
