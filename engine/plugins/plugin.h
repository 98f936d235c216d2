// What the ten plugins have in common: each is a typed interface that the application is given.
#pragma once

namespace vossik {

class Plugin {
public:
    Plugin() = default;
    virtual ~Plugin() = default;
    Plugin(const Plugin&) = delete;
    Plugin& operator=(const Plugin&) = delete;
};

} // namespace vossik
