// The ten plugins as the application gets them. A test builds one of fakes.
#pragma once

namespace vossik {

class DeepLinks;
class Connectivity;
class FileSelection;
class DeviceIdentifier;
class LocalNotifications;
class Clipboard;
class Displays;
class Tray;
class UrlLauncher;
class WindowManager;

struct Plugins {
    DeepLinks& deepLinks;
    Connectivity& connectivity;
    FileSelection& fileSelection;
    DeviceIdentifier& deviceIdentifier;
    LocalNotifications& localNotifications;
    Clipboard& clipboard;
    Displays& displays;
    Tray& tray;
    UrlLauncher& urlLauncher;
    WindowManager& windowManager;
};

} // namespace vossik
