#include "system_proxy/windows_settings.h"

#include "foundation/failures.h"
#include "system_proxy/ras_phonebook.h"

#include <QElapsedTimer>
#include <windows.h>
#include <wininet.h>
#include <wtsapi32.h>

namespace vossik {

namespace {

const wchar_t* wide(const QString& text) {
    return reinterpret_cast<const wchar_t*>(text.utf16());
}

// A function of a system library that a reduced Windows may lack.
template <class F>
F systemFunction(const wchar_t* library, const char* name) {
    // Stays loaded: WinINet has threads of its own.
    const HMODULE module = LoadLibraryExW(library, nullptr, LOAD_LIBRARY_SEARCH_SYSTEM32);
    const auto function = module ? GetProcAddress(module, name) : nullptr;
    if (!function)
        throw WindowsWinInetException(QStringLiteral("%1 is not available").arg(QLatin1StringView(name)));
    return reinterpret_cast<F>(reinterpret_cast<void*>(function));
}

auto queryOption() {
    return systemFunction<decltype(&InternetQueryOptionW)>(L"wininet.dll", "InternetQueryOptionW");
}
auto setOption() {
    return systemFunction<decltype(&InternetSetOptionW)>(L"wininet.dll", "InternetSetOptionW");
}

void check(LSTATUS result, const QString& what) {
    if (result != ERROR_SUCCESS)
        throw WindowsRegistryException(result, what);
}

class RegistryKey {
public:
    RegistryKey(const QString& key, REGSAM access, const char* purpose) {
        const LSTATUS result = RegOpenKeyExW(HKEY_CURRENT_USER, wide(key), 0, access, &m_key);
        if (result != ERROR_FILE_NOT_FOUND)
            check(result,
                  QStringLiteral("RegOpenKeyExW(\"%1\"%2) failed").arg(key, QLatin1StringView(purpose)));
    }
    ~RegistryKey() {
        if (m_key)
            RegCloseKey(m_key);
    }
    RegistryKey(const RegistryKey&) = delete;
    RegistryKey& operator=(const RegistryKey&) = delete;

    bool exists() const { return m_key; }
    operator HKEY() const { return m_key; }

private:
    HKEY m_key = nullptr;
};

// A text that WinINet has handed over.
QString takeText(LPWSTR text) {
    const std::unique_ptr<wchar_t, decltype(&GlobalFree)> owned(text, GlobalFree);
    return text ? QString::fromWCharArray(text) : QString();
}

// Of the user who has signed in to this desktop; empty when Windows does not tell.
QString textOfSession(WTS_INFO_CLASS kind) {
    const auto query = systemFunction<decltype(&WTSQuerySessionInformationW)>(L"wtsapi32.dll",
                                                                              "WTSQuerySessionInformationW");
    const auto free = systemFunction<decltype(&WTSFreeMemory)>(L"wtsapi32.dll", "WTSFreeMemory");
    LPWSTR text = nullptr;
    DWORD size = 0;
    if (!query(WTS_CURRENT_SERVER_HANDLE, WTS_CURRENT_SESSION, kind, &text, &size))
        return {};
    const std::unique_ptr<wchar_t, decltype(free)> owned(text, free);
    return QString::fromWCharArray(text);
}

// All windows together cost about a second at most, however many of them hang.
void broadcastSettingChange() {
    QList<HWND> windows;
    EnumWindows(
        [](HWND window, LPARAM list) -> BOOL {
            *reinterpret_cast<QList<HWND>*>(list) += window;
            return TRUE;
        },
        reinterpret_cast<LPARAM>(&windows));
    const QString key = WindowsSettings::internetSettingsKey;
    QElapsedTimer elapsed;
    elapsed.start();
    for (const HWND window : windows) {
        const qint64 remaining = 1000 - elapsed.elapsed();
        if (remaining <= 0)
            return;
        DWORD_PTR answer = 0;
        SendMessageTimeoutW(window, WM_SETTINGCHANGE, 0, reinterpret_cast<LPARAM>(wide(key)),
                            SMTO_BLOCK | SMTO_ABORTIFHUNG, UINT(std::min<qint64>(remaining, 50)), &answer);
    }
}

class SystemWindowsSettings final : public WindowsSettings {
public:
    bool areOfDesktopUser() override {
        const QString name = textOfSession(WTSUserName);
        wchar_t ownName[257];
        DWORD size = std::size(ownName);
        if (name.isEmpty() || !GetUserNameW(ownName, &size) ||
            name.compare(QString::fromWCharArray(ownName), Qt::CaseInsensitive) == 0)
            return true;
        // One user may have several names.
        const QString account = textOfSession(WTSDomainName) + u'\\' + name;
        BYTE user[SECURITY_MAX_SID_SIZE];
        DWORD userSize = sizeof user;
        wchar_t domain[257];
        DWORD domainSize = std::size(domain);
        SID_NAME_USE use = SidTypeUnknown;
        BOOL isOurs = TRUE;
        return !LookupAccountNameW(nullptr, wide(account), user, &userSize, domain, &domainSize, &use) ||
               !CheckTokenMembership(nullptr, user, &isOurs) || isOurs;
    }

