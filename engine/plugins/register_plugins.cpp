/*
 * Hands each of the ten register functions a registrar fetched under the plugin's own name. Local
 * notifications come before the tray whose icon they use, which works because they look for it
 * only when called.
 */
#include "engine/plugins/register_plugins.h"

#include "engine/engine.h"

namespace vossik {

void registerRunnerPlugins(Engine& engine) {
    registerDeepLinks(engine.registrarForPlugin("deep_links"));
    registerConnectivity(engine.registrarForPlugin("connectivity"));
    registerFileSelection(engine.registrarForPlugin("file_selection"));
    registerDeviceIdentifier(engine.registrarForPlugin("device_identifier"));
    registerLocalNotifications(engine.registrarForPlugin("local_notifications"));
    registerClipboard(engine.registrarForPlugin("clipboard"));
    registerDisplays(engine.registrarForPlugin("displays"));
    registerTray(engine.registrarForPlugin("tray"));
    registerUrlLauncher(engine.registrarForPlugin("url_launcher"));
    registerWindowManager(engine.registrarForPlugin("window_manager"));
}

} // namespace vossik
