/*
 * Keeps the settings in memory, fills them from the preferences and brings changes back to disk.
 * load() builds one complete Settings, replays the changes still in m_unsaved over it, and only
 * then shows it to the observers. A change goes one of two ways: changeNow() shows it first and
 * holds it in m_unsaved until the disk has it, while changeWhenStored() writes first and shows
 * nothing if that fails. Both wait for ensureLoaded() before they touch the settings, and both
 * follow a successful write with writeRest(), which tries again what earlier writes left behind.
 */
#include "foundation/settings_service.h"

#include "base/error.h"
#include "base/text.h"
#include "foundation/crypto.h"

namespace vossik {

namespace {

const QString languageKey = QStringLiteral("settings_language");
const QString themeModeKey = QStringLiteral("settings_theme");
const QString themeColorsKey = QStringLiteral("settings_user_theme_colors_v1");
const QString crashReportKey = QStringLiteral("settings_crash_report");
const QString routeModeKey = QStringLiteral("settings_route_mode");
const QString tunnelModeKey = QStringLiteral("settings_tunnel_mode");
const QString udpFailLoudKey = QStringLiteral("settings_udp_fail_loud");
const QString customDnsServersKey = QStringLiteral("settings_custom_dns_servers");
const QString socksProxyKey = QStringLiteral("settings_enable_socks_proxy");
const QString oldSocksProxyKey = QStringLiteral("settings_local_proxy_enabled");
const QString lanProxyKey = QStringLiteral("settings_lan_proxy_enabled");
const QString httpPortKey = QStringLiteral("settings_local_http_port");
const QString socksPortKey = QStringLiteral("settings_local_socks_port");
const QString favoriteNodesKey = QStringLiteral("settings_favorite_nodes");
const QString lastUsedNodeKey = QStringLiteral("settings_last_used_node");
const QString connectionHistoryKey = QStringLiteral("settings_connection_history_v1");
const QString accountMarkKey = QStringLiteral("settings_account_mark"); // whose the three above are

// load() reads every row of this table; setSwitch() finds its row by the member pointer. An entry
// that is absent or has the wrong type leaves the member as it was before the loop.
const struct {
    QString key;
    bool Settings::* setting;
    QString name; // in the log; not for those that setSwitch() does not change
} switches[] = {
    {QStringLiteral("settings_auto_connect"), &Settings::autoConnect, QStringLiteral("AutoConnect")},
    {QStringLiteral("settings_kill_switch"), &Settings::killSwitch, QStringLiteral("KillSwitch")},
    {QStringLiteral("settings_notifications"), &Settings::notifications, QStringLiteral("Notifications")},
    {QStringLiteral("settings_allow_intranet_dns"), &Settings::allowIntranetDns,
     QStringLiteral("AllowIntranetDns")},
    {QStringLiteral("settings_hard_cutover_on_switch"), &Settings::hardCutoverOnSwitch, {}},
    {socksProxyKey, &Settings::enableSocksProxy, {}},
    {lanProxyKey, &Settings::lanProxyEnabled, {}},
};

// Each colour had an entry of its own once.
const struct {
    QString key;
    QString UserThemeColors::* color;
} oldThemeColors[] = {
    {QStringLiteral("settings_user_primary_color"), &UserThemeColors::primary},
    {QStringLiteral("settings_user_light_background_color"), &UserThemeColors::lightBackground},
    {QStringLiteral("settings_user_light_navigation_color"), &UserThemeColors::lightNavigation},
    {QStringLiteral("settings_user_dark_background_color"), &UserThemeColors::darkBackground},
    {QStringLiteral("settings_user_dark_navigation_color"), &UserThemeColors::darkNavigation},
};

constexpr int lowestPort = 1024;
constexpr int highestPort = 65535;
constexpr qsizetype historySize = 80;

// Takes the wide type so that a stored number is checked before readPort() narrows it: 4294968320
// would otherwise turn into 1024 in a 32-bit int and pass.
bool isPort(std::int64_t port) {
    return port >= lowestPort && port <= highestPort;
}

QString tagged(const QString& line) {
    return QStringLiteral("[SettingsService] ") + line;
}

} // namespace

QList<int> Settings::localProxyPorts() const {
    return enableSocksProxy ? QList<int>{localHttpPort, localSocksPort} : QList<int>{localHttpPort};
}

std::chrono::seconds Settings::settleTime() const {
    return std::chrono::seconds(tunnelMode == TunnelMode::tun ? 30 : 15);
}

SettingsService::SettingsService(PreferencesStore& store, Clock& clock, LogLine log, LogLine print)
    : m_store(store)
    , m_clock(clock)
    , m_log(std::move(log))
    , m_print(std::move(print)) {}

Subscription SettingsService::observe(std::function<void(const Settings&)> observer) {
    return m_settings.observe(std::move(observer));
}

// Lets a setter tell "already chosen" from "already on disk". The settings show a change before it
// is stored, so equal values alone do not prove that the file has them.
bool SettingsService::isUnsaved(const QString& key) const {
    return std::ranges::any_of(m_unsaved,
                               [&key](const Unsaved& unsaved) { return unsaved.entry.key == key; });
}

// --- Reading what is stored ---

Task<> SettingsService::init() {
    // m_isLoaded is set near the end of load(), so a load that threw is tried again by the next
    // call.
    if (!m_isLoaded)
        co_await m_loading.run([this] { return load(); });
}

Task<bool> SettingsService::ensureLoaded() {
    try {
        co_await init();
        // The settings may have been loaded while the store was not current. Then the store is
        // opened again and, once it is current, a second load takes what the file has; changes
        // made in between survive because load() replays them from m_unsaved.
        if (!m_isOfFile || !m_store.isCurrent()) {
            co_await m_store.open();
            if (m_store.isCurrent())
                co_await m_loading.run([this] { return load(); });
        }
        co_return true;
    } catch (const std::exception&) {
        m_log(tagged(
            QStringLiteral("Cannot open the preferences: %1").arg(errorText(std::current_exception()))));
    }
    co_return false;
}

// Calls a typed reader of the store and turns its exception into an empty optional. An entry of
// the wrong type thus reads like an absent one, and costs its own default instead of the whole
// load.
template <class Read>
std::invoke_result_t<Read, PreferencesStore&, const QString&> SettingsService::read(Read read,
                                                                                    const QString& key) {
    try {
        return std::invoke(read, m_store, key);
    } catch (const std::exception&) {
        m_log(tagged(QStringLiteral("Failed to read \"%1\" (corrupted type?): %2")
                         .arg(key, errorText(std::current_exception()))));
        return std::nullopt;
    }
}

Task<> SettingsService::load() {
    co_await m_store.open();
    m_isOfFile = m_store.isCurrent();
    Settings settings;
    // Must come before the loop over the switches, which overwrites this value only if the present
    // entry can be read. When the old entry says false and the new one could not be written, the
    // loop finds nothing and false stays.
    settings.enableSocksProxy = co_await migrateSocksSwitch();
    settings.themeColors = co_await loadThemeColors();

    for (const auto& [key, setting, name] : switches)
        settings.*setting = read(&PreferencesStore::readBool, key).value_or(settings.*setting);
    // These two keep the empty optional instead of a default, so "not chosen yet" stays distinct
    // from a stored false.
    settings.crashReport = read(&PreferencesStore::readBool, crashReportKey);
    settings.udpFailLoud = read(&PreferencesStore::readBool, udpFailLoudKey);

    const auto text = [this](const QString& key) {
        return read(&PreferencesStore::readText, key).value_or(QString());
    };
    if (const QString language = text(languageKey); !language.isEmpty())
        settings.language = language;
    settings.themeMode = valueNamed<AppThemeMode>(text(themeModeKey)).value_or(AppThemeMode::dark);
    settings.routeMode = valueNamed<RouteMode>(text(routeModeKey)).value_or(RouteMode::rule);
    settings.tunnelMode = tunnelModeOf(text(tunnelModeKey));
    settings.lastUsedNode = text(lastUsedNodeKey);
    settings.customDnsServers =
        read(&PreferencesStore::readStringList, customDnsServersKey).value_or(QStringList());
    settings.favoriteNodes =
        read(&PreferencesStore::readStringList, favoriteNodesKey).value_or(QStringList());
    // toggleFavoriteNode() takes out one occurrence only. From a stored [A, A], switching A off
    // would leave [A], and the node would still be a favourite.
    settings.favoriteNodes.removeDuplicates();
    settings.connectionHistory = readConnectionHistory();
    readPorts(settings);

    // Replays, in their order, the changes that the disk does not have yet, and renews their
    // entries, since a list entry depends on the list below it. If C was made a favourite before
    // the file could be read, its entry held [C] alone; over a stored [A, B] it becomes [A, B, C].
    for (Unsaved& unsaved : m_unsaved)
        if (std::optional<Entry> entry = unsaved.change(settings))
            unsaved.entry = *std::move(entry);
    m_isLoaded = true;
    m_settings.set(settings);
    m_log(tagged(QStringLiteral("Loaded settings: language=%1, theme=%2, autoConnect=%3, killSwitch=%4, "
                                "notifications=%5, crashReport=%6, routeMode=%7, tunnelMode=%8")
                     .arg(settings.language, name(settings.themeMode), textForm(settings.autoConnect),
                          textForm(settings.killSwitch), textForm(settings.notifications),
                          settings.crashReport ? textForm(*settings.crashReport) : QStringLiteral("null"),
                          name(settings.routeMode), storedText(settings.tunnelMode))));
}

// Gives the value that holds when there is no entry of the present name.
Task<bool> SettingsService::migrateSocksSwitch() {
    // The old entry goes only after the new one is written; after a refused write it stays and the
    // next load tries again. If both exist, the new one wins and the old one is just removed. An
    // old entry that cannot be read counts as on.
    if (!m_store.contains(oldSocksProxyKey))
        co_return true;
    const bool isOn = read(&PreferencesStore::readBool, oldSocksProxyKey).value_or(true);
    if (!m_store.contains(socksProxyKey)) {
        if (!co_await m_store.write(socksProxyKey, isOn))
            co_return isOn;
        m_log(
            tagged(QStringLiteral("migrated localProxyEnabled=%1 → enableSocksProxy=%1 (2026-05-11 redesign)")
                       .arg(textForm(isOn))));
    }
    co_await m_store.remove(oldSocksProxyKey);
    co_return isOn;
}

// Takes the single record if it can be read, and otherwise gathers the colours from their old
// entries, where an unusable one becomes an empty text. The old entries are removed only when a
// readable record stands in the store, be it found there or just written.
Task<UserThemeColors> SettingsService::loadThemeColors() {
    const bool hasRecord = m_store.contains(themeColorsKey);
    std::optional<UserThemeColors> colors;
    try {
        if (const std::optional<QString> record = read(&PreferencesStore::readText, themeColorsKey))
            colors = UserThemeColors::fromJsonText(*record);
    } catch (const std::exception&) {
        m_log(tagged(QStringLiteral("Ignoring invalid personal theme colors (%1)")
                         .arg(errorTypeName(std::current_exception()))));
    }
    if (!colors) {
        colors.emplace();
        for (const auto& [key, color] : oldThemeColors)
            (*colors).*color = UserThemeColors::normalizeThemeColor(
                                   read(&PreferencesStore::readText, key).value_or(QString()))
                                   .value_or(QString());
        // A record that is present but unreadable is not overwritten here, and the old entries
        // stay beside it. Without any old colour there is nothing to migrate, so no empty record
        // is written.
        if (hasRecord || *colors == UserThemeColors())
            co_return *colors;
        if (!co_await m_store.write(themeColorsKey, colors->toJsonText())) {
            m_log(tagged(QStringLiteral("Failed to migrate personal theme colors")));
            co_return *colors;
        }
    }
    co_await removeOldThemeColors();
    co_return *colors;
}

// Starts the removals before it waits for the first. A refused one is only logged: the record
// takes precedence over what is left, and the next load comes here again.
Task<> SettingsService::removeOldThemeColors() {
    std::vector<Task<bool>> removals;
    for (const auto& old : oldThemeColors)
        if (m_store.contains(old.key))
            removals.push_back(m_store.remove(old.key));
    for (const Task<bool>& removal : removals)
        if (!co_await removal)
            m_log(tagged(QStringLiteral("Failed to remove migrated theme key (SystemError)")));
}

// Changes the settings only; the entries in the file stay as they are. The optionals remember
// which port was really stored, so that a collision is logged for a stored port and not for a
// default.
void SettingsService::readPorts(Settings& settings) {
    const auto readPort = [this](const QString& key, int fallback) -> std::optional<int> {
        const std::optional<std::int64_t> port = read(&PreferencesStore::readInteger, key);
        if (!port || isPort(*port))
            return port;
        m_log(
            tagged(QStringLiteral("%1 stored value %2 out of [%3, %4] — falling back to default %5. Possible "
                                  "prefs tampering or interrupted migration.")
                       .arg(key)
                       .arg(*port)
                       .arg(lowestPort)
                       .arg(highestPort)
                       .arg(fallback)));
        return std::nullopt;
    };
    const auto logCollision = [this](const QString& key, int port, const QString& sibling, int fallback) {
        m_log(tagged(
            QStringLiteral("%1 (%2) collides with sibling %3 — prefs are inconsistent, falling back to "
                           "default %4. User should re-set ports via Settings → Local Proxy.")
                .arg(key)
                .arg(port)
                .arg(sibling)
                .arg(fallback)));
    };
    const Settings defaults;
    const std::optional<int> http = readPort(httpPortKey, defaults.localHttpPort);
    const std::optional<int> socks = readPort(socksPortKey, defaults.localSocksPort);
    settings.localHttpPort = http.value_or(defaults.localHttpPort);
    settings.localSocksPort = socks.value_or(defaults.localSocksPort);
    // A stored port may also be the one that the other listener has by default.
    if (settings.localHttpPort != settings.localSocksPort)
        return;
    // A collision sends both ports back to their defaults, even if only one was stored. With 8080
    // stored for both, two lines are logged; with only the HTTP port stored, equal to the default
    // SOCKS port, just the first is.
    if (http)
        logCollision(httpPortKey, *http, socksPortKey, defaults.localHttpPort);
    if (socks)
        logCollision(socksPortKey, *socks, httpPortKey, defaults.localSocksPort);
    settings.localHttpPort = defaults.localHttpPort;
    settings.localSocksPort = defaults.localSocksPort;
}

QList<ConnectionHistoryRecord> SettingsService::readConnectionHistory() {
    QList<ConnectionHistoryRecord> history;
    const std::optional<Json> stored =
        parseJson(read(&PreferencesStore::readText, connectionHistoryKey).value_or(QString()));
    if (!stored || !stored->is_array())
        return history;
    // A bad record costs only itself. It stays in the file until the next change of the history,
    // which writes the list anew from the records that could be read.
    for (const Json& record : *stored) {
        try {
            history += ConnectionHistoryRecord::fromJson(record, utcDateTime(m_clock.now()));
        } catch (const std::exception&) {
            m_log(tagged(QStringLiteral("Skipped unparseable connection history record: %1")
                             .arg(errorText(std::current_exception()))));
        }
    }
    return history;
}

// --- Changing ---

Task<bool> SettingsService::write(std::vector<Entry> entries) {
    // Asked for together, they reach the disk together.
    std::vector<Task<bool>> writes;
    // An entry without a value means removal.
    for (Entry& entry : entries)
        writes.push_back(entry.value ? m_store.write(entry.key, std::move(*entry.value))
                                     : m_store.remove(entry.key));
    bool areWritten = true;
    ++m_runningWrites;
    // Waits for each of them, also after a failure, so that the count of running writes falls only
    // when the last has ended.
    for (const Task<bool>& write : writes)
        areWritten &= co_await write;
    --m_runningWrites;
    co_return areWritten;
}

Task<> SettingsService::finishWriting() {
    // A loop, because another write may begin while the flush is awaited. Only at zero does
    // writeRest() agree to write.
    while (m_runningWrites > 0)
        co_await m_store.flush();
    co_await writeRest();
}

Task<> SettingsService::writeRest() {
    // Whoever still writes comes here afterwards; an older value must not follow his.
    if (m_isLoaded && m_runningWrites == 0 && !m_unsaved.empty()) {
        // Changes made during the write get higher numbers and stay on the list. With 3 and 5
        // waiting, last is 5; a change 6 that arrives meanwhile is kept, as its value was not
        // among the entries written. Two entries for one key go out in the order of the changes,
        // so the newer comes last. Before a load nothing is written at all, since a list built on
        // unread settings would replace the stored one.
        const std::uint64_t last = m_changes;
        std::vector<Entry> entries;
        for (const Unsaved& unsaved : m_unsaved)
            entries.push_back(unsaved.entry);
        if (co_await write(std::move(entries)))
            std::erase_if(m_unsaved, [last](const Unsaved& unsaved) { return unsaved.number <= last; });
    }
    if (m_unsaved.empty())
        m_hasUnsaved.set(false);
}

// Shows the change to the observers first and stores it afterwards. False means that it holds in
// memory and waits in m_unsaved for a later write; it is not taken back. A change that gives no
// entry has nothing to do and counts as success.
Task<bool> SettingsService::changeNow(Change change, LogLine log, QString line) {
    // What is stored must be known before a list of it is changed.
    const bool isLoaded = co_await ensureLoaded();
    // Copied only after the wait above. A copy made earlier would undo, when it is set, what
    // another change has shown in the meantime.
    Settings settings = current();
    const std::optional<Entry> entry = change(settings);
    if (!entry)
        co_return true;
    m_settings.set(std::move(settings));
    const std::uint64_t number = ++m_changes;
    // Listed before the write begins, so that a load running meanwhile replays it. The copy of the
    // change is made after its first run and so carries what it decided then, on which
    // toggleFavoriteNode() relies.
    m_unsaved.push_back({number, *entry, change});
    if (!isLoaded || !co_await write({*entry})) {
        m_hasUnsaved.set(true);
        co_return false;
    }
    m_isOfFile = true; // there is one by now, with what holds here
    // Older changes of the same key go too, for writeRest() would otherwise put their values over
    // this one. If 4 had failed and 7 is now stored, both leave the list, while an 8 made during
    // the write stays.
    std::erase_if(m_unsaved, [&](const Unsaved& unsaved) {
        return unsaved.entry.key == entry->key && unsaved.number <= number;
    });
    // The disk has just taken a write, so this is the moment to try again what it refused before.
    co_await writeRest();
    if (log)
        log(tagged(line));
    co_return true;
}

// For settings that must not show a value the disk has refused. After a failure the settings are
// unchanged and nothing is put on the list, so it is for the caller to try again.
Task<bool> SettingsService::changeWhenStored(std::vector<Entry> entries,
                                             std::function<void(Settings&)> change, QString line) {
    QStringList keys;
    for (const Entry& entry : entries)
        keys += entry.key;
    if (!co_await ensureLoaded() || !co_await write(std::move(entries)))
        co_return false;
    // Values of the same keys that still waited are outdated now; left on the list, they would be
    // written over the new ones by writeRest() below.
    std::erase_if(m_unsaved, [&keys](const Unsaved& unsaved) { return keys.contains(unsaved.entry.key); });
    Settings settings = current();
    change(settings);
    m_settings.set(std::move(settings));
    co_await writeRest();
    if (!line.isEmpty())
        m_log(tagged(line));
    co_return true;
}

// The setting must have a row in the table, since the result of the search is used directly.
Task<bool> SettingsService::setSwitch(bool Settings::* setting, bool isOn) {
    const auto& known = *std::ranges::find_if(
        switches, [setting](const auto& candidate) { return candidate.setting == setting; });
    return changeNow(
        [setting, key = known.key, isOn](Settings& settings) {
            settings.*setting = isOn;
            return Entry{key, isOn};
        },
        m_print, QStringLiteral("%1 set to: %2").arg(known.name, textForm(isOn)));
}

Task<bool> SettingsService::setUdpFailLoud(bool isOn) {
    return changeNow([isOn](Settings& settings) {
        settings.udpFailLoud = isOn;
        return Entry{udpFailLoudKey, isOn};
    });
}

Task<bool> SettingsService::setLanguage(QString code) {
    const bool followsSystem = code == u"auto";
    return changeNow(
        [code, followsSystem](Settings& settings) {
            settings.language = code;
            // Following the system is stored as no entry at all; the next load then keeps the
            // language that a new Settings has.
            return Entry{languageKey, followsSystem ? std::nullopt : std::optional<Json>(code)};
        },
        m_print,
        followsSystem ? QStringLiteral("Language set to: auto (follow system)")
                      : QStringLiteral("Language set to: %1").arg(code));
}

Task<bool> SettingsService::setThemeMode(AppThemeMode mode) {
    const bool isStored = co_await changeNow(
        [this, mode](Settings& settings) -> std::optional<Entry> {
            // A repeated choice is skipped only when the disk has it too, so choosing the same
            // theme again after a failed write is a new attempt. In the replay of load() the
            // change is itself on the list, so it gives its entry even if the loaded theme is the
            // same.
            if (settings.themeMode == mode && !isUnsaved(themeModeKey))
                return std::nullopt;
            settings.themeMode = mode;
            return Entry{themeModeKey, name(mode)};
        },
        m_print, QStringLiteral("Theme set to: %1").arg(name(mode)));
    if (!isStored)
        m_log(tagged(
            QStringLiteral("Theme changed for this session but could not be persisted: %1").arg(name(mode))));
    co_return isStored;
}

Task<bool> SettingsService::setRouteMode(RouteMode mode) {
    return changeNow(
        [this, mode](Settings& settings) -> std::optional<Entry> {
            if (settings.routeMode == mode && !isUnsaved(routeModeKey))
                return std::nullopt;
            settings.routeMode = mode;
            return Entry{routeModeKey, name(mode)};
        },
        m_log, QStringLiteral("RouteMode set to: %1").arg(name(mode)));
}

Task<bool> SettingsService::setTunnelMode(TunnelMode mode) {
    return changeNow(
        [this, mode](Settings& settings) -> std::optional<Entry> {
            if (settings.tunnelMode == mode && !isUnsaved(tunnelModeKey))
                return std::nullopt;
            settings.tunnelMode = mode;
            return Entry{tunnelModeKey, storedText(mode)};
        },
        m_log, QStringLiteral("TunnelMode set to: %1").arg(storedText(mode)));
}

// Trimming comes first, so that a text of blanks is dropped as well: {" a ", "  "} becomes {"a"}.
// A list with nothing left removes the entry.
Task<bool> SettingsService::setCustomDnsServers(QStringList servers) {
    for (QString& server : servers)
        server = trimmed(server);
    servers.removeAll(QString());
    return changeNow(
        [servers](Settings& settings) {
            settings.customDnsServers = servers;
            return Entry{customDnsServersKey,
                         servers.isEmpty() ? std::nullopt : std::optional<Json>(servers)};
        },
        m_print, QStringLiteral("CustomDnsServers set to: [%1]").arg(servers.join(QStringLiteral(", "))));
}

Task<bool> SettingsService::toggleFavoriteNode(QString nodeKey) {
    return changeNow([nodeKey, isWanted = std::optional<bool>()](Settings& settings) mutable {
        // Decided at the first run and kept, because a replay may meet another list. If A was
        // switched on before the file was read and the file has A already, toggling anew would
        // switch it off; this way it stays on.
        if (!isWanted)
            isWanted = !settings.favoriteNodes.contains(nodeKey);
        // Removed in both cases, so that adding it below makes no duplicate: A over [A, B] gives
        // [B, A].
        settings.favoriteNodes.removeOne(nodeKey);
        if (*isWanted)
            settings.favoriteNodes += nodeKey;
        return Entry{favoriteNodesKey, settings.favoriteNodes};
    });
}

// Takes a function over the list and not a finished list, so that a replay applies the same step
// to the history that was loaded. The whole list is stored as one JSON text, and an empty one
// removes the entry.
Task<bool>
SettingsService::changeConnectionHistory(std::function<void(QList<ConnectionHistoryRecord>&)> change) {
    return changeNow([change](Settings& settings) {
        change(settings.connectionHistory);
        Json records = Json::array();
        for (const ConnectionHistoryRecord& record : settings.connectionHistory)
            records.push_back(record.toJson());
        return Entry{connectionHistoryKey,
                     records.empty() ? std::nullopt : std::optional<Json>(jsonText(records))};
    });
}

Task<bool> SettingsService::addConnectionHistory(ConnectionHistoryRecord record) {
    return changeConnectionHistory([record](QList<ConnectionHistoryRecord>& history) {
        history.removeOne(record);
        history.prepend(record);
        // The minimum keeps resize() from filling a short list with blank records: 3 records stay
        // 3, and 81 become 80, losing the one at the end, the oldest addition.
        history.resize(std::min(history.size(), historySize));
    });
}

Task<bool> SettingsService::removeConnectionHistory(qsizetype index) {
    // The user means the one that he sees there now.
    const QList<ConnectionHistoryRecord> chosen = current().connectionHistory.mid(index, 1);
    return changeConnectionHistory([chosen](QList<ConnectionHistoryRecord>& history) {
        if (!chosen.isEmpty())
            history.removeOne(chosen.first());
    });
}

Task<bool> SettingsService::clearConnectionHistory() {
    return changeConnectionHistory([](QList<ConnectionHistoryRecord>& history) { history.clear(); });
}

Task<bool> SettingsService::setUserThemeColors(UserThemeColors colors) {
    colors = colors.normalized();
    const Json record = colors.toJsonText();
    const Json* stored = m_store.value(themeColorsKey);
    // Both must match: the store may hold the record while the settings in memory still differ
    // from it.
    if (stored && *stored == record && colors == current().themeColors)
        co_return true;
    const bool isStored = co_await changeWhenStored(
        {{themeColorsKey, record}}, [colors](Settings& settings) { settings.themeColors = colors; });
    // Only now are the old entries dispensable; until the record is stored, loadThemeColors() may
    // still need them.
    if (isStored)
        co_await removeOldThemeColors();
    else
        m_log(tagged(QStringLiteral("Failed to persist personal theme colors")));
    co_return isStored;
}

// Applies the rules of readPorts() beforehand, so that the next load does not reject what is
// stored here. Bad ports fail the task with an ArgumentError and nothing is written. Both entries
// go in one call because half a change could collide: with SOCKS 3000 and HTTP 2000 to be swapped,
// SOCKS alone would leave 2000 twice, and a load would fall back to the defaults.
Task<bool> SettingsService::setLocalProxyPorts(int socksPort, int httpPort) {
    const auto check = [](const QString& name, int port) {
        if (!isPort(port))
            throw ArgumentError(QStringLiteral("%1 out of range: %2 (must be %3-%4)")
                                    .arg(name)
                                    .arg(port)
                                    .arg(lowestPort)
                                    .arg(highestPort));
    };
    check(QStringLiteral("socksPort"), socksPort);
    check(QStringLiteral("httpPort"), httpPort);
    if (socksPort == httpPort)
        throw ArgumentError(
            QStringLiteral("socksPort and httpPort must differ (both are %1)").arg(socksPort));
    co_return co_await changeWhenStored(
        {{socksPortKey, socksPort}, {httpPortKey, httpPort}},
        [socksPort, httpPort](Settings& settings) {
            settings.localSocksPort = socksPort;
            settings.localHttpPort = httpPort;
        },
        QStringLiteral("Local proxy ports overridden: SOCKS=%1, HTTP=%2 (takes effect on next reconnect)")
            .arg(socksPort)
            .arg(httpPort));
}

// Removes the entries instead of storing the defaults, so that later loads take whatever defaults
// Settings has then.
Task<bool> SettingsService::resetLocalProxyPorts() {
    return changeWhenStored(
        {{socksPortKey, std::nullopt}, {httpPortKey, std::nullopt}},
        [](Settings& settings) {
            settings.localSocksPort = Settings().localSocksPort;
            settings.localHttpPort = Settings().localHttpPort;
        },
        QStringLiteral("Local proxy ports reset to defaults"));
}

Task<bool> SettingsService::setSocksProxyEnabled(bool isOn) {
    return changeWhenStored(
        {{socksProxyKey, isOn}}, [isOn](Settings& settings) { settings.enableSocksProxy = isOn; },
        QStringLiteral("SOCKS proxy listener %1 (takes effect on next reconnect)")
            .arg(isOn ? QStringLiteral("ENABLED") : QStringLiteral("disabled")));
}

Task<bool> SettingsService::setLanProxyEnabled(bool isOn) {
    return changeWhenStored(
        {{lanProxyKey, isOn}}, [isOn](Settings& settings) { settings.lanProxyEnabled = isOn; },
        QStringLiteral("LAN proxy exposure %1 (takes effect on next reconnect)")
            .arg(isOn ? QStringLiteral("ENABLED") : QStringLiteral("disabled")));
}

// A blank name is refused with false and does not clear the setting; enterAccount() and
// leaveAccount() do that.
Task<bool> SettingsService::setLastUsedNode(QString name) {
    name = trimmed(name);
    if (name.isEmpty())
        co_return false;
    co_return co_await changeWhenStored({{lastUsedNodeKey, name}},
                                        [name](Settings& settings) { settings.lastUsedNode = name; });
}

// The JSON array keeps the two identifiers apart. Simply joined, "ab" with "c" and "a" with "bc"
// would give the same text and so the same mark.
static QString accountMark(const QString& airportId, const QString& accountId) {
    return CryptoService::sha256Text(jsonBytes(Json::array({airportId, accountId})));
}

// As older versions have stored it.
static QString formerAccountMark(const QString& accountId) {
    return CryptoService::sha256Text(accountId.toUtf8());
}

// Only asks and changes nothing. Without a stored mark the answer is false, as it is when the
// preferences cannot be opened, so false does not prove that the account is the same.
Task<bool> SettingsService::isOtherAccount(QString airportId, QString accountId) {
    if (!co_await ensureLoaded())
        co_return false;
    const std::optional<QString> last = read(&PreferencesStore::readText, accountMarkKey);
    co_return last.has_value() && last != accountMark(airportId, accountId) &&
        last != formerAccountMark(accountId);
}

Task<bool> SettingsService::enterAccount(QString airportId, QString accountId) {
    if (!co_await ensureLoaded())
        co_return false;
    const QString mark = accountMark(airportId, accountId);
    const QString formerMark = formerAccountMark(accountId);
    const std::optional<QString> last = read(&PreferencesStore::readText, accountMarkKey);
    if (last == mark)
        co_return true;
    // They hold at once: the next account must not see them on a full disk either.
    std::vector<Task<bool>> changes;
    const auto forget = [&](const QString& key, auto Settings::* member) {
        changes.push_back(changeNow([key, member](Settings& settings) {
            (settings.*member).clear();
            return Entry{key, std::nullopt};
        }));
    };
    // With no mark, or with the former one of this account, the lists are kept and only the mark
    // is renewed. The former mark knows no airportId, so a change of that alone goes unnoticed
    // here.
    if (last && last != formerMark) {
        forget(favoriteNodesKey, &Settings::favoriteNodes);
        forget(lastUsedNodeKey, &Settings::lastUsedNode);
        forget(connectionHistoryKey, &Settings::connectionHistory);
    }
    // Changes no setting, but goes through changeNow() so that a refused mark waits in m_unsaved
    // like the rest. If it never reaches the disk, the old mark is still there at the next start
    // and the lists are cleared again.
    changes.push_back(changeNow([mark](Settings&) { return Entry{accountMarkKey, mark}; }));
    bool areStored = true;
    for (const Task<bool>& change : changes)
        areStored &= co_await change;
    co_return areStored;
}

// Leaves the favourites and the mark in place: if the same account returns, enterAccount() finds
// its mark and keeps them, and for another it clears them. The history disappears from view even
// if the disk refuses, the last used node only once that is stored. The first task is awaited
// last, so both results count.
Task<bool> SettingsService::leaveAccount() {
    const Task<bool> clearing = clearConnectionHistory();
    const bool isForgotten = co_await changeWhenStored(
        {{lastUsedNodeKey, QString()}}, [](Settings& settings) { settings.lastUsedNode.clear(); });
    const bool isCleared = co_await clearing;
    co_return isForgotten&& isCleared;
}

} // namespace vossik