    std::optional<RegistryValueData> queryValue(const QString& keyName, const QString& name) override {
        const RegistryKey key(keyName, KEY_QUERY_VALUE, "");
        if (!key.exists())
            return std::nullopt;
        DWORD type = 0;
        DWORD size = 0;
        LSTATUS result = RegQueryValueExW(key, wide(name), nullptr, &type, nullptr, &size);
        if (result == ERROR_FILE_NOT_FOUND)
            return std::nullopt;
        if (result != ERROR_MORE_DATA)
            check(result, QStringLiteral("RegQueryValueExW(\"%1\") probe failed").arg(name));
        QByteArray bytes(size, 0);
        if (size > 0) {
            result = RegQueryValueExW(key, wide(name), nullptr, &type, reinterpret_cast<BYTE*>(bytes.data()),
                                      &size);
            check(result, QStringLiteral("RegQueryValueExW(\"%1\") fetch failed").arg(name));
            bytes.truncate(size);
        }
        return RegistryValueData{type, bytes};
    }

    void setValue(const QString& keyName, const QString& name, const RegistryValueData& data) override {
        const RegistryKey key(keyName, KEY_SET_VALUE, ", write");
        const LSTATUS result = key.exists()
                                   ? RegSetValueExW(key, wide(name), 0, data.type,
                                                    reinterpret_cast<const BYTE*>(data.bytes.constData()),
                                                    DWORD(data.bytes.size()))
                                   : ERROR_FILE_NOT_FOUND;
        check(result, QStringLiteral("RegSetValueExW(\"%1\") failed").arg(name));
    }

    void deleteValue(const QString& name) override {
        const RegistryKey key(internetSettingsKey, KEY_SET_VALUE, ", delete");
        const LSTATUS result = key.exists() ? RegDeleteValueW(key, wide(name)) : ERROR_SUCCESS;
        if (result != ERROR_FILE_NOT_FOUND)
            check(result, QStringLiteral("RegDeleteValueW(\"%1\") failed").arg(name));
    }

    WinInetConnectionConfig readConnection(const std::optional<QString>& connection) override {
        const auto query = queryOption();
        // The first tells what the dialogs of Windows show; an old Windows knows only the second.
        for (const DWORD flagsOption : {DWORD(INTERNET_PER_CONN_FLAGS_UI), DWORD(INTERNET_PER_CONN_FLAGS)}) {
            INTERNET_PER_CONN_OPTIONW options[4] = {};
            options[0].dwOption = flagsOption;
            options[1].dwOption = INTERNET_PER_CONN_PROXY_SERVER;
            options[2].dwOption = INTERNET_PER_CONN_PROXY_BYPASS;
            options[3].dwOption = INTERNET_PER_CONN_AUTOCONFIG_URL;
            INTERNET_PER_CONN_OPTION_LISTW list = listOf(connection, options, 4);
            DWORD size = sizeof list;
            const bool isRead = query(nullptr, INTERNET_OPTION_PER_CONNECTION_OPTION, &list, &size);
            const DWORD error = GetLastError();
            // Also after a failure, which may come when some texts are there already.
            const QString server = takeText(options[1].Value.pszValue);
            const QString bypass = takeText(options[2].Value.pszValue);
            const QString autoUrl = takeText(options[3].Value.pszValue);
            // Windows tells "direct" beside a proxy too; Wine, which does not, knows only the second option.
            const DWORD flags =
                options[0].Value.dwValue | (flagsOption == INTERNET_PER_CONN_FLAGS ? PROXY_TYPE_DIRECT : 0);
            if (isRead)
                return {connection, flags, server, bypass, autoUrl};
            if (flagsOption == INTERNET_PER_CONN_FLAGS)
                throw WindowsWinInetException(QStringLiteral("WinInet proxy read failed: %1").arg(error));
        }
        Q_UNREACHABLE();
    }

