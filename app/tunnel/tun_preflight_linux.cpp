#include "tunnel/tun_preflight.h"

namespace vossik {

namespace {

// Here the core itself asks for what it needs.
class LinuxTunPlatform final : public TunPlatform {
public:
    bool isArm64() override { return false; }
    bool isAdministrator() override { return true; }
    bool isDriverRegistered() override { return true; }
    ElevatedRestart startElevated(const QString&, const QString&) override { return ElevatedRestart::failed; }
    void stay() override {}
};

} // namespace

TunPlatform& systemTunPlatform() {
    static LinuxTunPlatform platform;
    return platform;
}

} // namespace vossik
