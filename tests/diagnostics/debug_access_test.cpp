#include "base/error.h"
#include "diagnostics/debug_access.h"
#include "foundation/failures.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

struct Service final : ServiceCalls {
    Task<Json> request(QString action, Json parameters, AcceptAnswer) override {
        asked += action + jsonText(parameters);
        co_await afterOthers();
        co_return answer;
    }
    QStringList asked;
    Json answer;
};

struct DebugAccessTest : testing::Test {
    Json grant(std::chrono::seconds left, const Json& duration) const {
        const std::string token = std::to_string(unixSeconds(clock.now() + left)) + ".0aF.1b";
        return {{"valid", true}, {"debug_token", token}, {"expires_in", duration}};
    }
    std::optional<DebugAccessGrant> verify() { return await(send(QStringLiteral("123456"))); }

    Task<std::optional<DebugAccessGrant>> send(const QString& code) {
        return verifyDebugCode(service, RequestScope(session, airport), code);
    }

    const QTemporaryDir folder;
    FakeClock clock;
    SeededRandom random{1};
    SessionGeneration session;
    AirportConfig airport;
    Service service;
    DebugLog log{clock, random, folder.path(), [](const QString&) {}};
};

} // namespace

TEST_F(DebugAccessTest, LogsForAsLongAsTheServiceGrants) {
    EXPECT_THROW(await(send(QStringLiteral("12345"))), ArgumentError);
    EXPECT_TRUE(service.asked.isEmpty());
    service.answer = grant(10min, 3600);
    const auto granted = verify();
    ASSERT_TRUE(granted);
    EXPECT_EQ(service.asked, QStringList(QStringLiteral("airport.2fa_verify{\"code\":\"123456\"}")));
    EXPECT_FALSE(log.isEnabled().value());
    openDebugLog(log, clock, *granted);
    EXPECT_TRUE(log.isEnabled().value());
    clock.advance(10min - 1s);
    EXPECT_TRUE(log.isEnabled().value());
    clock.advance(1s);
    EXPECT_FALSE(log.isEnabled().value()) << "it outlives its token";
    EXPECT_THROW(openDebugLog(log, clock, *granted), StateError);
}

TEST_F(DebugAccessTest, TakesNothingElseForAGrant) {
    const Json good = grant(10min, "3600"); // a number as text counts too
    service.answer = good;
    EXPECT_TRUE(verify());
    for (const Json& change :
         {Json{{"valid", false}}, Json{{"valid", 1}}, Json{{"expires_in", 0}}, Json{{"expires_in", "soon"}},
          Json{{"debug_token", "12.xyz.1"}}, Json{{"debug_token", nullptr}}}) {
        service.answer = good;
        service.answer.update(change);
        EXPECT_FALSE(verify()) << change;
    }
}

TEST_F(DebugAccessTest, GrantsNothingToAnotherAccount) {
    service.answer = grant(10min, 3600);
    const auto granted = verify();
    session.advance();
    EXPECT_THROW(openDebugLog(log, clock, *granted), StateError);
    const Task<std::optional<DebugAccessGrant>> late = send(QStringLiteral("123456"));
    session.advance();
    EXPECT_THROW(await(late), RequestScopeChanged);
}
