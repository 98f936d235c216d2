// The proxy settings of a Windows user, in the places where Windows keeps them.
#pragma once

#include "base/enumeration.h"
#include "base/json.h"

#include <array>

namespace vossik {

// What programs read that do not ask WinINet.
VOSSIK_ENUMERATION(InternetSetting, ProxyEnable, ProxyServer, ProxyOverride, AutoConfigURL, AutoDetect)

// One of these values as read or to be written.
struct RegistryValueState {
    bool exists = false;
    QString type; // "REG_DWORD", "REG_SZ" or "REG_EXPAND_SZ"
    QString data; // a number as "0x1" or "1"

    static RegistryValueState number(std::uint32_t value);
    static RegistryValueState text(QString value);
    // Whatever is no such value reads as absent.
    static RegistryValueState fromJson(const Json* value);
    Json toJson() const;

    // The data without blanks around it; empty for an absent value.
    QString trimmedText() const;
    std::optional<std::int64_t> asNumber() const;
    // Numbers by their value, all else as it is written.
    bool sameAs(const RegistryValueState& other) const;
};

// "0x1f" or "31".
std::optional<std::int64_t> parseRegistryNumber(QStringView text);

class RegistryValues {
public:
    RegistryValueState& operator[](InternetSetting setting) { return m_values[std::size_t(setting)]; }
    const RegistryValueState& operator[](InternetSetting setting) const {
        return m_values[std::size_t(setting)];
    }
    bool sameAs(const RegistryValues& other) const;

private:
    std::array<RegistryValueState, 5> m_values;
};

// The proxy options that WinINet keeps for one connection.
struct WinInetConnectionConfig {
    static constexpr std::uint32_t direct = 1, proxy = 2, autoProxyUrl = 4, autoDetect = 8;

    std::optional<QString> connection; // a dial-up or VPN entry; none for the network itself (LAN)
    std::uint32_t flags = direct;
    QString server;
    QString bypass; // separated by ";"
    QString autoUrl;

    static WinInetConnectionConfig fromJson(const Json& value);
    Json toJson() const;

    bool sameAs(const WinInetConnectionConfig& other) const;
    WinInetConnectionConfig withoutProxy() const;
    // What setting our proxy writes for this connection.
    WinInetConnectionConfig forOwnedProxy(int httpPort, QString ownedBypass) const;
};

// The raw content of a registry value.
struct RegistryValueData {
    static constexpr std::uint32_t text = 1, expandableText = 2, binary = 3, number = 4;

    std::uint32_t type = binary;
    QByteArray bytes;

    std::optional<QString> asText() const;
    // Also of bytes, as old scripts write numbers.
    std::optional<std::uint32_t> asNumber() const;
};

// The calls that Windows offers for all this. Each may block, and fails with a WindowsRegistryException or a
// WindowsWinInetException.
class WindowsSettings {
public:
    // Below the current user's registry.
    static constexpr QLatin1StringView internetSettingsKey{
        "Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings"};
    static constexpr QLatin1StringView connectionsKey{
        "Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings\\Connections"};

    virtual ~WindowsSettings() = default;

    // Not where the client was started with the password of another user: then they are that one's, and the
    // programs on the desktop follow others.
    virtual bool areOfDesktopUser() = 0;

    virtual std::optional<RegistryValueData> queryValue(const QString& key, const QString& name) = 0;
    virtual void setValue(const QString& key, const QString& name, const RegistryValueData& data) = 0;
    // Of the Internet Settings; an absent value counts as deleted.
    virtual void deleteValue(const QString& name) = 0;

    virtual WinInetConnectionConfig readConnection(const std::optional<QString>& connection) = 0;
    virtual void writeConnection(const WinInetConnectionConfig& config) = 0;
    // Tells WinINet and every window; takes at most about a second for each of the two.
    virtual void notifySettingsChanged() = 0;
    virtual QStringList listEntryNames() = 0;
    // Ends when the disk has all that was written.
    virtual void flush() = 0;
};

// Those of this computer; null where it does not run Windows. They last as long as the program, because a
// worker may still be in one of these calls when the client is gone.
WindowsSettings* systemWindowsSettings();

} // namespace vossik
