// What the application library gives the engine: its entry, and the object that is the running application.
#pragma once

#include "engine/plugins/plugins.h"
#include <string>
#include <vector>

namespace vossik {

class Engine;

// Deleted when the runner's window goes, before the plugins and the engine.
class Application {
public:
    virtual ~Application() = default;
};

// The library exports a function of this type under the name of the project's entry point.
using ApplicationEntry = Application* (*)(Engine& engine, const Plugins& plugins,
                                          const std::vector<std::string>& arguments);

} // namespace vossik
