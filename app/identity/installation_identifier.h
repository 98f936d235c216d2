// The name under which the service knows this installation. It outlives sign-outs and changes of user.
#pragma once

#include "foundation/secure_storage.h"

namespace vossik {

class InstallationIdentifier {
public:
    // What tells this machine from others. An empty text stands for what it does not tell.
    struct MachineIds {
        QString firmwareUuid;
        QString machineIdHash; // of the identifier that the operating system gave the machine
    };
    using ReadMachineIds = std::function<Task<MachineIds>()>;

    InstallationIdentifier(SecureStorageService& storage, RandomSource& random, ReadMachineIds readMachineIds,
                           LogLine log);

    // Made once, at the first call on a new machine. Fails only when secure storage does.
    Task<QString> get();
    // As last given; empty before the first call.
    const QString& current() const { return m_current; }

private:
    Task<QString> readOrMake();
    Task<QString> make();

    SecureStorageService& m_storage;
    RandomSource& m_random;
    const ReadMachineIds m_readMachineIds;
    const LogLine m_log;
    QString m_current;
    SingleFlight<QString> m_reading;
};

// The firmware of many boards carries the same text in place of a UUID of its own.
bool isPlaceholderHardwareUuid(QStringView uuid);

} // namespace vossik
