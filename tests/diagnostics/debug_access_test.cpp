/*
 * The tests drive DebugAccess against a scripted service, a clock moved by hand and a DebugLog in
 * a temporary folder. A code is traded for a grant, the grant switches the log on, and the log
 * stays on until the time inside the grant's token. The session generation ties these steps to one
 * account, so moving it on spoils both a grant and a request under way. With isLegacy set, the
 * service's own log is switched along with the local one through debug.log requests.
 */
#include "base/error.h"
#include "diagnostics/debug_access.h"
#include "foundation/failures.h"
#include "tests/identity/fake_service_calls.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

const QString verification = QStringLiteral("airport.2fa_verify");
const QString serviceLog = QStringLiteral("debug.log");

struct DebugAccessTest : testing::Test {
    // The token starts with its end in Unix seconds, so left decides how long the token holds.
    // duration goes into expires_in as it is, which lets a test pass a number, a text or a value
    // that conflicts with the token.
    Json grant(std::chrono::seconds left, const Json& duration) const {
        const std::string token = std::to_string(unixSeconds(clock.now() + left)) + ".0aF.1b";
        return {{"valid", true}, {"debug_token", token}, {"expires_in", duration}};
    }
    std::optional<DebugAccessGrant> verify() {
        return await(access.verifyDebugCode(QStringLiteral("123456")));
    }
    DebugAccess accessFor(bool isLegacy) {
        return DebugAccess({.calls = service,
                            .log = log,
                            .session = session,
                            .airport = airport,
                            .clock = clock,
                            .isLegacy = isLegacy});
    }
    // What the service's own log was asked for since the last time.
    QStringList askedOfLog() {
        QStringList actions;
        // The exchange empties service.sent while its old content is read, so the next call
        // reports only newer requests.
        for (const auto& [action, parameters] : std::exchange(service.sent, {}))
            if (action == serviceLog)
                actions += textOf(member(parameters, "action")).value_or(QString());
        return actions;
    }

    // Members are built in this order: log needs the clock, random and folder, and accessFor hands
    // out the members above access, so access has to stay last.
    const QTemporaryDir folder;
    FakeClock clock;
    SeededRandom random{1};
    SessionGeneration session;
    AirportConfig airport;
    FakeServiceCalls service;
    DebugLog log{clock, random, folder.path(), [](const QString&) {}};
    DebugAccess access = accessFor(false);
};

} // namespace

TEST_F(DebugAccessTest, LogsForAsLongAsTheServiceGrants) {
    // Five digits are refused as an argument, and nothing is sent for them.
    EXPECT_THROW(await(access.verifyDebugCode(QStringLiteral("12345"))), ArgumentError);
    EXPECT_TRUE(service.sent.empty());
    service.answers[verification] = grant(10min, 3600);
    const auto granted = verify();
    ASSERT_TRUE(granted);
    EXPECT_EQ(service.sent.back().second, Json({{"code", "123456"}}));
    EXPECT_FALSE(log.isEnabled().value());
    await(access.enableDebugMode(*granted));
    EXPECT_TRUE(log.isEnabled().value());
    // The token ends after 10 minutes although expires_in says 3600 seconds. At 9:59 the log is
    // still on, at exactly 10:00 it is off, and the same grant cannot switch it on again.
    clock.advance(10min - 1s);
    EXPECT_TRUE(log.isEnabled().value());
    clock.advance(1s);
    EXPECT_FALSE(log.isEnabled().value()) << "it outlives its token";
    EXPECT_THROW(await(access.enableDebugMode(*granted)), StateError);
}

TEST_F(DebugAccessTest, TakesNothingElseForAGrant) {
    const Json good = grant(10min, "3600"); // a number as text counts too
    service.answers[verification] = good;
    EXPECT_TRUE(verify());
    // Each change spoils one field of a good answer: valid must be a real true and not 1, the
    // duration a number above zero, and the token well formed.
    for (const Json& change :
         {Json{{"valid", false}}, Json{{"valid", 1}}, Json{{"expires_in", 0}}, Json{{"expires_in", "soon"}},
          Json{{"debug_token", "12.xyz.1"}}, Json{{"debug_token", nullptr}}}) {
        // The good answer is put back first, otherwise the change of the round before would still
        // be in it and hide what this one does.
        service.answers[verification] = good;
        service.answers[verification].update(change);
        EXPECT_FALSE(verify()) << change;
    }
}

