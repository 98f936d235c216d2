// Account services over a service that answers as the test says, in virtual time.
#pragma once

#include "foundation/startup_trace.h"
#include "identity/account_session.h"
#include "identity/device_fingerprint.h"
#include "tests/identity/fake_key_service.h"
#include "tests/identity/fake_service_calls.h"
#include "tests/identity/test_installation.h"

#include <gmock/gmock.h>

namespace vossik {

// Members are built in the order they stand here, and later ones take earlier ones: client needs
// folder.path() and the clock, the trace needs breadcrumbs. Moving a member above what it uses
// would hand it something not yet built.
struct AccountBench : testing::Test {
    // A base is built before the members of a derived fixture, so these find the storage open.
    AccountBench() { await(client.storage.ensureInitialized()); }
    // gtest destroys the fixture after TearDown, so whatever settles here still finds its members
    // alive.
    void TearDown() override { settle(); }

    void signIn() {
        await(client.identity.ensureIdentityKey());
        await(client.identity.commitSignIn(RequestScope(client.session, client.airport),
                                           {QStringLiteral("7"), QStringLiteral("token"), {}}));
    }
    bool hasStage(const char* stage) const {
        // The separator belongs to the comparison: "ready" is not found in a line that ends with
        // "| not ready".
        return std::ranges::any_of(trace.lines(), [stage](const QString& line) {
            return line.endsWith(QStringLiteral("| ") + QLatin1StringView(stage));
        });
    }

    QStringList log;
    const LogLine logLine = [this](const QString& line) { log += line; };
    QTemporaryDir folder;
    FakeClock clock;
    FakeKeyService keyService{clock};
    TestInstallation client{folder.path(), clock, keyService};
    FakeServiceCalls calls;
    DeviceFingerprint fingerprint{
        [] { return TestInstallation::machine(QStringLiteral("DESK")); },
        {[] { return QString(); }, [] { return QSize(); }, [] { return std::vector{NetworkKind::wifi}; }},
        logLine};
    AccountSession session{client.session, calls, client.preferences, clock, [] {}};
    Breadcrumbs breadcrumbs{clock};
    StartupTrace trace{clock, breadcrumbs, logLine, logLine};
};

} // namespace vossik
