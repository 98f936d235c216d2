// What a plugin is registered with: its way to the engine and to the runner's window.
#pragma once

#include "engine/plugins/plugin.h"
#include <functional>
#include <memory>
#ifdef _WIN32
#include <optional>
#include <windows.h>
#endif

namespace vossik {

class Engine;

class Registrar {
public:
    explicit Registrar(Engine& engine)
        : m_engine(engine) {}

    Engine& engine() const { return m_engine; }

    // Hands the plugin to the application. It lives as long as the engine.
    void publish(std::unique_ptr<Plugin> plugin) { m_plugin = std::move(plugin); }
    Plugin* plugin() const { return m_plugin.get(); }

#ifdef _WIN32
    // Sees every message of the runner's window before the runner does; a result ends the message's way.
    using WindowDelegate = std::function<std::optional<LRESULT>(HWND, UINT, WPARAM, LPARAM)>;
    void setTopLevelWindowDelegate(WindowDelegate delegate) { m_delegate = std::move(delegate); }
    const WindowDelegate& topLevelWindowDelegate() const { return m_delegate; }
#endif

private:
    Engine& m_engine;
    std::unique_ptr<Plugin> m_plugin;
#ifdef _WIN32
    WindowDelegate m_delegate;
#endif
};

} // namespace vossik