    void writeConnection(const WinInetConnectionConfig& config) override {
        INTERNET_PER_CONN_OPTIONW options[5] = {};
        options[0].dwOption = INTERNET_PER_CONN_FLAGS;
        options[0].Value.dwValue = config.flags;
        options[1].dwOption = INTERNET_PER_CONN_FLAGS_UI;
        options[1].Value.dwValue = config.flags;
        const auto setText = [&options](int index, DWORD option, const QString& text) {
            options[index].dwOption = option;
            options[index].Value.pszValue = const_cast<wchar_t*>(wide(text));
        };
        setText(2, INTERNET_PER_CONN_PROXY_SERVER, config.server);
        setText(3, INTERNET_PER_CONN_PROXY_BYPASS, config.bypass);
        setText(4, INTERNET_PER_CONN_AUTOCONFIG_URL, config.autoUrl);
        INTERNET_PER_CONN_OPTION_LISTW list = listOf(config.connection, options, 5);
        if (!setOption()(nullptr, INTERNET_OPTION_PER_CONNECTION_OPTION, &list, sizeof list))
            throw WindowsWinInetException(
                QStringLiteral("InternetSetOptionW(INTERNET_OPTION_PER_CONNECTION_OPTION) returned FALSE"));
    }

    void notifySettingsChanged() override {
        const auto set = setOption();
        const auto notify = [set] {
            set(nullptr, INTERNET_OPTION_SETTINGS_CHANGED, nullptr, 0);
            set(nullptr, INTERNET_OPTION_REFRESH, nullptr, 0);
        };
        notify();
        broadcastSettingChange();
        notify();
    }

    QStringList listEntryNames() override {
        using RasEnumEntries = DWORD(WINAPI*)(LPCWSTR, LPCWSTR, void*, DWORD*, DWORD*);
        const auto enumerate = systemFunction<RasEnumEntries>(L"rasapi32.dll", "RasEnumEntriesW");
        return rasEntryNames([enumerate](void* buffer, std::uint32_t* bytes, std::uint32_t* count) {
            DWORD size = *bytes;
            DWORD entries = *count;
            const DWORD result = enumerate(nullptr, nullptr, buffer, &size, &entries);
            *bytes = size;
            *count = entries;
            return std::uint32_t(result);
        });
    }

    void flush() override {
        const RegistryKey key(internetSettingsKey, KEY_QUERY_VALUE, ", flush");
        if (key.exists())
            check(RegFlushKey(key), QStringLiteral("RegFlushKey failed"));
    }

private:
    static INTERNET_PER_CONN_OPTION_LISTW listOf(const std::optional<QString>& connection,
                                                 INTERNET_PER_CONN_OPTIONW* options, DWORD count) {
        INTERNET_PER_CONN_OPTION_LISTW list{};
        list.dwSize = sizeof list;
        list.pszConnection = connection ? const_cast<wchar_t*>(wide(*connection)) : nullptr;
        list.dwOptionCount = count;
        list.pOptions = options;
        return list;
    }
};

} // namespace

WindowsSettings* systemWindowsSettings() {
    static SystemWindowsSettings settings;
    return &settings;
}

} // namespace vossik
