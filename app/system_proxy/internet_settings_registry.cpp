#include "system_proxy/internet_settings_registry.h"

#include "base/text.h"

#include <QRegularExpression>
#include <QtEndian>

namespace vossik {

using namespace std::chrono_literals;

namespace {

const QString commandKey = QStringLiteral("HKCU\\") + WindowsSettings::internetSettingsKey;

} // namespace

InternetSettingsRegistry::InternetSettingsRegistry(WindowsSettings& settings, CommandRunner& commands,
                                                   LogLine log)
    : m_settings(settings)
    , m_commands(commands)
    , m_log(std::move(log)) {}

Task<RegistryValueState> InternetSettingsRegistry::readValue(InternetSetting setting) {
    const QString valueName = name(setting);
    try {
        const auto data = m_settings.queryValue(WindowsSettings::internetSettingsKey, valueName);
        if (!data)
            co_return RegistryValueState();
        if (data->type == RegistryValueData::number || data->asNumber())
            co_return RegistryValueState{true, QStringLiteral("REG_DWORD"),
                                         QStringLiteral("0x%1").arg(data->asNumber().value_or(0), 0, 16)};
        co_return RegistryValueState{true,
                                     data->type == RegistryValueData::expandableText
                                         ? QStringLiteral("REG_EXPAND_SZ")
                                         : QStringLiteral("REG_SZ"),
                                     data->asText().value_or(QString())};
    } catch (const std::exception&) {
        m_log(QStringLiteral("[OrmicCore] advapi32 FFI query \"%1\" failed, falling back to reg.exe: %2")
                  .arg(valueName, errorText(std::current_exception())));
    }
    co_return co_await queryByCommand(valueName);
}

Task<RegistryValues> InternetSettingsRegistry::readValues() {
    RegistryValues values;
    for (int i = 0; i < 5; ++i)
        values[InternetSetting(i)] = co_await readValue(InternetSetting(i));
    co_return values;
}

Task<RegistryValueState> InternetSettingsRegistry::queryByCommand(QString name) {
    static const QRegularExpression columns(QStringLiteral("\\s{2,}"));
    const CommandResult result =
        co_await m_commands.run({.program = QStringLiteral("reg"),
                                 .arguments = {QStringLiteral("query"), commandKey},
                                 .label = QStringLiteral("reg query \"%1\"").arg(name),
                                 .timeLimit = 3s});
    for (const QString& line : CommandRunner::decodeOutput(result.standardOutput).split(u'\n')) {
        const QStringList parts = trimmed(line).split(columns);
        if (parts.size() >= 3 && parts[0].compare(name, Qt::CaseInsensitive) == 0)
            co_return RegistryValueState{true, parts[1], parts.mid(2).join(QStringLiteral("  "))};
    }
    co_return RegistryValueState();
}

Task<> InternetSettingsRegistry::writeValue(InternetSetting setting, RegistryValueState state) {
    const QString valueName = name(setting);
    try {
        writeDirectly(valueName, state);
        co_return;
    } catch (const std::exception&) {
        m_log(QStringLiteral("[OrmicCore] advapi32 FFI write \"%1\" failed, falling back to reg.exe: %2")
                  .arg(valueName, errorText(std::current_exception())));
    }
    co_await writeByCommand(setting, std::move(state));
}

void InternetSettingsRegistry::writeDirectly(const QString& name, const RegistryValueState& state) {
    const QString key = WindowsSettings::internetSettingsKey;
    if (!state.exists) {
        m_settings.deleteValue(name);
    } else if (state.type == QStringLiteral("REG_DWORD")) {
        QByteArray bytes(4, 0);
        qToLittleEndian(std::uint32_t(state.asNumber().value_or(0)), bytes.data());
        m_settings.setValue(key, name, {RegistryValueData::number, bytes});
    } else if (state.type == QStringLiteral("REG_SZ") || state.type == QStringLiteral("REG_EXPAND_SZ")) {
        QByteArray bytes(2 * (state.data.size() + 1), 0);
        qToLittleEndian<char16_t>(state.data.utf16(), state.data.size(), bytes.data());
        const bool isPlain = state.type == QStringLiteral("REG_SZ");
        m_settings.setValue(key, name,
                            {isPlain ? RegistryValueData::text : RegistryValueData::expandableText, bytes});
    } else {
        throw FormatError(QStringLiteral("no direct write for type %1").arg(state.type));
    }
}

Task<> InternetSettingsRegistry::writeByCommand(InternetSetting setting, RegistryValueState state) {
    const QString valueName = name(setting);
    Command command{.program = QStringLiteral("reg")};
    if (state.exists) {
        const bool isHexadecimal = state.type == QStringLiteral("REG_DWORD") &&
                                   state.data.startsWith(QStringLiteral("0x"), Qt::CaseInsensitive);
        const QString data =
            isHexadecimal ? QString::number(parseRegistryNumber(state.data).value_or(0)) : state.data;
        command.arguments = {QStringLiteral("add"), commandKey, QStringLiteral("/v"), valueName,
                             QStringLiteral("/t"),  state.type, QStringLiteral("/d"), data,
                             QStringLiteral("/f")};
        command.label = QStringLiteral("Write Windows proxy registry value ") + valueName;
    } else {
        const RegistryValueState present = co_await readValue(setting);
        if (!present.exists)
            co_return;
        command.arguments = {QStringLiteral("delete"), commandKey, QStringLiteral("/v"), valueName,
                             QStringLiteral("/f")};
        command.label = QStringLiteral("Delete Windows proxy registry value ") + valueName;
    }
    co_await m_commands.run(std::move(command));
}

} // namespace vossik
