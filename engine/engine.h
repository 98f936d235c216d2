// What the runner and the application reach each other through: messages, plugins and frames.
#pragma once

#include <functional>
#include <memory>
#include <string>

namespace vossik {

class Messenger;
class Registrar;

class Engine {
public:
    Engine();
    ~Engine();

    Messenger& messenger();
    // For the register function of the plugin with this name.
    Registrar& registrarForPlugin(const std::string& name);
    // Calls back once, when the next frame is done: also while the application holds its first frame back.
    void afterNextFrame(std::function<void()> callback);
    void reloadSystemFonts();

private:
    struct Private;
    std::unique_ptr<Private> m;
};

} // namespace vossik