TEST_F(DebugAccessTest, GrantsNothingToAnotherAccount) {
    service.answers[verification] = grant(10min, 3600);
    const auto granted = verify();
    // The grant was verified in the previous generation, so it is refused although its token has
    // time left.
    session.advance();
    EXPECT_THROW(await(access.enableDebugMode(*granted)), StateError);
    // Here the generation changes between the request and its answer, which ends the request with
    // an error of its own instead of a grant.
    const Task<std::optional<DebugAccessGrant>> late = access.verifyDebugCode(QStringLiteral("123456"));
    session.advance();
    EXPECT_THROW(await(late), RequestScopeChanged);
}

TEST_F(DebugAccessTest, AsksALegacyServiceForItsOwnLogToo) {
    DebugAccess legacy = accessFor(true);
    service.answers[verification] = grant(10min, 3600);
    // The counter lives in the mutable lambda, so only the first debug.log request is refused.
    // Clearing the failures at every request keeps that refusal from hitting the next one.
    service.onRequest = [this, refusals = 1](const QString& action) mutable {
        service.failures.clear();
        if (action == serviceLog && refusals-- > 0)
            service.refuse(serviceLog, 4003); // it does not know the token yet
    };
    const Task<> enabling = legacy.enableDebugMode(*verify());
    // The first request is refused here and the task then waits on the fake clock. The local log
    // stays off until the service has accepted the repeat, which needs the 250 ms below.
    settle();
    EXPECT_FALSE(log.isEnabled().value());
    clock.advance(250ms);
    await(enabling);
    EXPECT_TRUE(log.isEnabled().value());
    EXPECT_EQ(askedOfLog(), QStringList({QStringLiteral("enable"), QStringLiteral("enable")}));

    service.answers[serviceLog] = {{"logs", {"one", "two"}}};
    EXPECT_EQ(await(legacy.readServiceLog()).lines, QStringLiteral("one\ntwo"));
    // A network failure reaches the caller and leaves the log on, unlike a refusal of the token.
    service.onRequest = [](const QString&) { throw TimeoutError(QStringLiteral("no network")); };
    EXPECT_THROW(await(legacy.readServiceLog()), TimeoutError);
    EXPECT_TRUE(log.isEnabled().value());
    // Called only to drop the requests recorded so far, so that the last comparison sees nothing
    // but the disabling.
    askedOfLog();
    legacy.disableDebugMode();
    EXPECT_FALSE(log.isEnabled().value()) << "it waits for the service";
    settle();
    EXPECT_EQ(askedOfLog(), QStringList(QStringLiteral("disable")));
}

TEST_F(DebugAccessTest, EndsWhenALegacyServiceNoLongerTakesTheToken) {
    DebugAccess legacy = accessFor(true);
    service.answers[verification] = grant(10min, 3600);
    await(legacy.enableDebugMode(*verify()));
    service.refuse(serviceLog, 4003);
    EXPECT_TRUE(await(legacy.readServiceLog()).refusal);
    EXPECT_FALSE(log.isEnabled().value());

    // A late refusal ends no later session.
    log.openTwoFactorSession({}, QStringLiteral("1.2.3"), 1h, [] { return true; });
    // The read starts in the session of 1.2.3, but its refusal arrives when 4.5.6 is open. It is
    // then neither reported nor allowed to close the newer session.
    const Task<ServiceLog> late = legacy.readServiceLog();
    log.openTwoFactorSession({}, QStringLiteral("4.5.6"), 1h, [] { return true; });
    EXPECT_FALSE(await(late).refusal);
    EXPECT_TRUE(log.isEnabled().value());
}
