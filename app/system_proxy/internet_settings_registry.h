// Reads and writes the registry values of the Internet Settings, by `reg` where the direct call fails.
#pragma once

#include "base/command_runner.h"
#include "system_proxy/windows_settings.h"

namespace vossik {

class InternetSettingsRegistry {
public:
    InternetSettingsRegistry(WindowsSettings& settings, CommandRunner& commands, LogLine log);

    // These fail with the CommandFailure of `reg` alone.
    Task<RegistryValueState> readValue(InternetSetting setting);
    Task<RegistryValues> readValues();
    Task<> writeValue(InternetSetting setting, RegistryValueState state);

private:
    void writeDirectly(const QString& name, const RegistryValueState& state);
    Task<RegistryValueState> queryByCommand(QString name);
    Task<> writeByCommand(InternetSetting setting, RegistryValueState state);

    WindowsSettings& m_settings;
    CommandRunner& m_commands;
    const LogLine m_log;
};

} // namespace vossik
