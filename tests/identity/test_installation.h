// The identity of a client, put together as for one run. Another one on the same folder is the next start.
#pragma once

#include "foundation/failures.h"
#include "identity/key_bundle.h"
#include "identity/scoped_identity.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>

namespace vossik {

// Builds a ScopedIdentity on stores in the given folder, with the clock and key server of the
// test. The members are made in the order of their declaration, and the later ones take the
// earlier ones, so that order matters. The host name also serves as the hash of the machine's id,
// so another name is another machine.
struct TestInstallation {
    TestInstallation(const QString& folder, FakeClock& clock, KeyServer& server, std::uint64_t seed = 1,
                     QString hostName = QStringLiteral("A"))
        : random(seed)
        , preferences(folder + QStringLiteral("/preferences.json"), log)
        , storage(
              preferences, random, [hostName] { return machine(hostName); }, log,
              [](const QString&, const QString&) {})
        , device(
              storage, random, [hostName] { return machineIds(hostName); }, log)
        , records(storage, preferences, log)
        , identity(records, storage, device, airport, session, server, clock, random, log) {
        enterAirport(airport.effectiveAirportId());
    }
    // The body runs before any member is destroyed, so whatever settles here still finds them all.
    ~TestInstallation() { settle(); }

    void enterAirport(const QString& id) {
        airport.setCurrentAirportId(id);
        AirportProfile profile;
        profile.airportId = id;
        airport.acceptConfig(profile, QStringLiteral("https://api.test"));
    }

    // The name comes by value: the coroutine then has its own copy, whatever becomes of the
    // caller's.
    static Task<MachineFacts> machine(QString hostName) { co_return MachineFacts{.hostName = hostName}; }
    static Task<InstallationIdentifier::MachineIds> machineIds(QString hostName) {
        co_return InstallationIdentifier::MachineIds{.machineIdHash = hostName};
    }

    QStringList lines;
    // Writes to lines through this, so it belongs to this one object.
    const LogLine log = [this](const QString& line) { lines += line; };
    SeededRandom random;
    PreferencesStore preferences;
    SecureStorageService storage;
    InstallationIdentifier device;
    IdentityStorage records;
    AirportConfig airport;
    SessionGeneration session;
    ScopedIdentity identity;
};

} // namespace vossik
