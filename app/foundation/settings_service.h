// What the user has chosen: read by everybody, changed here alone, told to all who watch.
#pragma once

#include "base/async/clock.h"
#include "base/async/notifier.h"
#include "foundation/connection_history_record.h"
#include "foundation/enumerations.h"
#include "foundation/preferences_store.h"
#include "foundation/user_theme_colors.h"

namespace vossik {

// Each has the value that holds while nothing is stored.
struct Settings {
    QString language = QStringLiteral("auto"); // follows the system
    AppThemeMode themeMode = AppThemeMode::dark;
    UserThemeColors themeColors;

    bool autoConnect = false;
    bool killSwitch = false;
    bool notifications = true;
    std::optional<bool> crashReport; // none: never asked

    RouteMode routeMode = RouteMode::rule;
    TunnelMode tunnelMode = TunnelMode::systemProxy;
    bool allowIntranetDns = false;
    std::optional<bool> udpFailLoud; // none: as the core has it
    bool hardCutoverOnSwitch = true;
    QStringList customDnsServers;

    bool enableSocksProxy = true;
    bool lanProxyEnabled = false;
    int localHttpPort = 21081;
    int localSocksPort = 21080;

    QStringList favoriteNodes; // a set of node keys
    QString lastUsedNode;
    QList<ConnectionHistoryRecord> connectionHistory; // newest first

    // The ports that a connection listens on.
    QList<int> localProxyPorts() const;
    // How long a caller waits for a connection to settle.
    std::chrono::seconds settleTime() const;

    bool operator==(const Settings&) const = default;
};

class SettingsService {
public:
    // `print` writes to the console alone.
    SettingsService(PreferencesStore& store, Clock& clock, LogLine log, LogLine print);

    // Reads what is stored, once; fails only when the store cannot be opened, and then the next call tries
    // again. Until it has ended the defaults hold.
    Task<> init();

    const Settings& current() const { return m_settings.value(); }
    // Told after each change of any setting, or of the one setting alone:
    //   m_watch = settings.observe(&Settings::killSwitch, [this](bool isOn) { … });
    [[nodiscard]] Subscription observe(std::function<void(const Settings&)> observer);
    template <class T>
    [[nodiscard]] Subscription observe(T Settings::* setting,
                                       std::type_identity_t<std::function<void(const T&)>> observer) {
        return observe([setting, observer = std::move(observer),
                        last = current().*setting](const Settings& settings) mutable {
            if (settings.*setting == last)
                return;
            last = settings.*setting;
            observer(settings.*setting);
        });
    }

    // Whether the disk refused a change that it does not have yet.
    const Notifier<bool>& hasUnsaved() const { return m_hasUnsaved; }
    // For a client that ends: waits for the changes that are being written, and tries the refused ones again.
    Task<> finishWriting();

    // Every change answers whether the disk has it.

    // These hold at once. What the disk refuses is stored with the next change that it takes.
    Task<bool> setLanguage(QString code);
    Task<bool> setThemeMode(AppThemeMode mode);
    Task<bool> setAutoConnect(bool isOn) { return setSwitch(&Settings::autoConnect, isOn); }
    Task<bool> setKillSwitch(bool isOn) { return setSwitch(&Settings::killSwitch, isOn); }
    Task<bool> setNotifications(bool isOn) { return setSwitch(&Settings::notifications, isOn); }
    Task<bool> setAllowIntranetDns(bool isOn) { return setSwitch(&Settings::allowIntranetDns, isOn); }
    Task<bool> setUdpFailLoud(bool isOn);
    Task<bool> setRouteMode(RouteMode mode);
    Task<bool> setTunnelMode(TunnelMode mode);
    Task<bool> setCustomDnsServers(QStringList servers);
    Task<bool> toggleFavoriteNode(QString nodeKey);
    Task<bool> addConnectionHistory(ConnectionHistoryRecord record);
    Task<bool> removeConnectionHistory(qsizetype index);
    Task<bool> clearConnectionHistory();

    // These hold once the disk has them. An ArgumentError tells what is wrong with a value.
    Task<bool> setUserThemeColors(UserThemeColors colors);
    Task<bool> setLocalProxyPorts(int socksPort, int httpPort);
    Task<bool> resetLocalProxyPorts();
    Task<bool> setSocksProxyEnabled(bool isOn);
    Task<bool> setLanProxyEnabled(bool isOn);
    Task<bool> setLastUsedNode(QString name);
    // After each sign-in. What the account before has chosen and used goes, unless it is the same one.
    Task<bool> enterAccount(QString airportId, QString accountId);
    // Whether somebody else was signed in last.
    Task<bool> isOtherAccount(QString airportId, QString accountId);
    // Forgets which nodes an account had used.
    Task<bool> leaveAccount();

private:
    struct Entry {
        QString key;
        std::optional<Json> value; // none removes the entry
    };
    // Alters the settings and gives what to store; none when there is nothing to do. May be asked once more
    // for settings that are read again, and then finds its own change there or not.
    using Change = std::function<std::optional<Entry>(Settings&)>;

    bool isUnsaved(const QString& key) const;
    Task<> load();
    Task<bool> ensureLoaded();
    Task<bool> migrateSocksSwitch();
    Task<UserThemeColors> loadThemeColors();
    Task<> removeOldThemeColors();
    void readPorts(Settings& settings);
    QList<ConnectionHistoryRecord> readConnectionHistory();
    template <class Read>
    std::invoke_result_t<Read, PreferencesStore&, const QString&> read(Read read, const QString& key);

    Task<bool> write(std::vector<Entry> entries);
    Task<> writeRest();
    Task<bool> changeNow(Change change, LogLine log = {}, QString line = {});
    Task<bool> changeWhenStored(std::vector<Entry> entries, std::function<void(Settings&)> change,
                                QString line = {});
    Task<bool> setSwitch(bool Settings::* setting, bool isOn);
    Task<bool> changeConnectionHistory(std::function<void(QList<ConnectionHistoryRecord>&)> change);

    PreferencesStore& m_store;
    Clock& m_clock;
    const LogLine m_log;
    const LogLine m_print;
    Notifier<Settings> m_settings;
    SingleFlight<> m_loading;
    bool m_isLoaded = false;
    bool m_isOfFile = false; // not while there is none: it may come later, with its drive
    // Changes that the disk does not have, or not yet. They hold all the same.
    struct Unsaved {
        std::uint64_t number;
        Entry entry;
        Change change;
    };
    std::vector<Unsaved> m_unsaved;
    Notifier<bool> m_hasUnsaved;
    std::uint64_t m_changes = 0;
    int m_runningWrites = 0;
};

} // namespace vossik
