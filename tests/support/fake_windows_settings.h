// The proxy settings of a whole Windows computer in memory, for tests that link `system_proxy`.
#pragma once

#include "foundation/failures.h"
#include "system_proxy/windows_settings.h"

#include <QtEndian>
#include <mutex>

namespace vossik {

// Each call that reads or writes settings locks the mutex, reports its name to `onCall`, and then
// works on `machine`. As the hook comes first, one that throws leaves that call without effect,
// except in writeConnection(), which reports several steps. The hook runs under the lock, so it
// must use `machine` directly: network() or another locking call would lock the same mutex twice.
class FakeWindowsSettings : public WindowsSettings {
public:
    struct Machine {
        RegistryValues values;
        WinInetConnectionConfig network; // LAN
        // Each needs a name in `connection`, because listEntryNames() reads it unchecked.
        QList<WinInetConnectionConfig> entries;
        RegistryValues imported; // as WinINet last saw or wrote them
    };
    Machine machine;
    // Changed by flush() alone, which copies the whole machine. A test can put it back into
    // `machine` to see what is lost without a flush.
    Machine onDisk; // what a power cut leaves

    // Windows keeps the network's options and the registry values alike: what WinINet writes goes to both,
    // and it takes over values that somebody has changed behind its back. Off, each stands alone.
    bool isLinked = true;

    // Called before every call with its name: may look at `machine`, change it as another program would, or
    // throw to let the call fail.
    std::function<void(const QString& call)> onCall;
    // Counted after the hook, so a notification that the hook lets fail is not included.
    int notifications = 0;
    bool isOfDesktopUser = true;

    // While workers write.
    WinInetConnectionConfig network() {
        const std::lock_guard lock(m_mutex);
        return machine.network;
    }

    // What the dialog of Windows does when the user presses "Save".
    void userSets(const WinInetConnectionConfig& config) {
        // Takes no lock, so a hook can play the user in the middle of a call. Outside a hook, no
        // worker may be using the settings meanwhile.
        store(config);
        if (config.connection)
            return;
        takeOver(config);
        // takenOver() leaves this value as it was, so it is written here.
        machine.values[InternetSetting::AutoDetect] =
            RegistryValueState::number(config.flags & WinInetConnectionConfig::autoDetect ? 1 : 0);
        // Marks the values as known. Otherwise the next import would take them for a change by
        // somebody else.
        machine.imported = machine.values;
    }

    bool areOfDesktopUser() override { return isOfDesktopUser; }

    std::optional<RegistryValueData> queryValue(const QString& key, const QString& name) override {
        const std::lock_guard lock(m_mutex);
        called(QStringLiteral("query ") + name);
        // Under this key the name does not matter: the answer is built afresh from the network's
        // present state.
        if (key == connectionsKey)
            return RegistryValueData{RegistryValueData::binary, blob(machine.network)};
        const RegistryValueState& value = machine.values[setting(name)];
        if (!value.exists)
            return std::nullopt;
        if (value.type == QStringLiteral("REG_DWORD"))
            return RegistryValueData{RegistryValueData::number,
                                     littleEndian(std::uint32_t(*value.asNumber()))};
        // Binary values are kept as hex digits in `data`.
        if (value.type == QStringLiteral("REG_BINARY"))
            return RegistryValueData{RegistryValueData::binary, QByteArray::fromHex(value.data.toLatin1())};
        const auto type = value.type == QStringLiteral("REG_SZ") ? RegistryValueData::text
                                                                 : RegistryValueData::expandableText;
        // UTF-16 with its closing null, two bytes for each unit: "ab" gives 2 * (2 + 1) = 6 bytes.
        return RegistryValueData{
            type, QByteArray(reinterpret_cast<const char*>(value.data.utf16()), 2 * (value.data.size() + 1))};
    }

    void setValue(const QString& key, const QString& name, const RegistryValueData& data) override {
        const std::lock_guard lock(m_mutex);
        called(QStringLiteral("set ") + name);
        if (key == connectionsKey) {
            // The flags lie behind two numbers of four bytes, as in blob(), so the data needs at
            // least 12 bytes. Only the flags are taken; server, bypass and the registry values
            // stay as they are.
            machine.network.flags = qFromLittleEndian<std::uint32_t>(data.bytes.constData() + 8);
            return;
        }
        machine.values[setting(name)] =
            data.asNumber()
                ? RegistryValueState::number(*data.asNumber())
                : RegistryValueState{true,
                                     data.type == RegistryValueData::text ? QStringLiteral("REG_SZ")
                                                                          : QStringLiteral("REG_EXPAND_SZ"),
                                     data.asText().value()};
    }

    void deleteValue(const QString& name) override {
        const std::lock_guard lock(m_mutex);
        called(QStringLiteral("delete ") + name);
        machine.values[setting(name)] = {};
    }

    WinInetConnectionConfig readConnection(const std::optional<QString>& connection) override {
        const std::lock_guard lock(m_mutex);
        called(QStringLiteral("read connection ") + connection.value_or(QStringLiteral("LAN")));
        if (!connection) {
            // Changes made straight in the registry show up in this read. Named entries have no
            // registry values to follow.
            importValues();
            return machine.network;
        }
        for (const WinInetConnectionConfig& entry : machine.entries)
            if (entry.connection == connection)
                return entry;
        throw WindowsWinInetException(QStringLiteral("WinInet proxy read failed: 2"));
    }

