// What the ten plugins have in common: each is a typed interface that the application is given.
#pragma once

namespace vossik {

class Plugin {
public:
    virtual ~Plugin() = default;
};

} // namespace vossik
