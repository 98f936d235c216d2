/*
 * Signs in and out over the older account actions and checks what is left in storage. AuthApi goes
 * through LegacyAccountActions to the scripted calls, and LegacyIdentity keeps the token and the
 * owner. The fixture itself plays the part of LegacyKeys and notes which link token a key was
 * asked for with. Sign-ins that fail, come late or overlap must not leave a session of their own
 * behind.
 */
#include "account/auth_api.h"
#include "account/legacy_account_actions.h"
#include "identity/legacy_identity.h"
#include "tests/account/account_bench.h"

namespace vossik {

struct LegacySignInTest : AccountBench, LegacyKeys {
    LegacySignInTest() {
        // The blanks around the session are deliberate: it must be stored without them.
        calls.answers[QStringLiteral("auth.login")] = {
            {"s", " session "}, {"u", {{"id", 7}}}, {"refresh_credential", "credential"}};
    }
    Task<IdentityKey> ensureKey(bool, std::optional<QString> qrToken) override {
        usedQrToken = qrToken;
        co_return IdentityKey();
    }
    Task<Json> login() { return auth.login(QStringLiteral("first@example.com"), QStringLiteral("pass")); }
    std::optional<QString> stored(const StoredName& name) { return await(client.storage.read(name)); }

    std::optional<QString> usedQrToken;
    // The fixture can pass itself as LegacyKeys here, because its bases are complete before its
    // members are built.
    LegacyIdentity identity{client.storage, client.device, client.airport, *this};
    LegacyAccountActions actions{calls, identity, client.session, client.airport};
    AuthApi auth{actions,        calls,          identity,       session,
                 client.session, client.airport, client.storage, client.preferences};
};

TEST_F(LegacySignInTest, KeepsTheSessionWhereOlderReleasesHaveIt) {
    await(login());
    EXPECT_EQ(session.accountId(), QStringLiteral("7"));
    EXPECT_FALSE(session.cachedUserInfo()) << "an account without a plan and a balance";
    EXPECT_EQ(await(identity.readSessionToken()), QStringLiteral("session"));
    EXPECT_EQ(await(identity.readAccountOwner()), QStringLiteral("7"));
    EXPECT_EQ(stored(storedNames::authV2SessionToken), QStringLiteral("session"));
    EXPECT_EQ(stored(storedNames::refreshCredential), QStringLiteral("credential"));

    // The service cannot be told, and the session ends all the same.
    calls.refuse(QStringLiteral("auth.logout"), 5000);
    EXPECT_THROW(await(auth.logout()), EncryptedHttpException);
    EXPECT_FALSE(await(identity.readSessionToken()));
    EXPECT_FALSE(stored(storedNames::refreshCredential));
    // With the earlier requests cleared, an empty list shows that the second sign-out sent
    // nothing.
    calls.sent.clear();
    await(auth.logout());
    EXPECT_TRUE(calls.sent.empty()) << "nobody is signed in";
}

TEST_F(LegacySignInTest, TakesOnlyWholeAnswersOfTheSameSession) {
    Json& answer = calls.answers[QStringLiteral("auth.login")];
    // This is a copy, while answer refers to the entry the service uses. Each case can so start
    // again from the whole answer.
    const Json whole = answer;
    for (const char* part : {"s", "u"}) {
        answer = whole;
        answer.erase(part);
        EXPECT_THROW(await(login()), FormatError) << part;
        EXPECT_FALSE(await(identity.readSessionToken())) << part;
    }
    answer = whole;
    answer.erase("refresh_credential"); // which older services do not have
    await(login());
    // Signing out empties the storage, so a token found after the next step could only come from
    // the late sign-in.
    await(auth.logout());

    const Task<Json> late = login();
    session.resetSessionGeneration();
    EXPECT_ANY_THROW(await(late));
    EXPECT_FALSE(await(identity.readSessionToken()));

    const Task<Json> first = login();
    const Task<Json> second = login();
    await(first);
    // The first sign-in to finish changes the session, so the second belongs to a former one and
    // fails. The stored session stays.
    EXPECT_THROW(await(second), SessionGenerationChanged);
    EXPECT_EQ(await(identity.readSessionToken()), QStringLiteral("session"));
}

TEST_F(LegacySignInTest, TellsWhoGivesTheKeyOfTheLink) {
    calls.answers[QStringLiteral("auth.token_login")] = calls.answers[QStringLiteral("auth.login")];
    // The key is asked for while the sign-in request is on its way, which is when the token of the
    // link has to be known. Nobody can wait inside this callback, so the task is detached.
    calls.onRequest = [this](const QString&) { identity.ensureIdentityKey().detach(); };
    await(auth.tokenLogin(QStringLiteral("link"), client.airport.effectiveAirportId()));
    EXPECT_EQ(usedQrToken, QStringLiteral("link"));
}

} // namespace vossik