    void writeConnection(const WinInetConnectionConfig& config) override {
        const std::lock_guard lock(m_mutex);
        called(QStringLiteral("write connection ") + config.connection.value_or(QStringLiteral("LAN")));
        if (isLinked && !config.connection) {
            // One after the other: the process may be killed in between.
            const RegistryValues values = takenOver(config);
            // Each value is reported after it is written. If the hook throws at the second, two
            // values are new, three are old, and neither `imported` nor the connection has
            // changed. The next import then finds a difference and carries this mixture into the
            // network.
            for (int i = 0; i < 5; ++i) {
                machine.values[InternetSetting(i)] = values[InternetSetting(i)];
                called(QStringLiteral("write ") + name(InternetSetting(i)));
            }
            machine.imported = machine.values;
        }
        store(config);
    }

    void flush() override {
        const std::lock_guard lock(m_mutex);
        called(QStringLiteral("flush"));
        // After the hook, so a flush that fails keeps the old state on disk.
        onDisk = machine;
    }

    void notifySettingsChanged() override {
        const std::lock_guard lock(m_mutex);
        called(QStringLiteral("notify"));
        ++notifications;
        importValues();
    }

    QStringList listEntryNames() override {
        const std::lock_guard lock(m_mutex);
        called(QStringLiteral("list entries"));
        QStringList names;
        for (const WinInetConnectionConfig& entry : machine.entries)
            names += *entry.connection;
        return names;
    }

private:
    using Config = WinInetConnectionConfig;

    static InternetSetting setting(const QString& name) { return valueNamed<InternetSetting>(name).value(); }
    static QByteArray littleEndian(std::uint32_t number) {
        QByteArray bytes(4, 0);
        qToLittleEndian(number, bytes.data());
        return bytes;
    }
    // Numbers are four bytes each, and each text follows its length. With the server "a:1", its
    // length is at byte 12, the text at 16 and the length of the bypass at 19. The length in
    // characters fits because Latin-1 takes one byte for each.
    static QByteArray blob(const Config& config) {
        return littleEndian(0x46) + littleEndian(1) + littleEndian(config.flags) +
               littleEndian(std::uint32_t(config.server.size())) + config.server.toLatin1() +
               littleEndian(std::uint32_t(config.bypass.size())) + config.bypass.toLatin1();
    }

    void called(const QString& call) {
        if (onCall)
            onCall(call);
    }
    void store(const Config& config) {
        if (!config.connection)
            machine.network = config;
        // Replaces an entry that exists and never adds one: an unknown name changes nothing.
        for (Config& entry : machine.entries)
            if (entry.connection == config.connection)
                entry = config;
    }
    // WinINet keeps the automatic detection in the connection alone.
    void takeOver(const Config& config) { machine.values = takenOver(config); }
    // Starts from the present values, so what is not set below carries over. The server is kept
    // even with the proxy off: without the proxy flag, "a:1" gives ProxyEnable 0 and ProxyServer
    // "a:1". The script's address counts only with its flag.
    RegistryValues takenOver(const Config& config) const {
        RegistryValues values = machine.values;
        const auto text = [](const QString& value) {
            return value.isEmpty() ? RegistryValueState() : RegistryValueState::text(value);
        };
        values[InternetSetting::ProxyEnable] =
            RegistryValueState::number(config.flags & Config::proxy ? 1 : 0);
        values[InternetSetting::ProxyServer] = text(config.server);
        values[InternetSetting::ProxyOverride] = text(config.bypass);
        values[InternetSetting::AutoConfigURL] =
            text(config.flags & Config::autoProxyUrl ? config.autoUrl : QString());
        return values;
    }
    // The opposite direction to takenOver(). Callers hold the lock. Equal values mean that nobody
    // else wrote, and the network then keeps its options untouched.
    void importValues() {
        if (!isLinked || machine.values.sameAs(machine.imported))
            return;
        const RegistryValues& values = machine.values;
        machine.network.server = values[InternetSetting::ProxyServer].trimmedText();
        machine.network.bypass = values[InternetSetting::ProxyOverride].trimmedText();
        machine.network.autoUrl = values[InternetSetting::AutoConfigURL].trimmedText();
        // ProxyEnable 1 without a server does not count as on.
        const bool isOn =
            values[InternetSetting::ProxyEnable].asNumber() == 1 && !machine.network.server.isEmpty();
        // Automatic detection comes from the old flags, not from the registry. If it was on,
        // ProxyEnable 1 with a server and no script address gives direct, autoDetect and proxy
        // together.
        machine.network.flags = Config::direct | (machine.network.flags & Config::autoDetect) |
                                (isOn ? Config::proxy : 0) |
                                (machine.network.autoUrl.isEmpty() ? 0 : Config::autoProxyUrl);
        machine.imported = values;
    }

    std::mutex m_mutex;
};

} // namespace vossik
