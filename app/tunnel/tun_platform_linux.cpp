#include "tunnel/tun_platform.h"

namespace vossik {

namespace {

// Here the core itself asks for what it needs.
class LinuxTunPlatform final : public TunPlatform {
public:
    bool isArm64Host() override { return false; }
    bool isAdministrator() override { return true; }
    bool isWintunServiceRegistered() override { return true; }
    ElevatedRestartOutcome startElevated(const QString&, const QString&) override {
        return ElevatedRestartOutcome::failed;
    }
    void stay() override {}
};

} // namespace

TunPlatform& systemTunPlatform() {
    static LinuxTunPlatform platform;
    return platform;
}

} // namespace vossik
