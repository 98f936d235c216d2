// Changes the live proxy settings of Windows and confirms each change.
#pragma once

#include "system_proxy/internet_settings_registry.h"
#include "system_proxy/system_proxy.h"

namespace vossik {

class WindowsSystemProxy {
public:
    WindowsSystemProxy(WindowsSettings& settings, CommandRunner& commands, LogLine log);

    InternetSettingsRegistry& registry() { return m_registry; }
    Task<WinInetConnectionConfig> readConnection(std::optional<QString> connection);
    Task<QStringList> listEntryNames();

    Task<> applyConnection(WinInetConnectionConfig config);
    // Fails when it does not read back as written.
    Task<> applyConnectionVerified(WinInetConnectionConfig config);
    // Tells WinINet and the running programs.
    Task<> refreshInternetSettings();

    // Turns a proxy of ours off and proves it; true when there was one. Another one stays as it is.
    Task<bool> disableOwnedProxy(LocalPorts ports);
    // Takes our address out of settings that are switched off, where it would only be in the way.
    Task<> removeLeftoverAddress(LocalPorts ports);
    Task<> verifyDisabled(LocalPorts ports);

    // Ends when a power cut can undo nothing of this any more.
    Task<> flush();

    // From now on nobody is told of changes: the session ends, and windows that do not answer would cost the
    // time that is left.
    void stopNotifying() { m_isNotifying = false; }

private:
    Task<WinInetConnectionConfig> readNetwork();
    Task<> clearOwnedConnectionBlobs(LocalPorts ports);
    Task<> runScript(QString script, QString label);

    WindowsSettings& m_settings;
    CommandRunner& m_commands;
    const LogLine m_log;
    InternetSettingsRegistry m_registry;
    bool m_isNotifying = true;
};

// The binary form in which Windows keeps the network's options: a counter at 4, flags at 8, the length of the
// server's text at 12, and that text.
struct ConnectionSettingsBlob {
    static bool advertisesOwnedProxy(const QByteArray& bytes, LocalPorts ports);
    // None when it uses no proxy.
    static std::optional<QByteArray> withoutProxyFlag(QByteArray bytes);
};

} // namespace vossik
