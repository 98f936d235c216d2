/*
 * Checks how sealed account actions change the stored session. Each test sets the fake service's
 * answer for an action, runs it, and then looks at the session token, the identity key or the
 * request that was sent. An empty answer is enough to sign out but not to sign in.
 */
#include "account/identity_actions.h"

#include "tests/account/account_bench.h"
#include "tests/account/fake_sealed_query.h"

namespace vossik {

struct IdentityActionsTest : AccountBench {
    Json run(const char* action) {
        return await(actions.runIdentityAction(QString::fromLatin1(action), {{"e", "a@example.com"}},
                                               client.session.current()));
    }

    FakeSealedQuery service;
    IdentityActions actions{client.identity, client.records, service,       client.session,
                            client.airport,  clock,          client.random, logLine};
};

TEST_F(IdentityActionsTest, TakesAnEmptyAnswerForASignOutButForNoSignIn) {
    for (const Json& nothing : {Json(), Json::array(), Json::object()}) {
        // The reference stays good while further actions are added, because a std::map does not
        // move its elements.
        Json& answer = service.answers[QStringLiteral("auth.login")];
        answer = nothing;
        EXPECT_THROW(run("auth.login"), FormatError);
        EXPECT_FALSE(await(client.identity.readSessionToken()));
        const Json sent = service.requests.back()["o"];

        // The same operation may still bring the session.
        answer = {{"s", "token"}, {"refresh_credential", "trc_1"}, {"u", {{"id", 7}}}};
        run("auth.login");
        // The repeated sign-in must carry the same "o", so that the service can recognise it as
        // the operation already begun.
        EXPECT_EQ(service.requests.back()["o"], sent);
        EXPECT_TRUE(await(client.identity.readSessionToken()));

        service.answers[QStringLiteral("auth.logout")] = nothing;
        EXPECT_EQ(run("auth.logout"), Json::object());
        EXPECT_FALSE(await(client.identity.readSessionToken()));
    }
}

TEST_F(IdentityActionsTest, SignsInUnderANewKeyWhenTheServiceRefusesTheOld) {
    service.answers[QStringLiteral("auth.login")] = {
        {"s", "token"}, {"refresh_credential", "trc_1"}, {"u", {{"id", 7}}}};
    for (const int code : {1001, 1005}) {
        const QString key = await(client.identity.ensureIdentityKey()).id;
        // The fake refuses one request only. The sign-in therefore succeeds within the same call,
        // by a second request under a new key.
        service.refusal = code;
        run("auth.login");
        EXPECT_NE(await(client.identity.ensureIdentityKey()).id, key);
    }
}

} // namespace vossik
