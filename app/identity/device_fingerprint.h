// What the client tells the service about the machine it runs on.
#pragma once

#include "base/enumeration.h"
#include "base/json.h"
#include "base/machine.h"
#include "identity/installation_identifier.h"

#include <QSize>
#include <vector>

namespace vossik {

VOSSIK_ENUMERATION(NetworkKind, bluetooth, ethernet, mobile, none, other, vpn, wifi);

class DeviceFingerprint {
public:
    // Asked each time. What fails is left out.
    struct Platform {
        std::function<QString()> machineIdentifier; // that the operating system gave this machine
        std::function<QSize()> screenResolution;    // of the screen with the client, in physical pixels
        std::function<std::vector<NetworkKind>()> networkKinds;
    };

    DeviceFingerprint(std::function<Task<MachineFacts>()> readMachine, Platform platform, LogLine log);

    // For InstallationIdentifier, which keeps what it makes of them.
    Task<InstallationIdentifier::MachineIds> machineIds();

    // "Windows 11 DESKTOP-7" or what is known of it. Never fails.
    Task<QString> getDeviceName();
    // The members that a device's registration and its heartbeat carry besides their own.
    Task<Json> fingerprintMembers();
    Json networkMembers() const;

private:
    // As the operating system names itself: "Windows 11 Pro" and "22631".
    struct SystemName {
        QString product;
        QString build;
    };

    Task<MachineFacts> machine();
    Task<SystemName> systemName();
    QString machineIdHash() const;
    template <class F>
    std::optional<std::invoke_result_t<F>> ask(const F& function, const char* what) const;

    const std::function<Task<MachineFacts>()> m_readMachine;
    const Platform m_platform;
    const LogLine m_log;
    std::optional<Task<MachineFacts>> m_machine;
};

} // namespace vossik
