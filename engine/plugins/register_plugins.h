// The register functions of the ten plugins, for the runner.
#pragma once

namespace vossik {

class Engine;
class Registrar;

// All ten, in the order below.
void registerRunnerPlugins(Engine& engine);

void registerDeepLinks(Registrar& registrar);
void registerConnectivity(Registrar& registrar);
void registerFileSelection(Registrar& registrar);
void registerDeviceIdentifier(Registrar& registrar);
void registerLocalNotifications(Registrar& registrar);
void registerClipboard(Registrar& registrar);
void registerDisplays(Registrar& registrar);
void registerTray(Registrar& registrar);
void registerUrlLauncher(Registrar& registrar);
void registerWindowManager(Registrar& registrar);

} // namespace vossik
