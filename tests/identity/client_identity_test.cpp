/*
 * Drives the client's identity through its life against a fake key service: registering a key,
 * refreshing it, signing in and out, and recovering from refusals, lost answers and damaged
 * records. A test starts an installation on a shared folder, and starting another on the same
 * folder plays a restart, so whatever the second one knows has come through storage. The service
 * records the requests it gets, and the tests compare their operation identifiers to tell a repeat
 * from a new attempt. Clock, service and folder outlast the installations, which makes expiry and
 * repetition across restarts visible.
 */
#include "identity/client_identity.h"

#include "base/files.h"
#include "foundation/product_settings.h"
#include "identity/client_mutation_journal.h"
#include "identity/key_operations.h"
#include "tests/identity/fake_key_service.h"
#include "tests/identity/test_installation.h"

#include <gmock/gmock.h>

namespace vossik {

// The service keeps a reference to the clock and is therefore declared after it.
struct ClientIdentityTest : testing::Test {
    std::unique_ptr<TestInstallation> start(std::uint64_t seed = 1,
                                            const QString& hostName = QStringLiteral("A")) {
        return std::make_unique<TestInstallation>(folder.path(), clock, service, seed, hostName);
    }
    // Turns a failure into its text, and success into "none", so a test can compare either in one
    // expression. Exceptions that are not an Error pass through and fail the test.
    template <class F>
    static std::string failureOf(F function) {
        try {
            function();
        } catch (const Error& error) {
            return error.text().toStdString();
        }
        return "none";
    }
    // The token carries a fixed beginning, by which a later test searches the preferences file for
    // it.
    SignedInAccount account(const QString& owner = QStringLiteral("7")) {
        return {owner, QStringLiteral("session-of-") + owner, {}};
    }
    // A scope is a picture of the moment: taken before the session advances, it no longer matches
    // afterwards.
    static RequestScope now(const TestInstallation& client) { return {client.session, client.airport}; }

    QTemporaryDir folder;
    FakeClock clock;
    FakeKeyService service{clock};
};

TEST_F(ClientIdentityTest, AsksOnceForAKeyThatLasts) {
    auto client = start();
    const Task<IdentityKey> first = client->identity.ensureIdentityKey();
    // Both calls run before either is awaited, so they must share one registration instead of
    // making two keys.
    const Task<IdentityKey> second = client->identity.ensureIdentityKey();
    EXPECT_EQ(await(first).id, await(second).id);
    const FakeKeyService::Request& request = service.requests.at(0);
    EXPECT_EQ(request.headers.at(QStringLiteral("X-Device-ID")), await(client->identity.deviceId()));
    EXPECT_EQ(textOf(member(request.body, "client_version")), QStringLiteral("2.0.0"));

    // After the restart the stored key is used without another request. Its 32 bytes are all 1
    // because the service fills its first key with the number 1.
    client = start(2);
    EXPECT_EQ(await(client->identity.ensureIdentityKey()).bytes, QByteArray(32, '\x01'));
    EXPECT_EQ(service.requests.size(), 1);

    // The service gives a key 86400 seconds, or 24 hours, so after 25 it has expired and is
    // refreshed rather than registered anew.
    clock.advance(std::chrono::hours(25));
    EXPECT_EQ(await(client->identity.ensureIdentityKey()).id, QStringLiteral("key-2"));
    EXPECT_TRUE(service.requests.at(1).isRefresh());
    // Several requests were refused for the same key.
    const Task<IdentityKey> third = client->identity.ensureIdentityKey(true);
    // Two forced refreshes at once give one new key: both see key-3, and no key-4 is made.
    const Task<IdentityKey> fourth = client->identity.ensureIdentityKey(true);
    EXPECT_EQ(await(third).id, QStringLiteral("key-3"));
    EXPECT_EQ(await(fourth).id, QStringLiteral("key-3"));
}

TEST_F(ClientIdentityTest, RepeatsAnOperationWhoseAnswerWasLost) {
    // The service has made key-1 and remembers it, but the client never hears of it. The restarted
    // client must repeat the stored operation to get key-1; a new operation would bring key-2.
    service.losesAnswer = true;
    EXPECT_THROW(await(start()->identity.ensureIdentityKey()), RhttpNetworkException);
    clock.advance(std::chrono::minutes(1));
    EXPECT_EQ(await(start(2)->identity.ensureIdentityKey()).id, QStringLiteral("key-1"));

    ASSERT_EQ(service.requests.size(), 2);
    FakeKeyService::Request first = service.requests[0], second = service.requests[1];
    // The headers include the idempotency key, by which the service recognises the repeat. The
    // timestamp alone is renewed, since a minute has passed; the public key must stay, or the
    // sealed answer could not be opened.
    EXPECT_EQ(first.headers, second.headers);
    EXPECT_NE(first.body["timestamp"], second.body["timestamp"]);
    first.body.erase("timestamp");
    second.body.erase("timestamp");
    EXPECT_EQ(first.body, second.body);
}

TEST_F(ClientIdentityTest, FinishesWhatAnOlderReleaseHasBegun) {
    service.losesAnswer = true;
    const auto client = start();
    EXPECT_THROW(await(client->identity.ensureIdentityKey()), RhttpNetworkException);
    const DeviceScope scope = await(client->identity.deviceScope());
    // Rewrites the private key of the pending operation in the older layout: a leading byte 2, the
    // same numbers, then 32 more bytes. The client has to read it and finish the same operation.
    await(client->records.change(IdentitySlot::pendingOperation, scope, [](std::optional<Json>& entry) {
        const QByteArray numbers = QByteArray::fromBase64(textOf(member(*entry, "private_key"))->toLatin1());
        (*entry)["private_key"] = QString::fromLatin1(('\2' + numbers + QByteArray(32, 't')).toBase64());
    }));
    EXPECT_EQ(await(client->identity.ensureIdentityKey()).id, QStringLiteral("key-1"));
    EXPECT_EQ(service.requests[0].operation(), service.requests[1].operation());

    // Its sign-outs stand under the name of the scope, or under the digest of that.
    const QString name = jsonText(Json::array({scope.airportId, scope.deviceId}));
    // An entry under either name must be found by its scope.
    for (const QString& key : {name, CryptoService::sha256Text(name.toUtf8())}) {
        const Json entry = {{"airport", scope.airportId}, {"device", scope.deviceId}, {"id", "1"}};
        await(client->storage.write(
            storedNames::clientIdentityAuthOperations,
            jsonText({{"storage_version", 2}, {"entries", {{vossik::key(key), entry}}}})));
        EXPECT_EQ(await(client->records.readScopedIdentityEntry(IdentitySlot::authOperations, scope)), entry);
        await(client->records.change(IdentitySlot::authOperations, scope,
                                     [](std::optional<Json>& stored) { stored.reset(); }));
        // Removing the last entry removes the stored item as well, so no empty container stays
        // behind.
        EXPECT_FALSE(await(client->storage.containsKey(storedNames::clientIdentityAuthOperations)));
    }
}

TEST_F(ClientIdentityTest, BeginsAnewWhenTheServiceForgotTheDevice) {
    const auto client = start();
    await(client->identity.ensureIdentityKey());

    // The refresh is refused with 2002, so the client registers with its refresh credential. That
    // is refused with 4007, so it registers without one and succeeds. With the first registration
    // this makes four requests, and the key is key-2 because refusals make none.
    service.refusals = {2002, 4007};
    EXPECT_EQ(await(client->identity.ensureIdentityKey(true)).id, QStringLiteral("key-2"));
    ASSERT_EQ(service.requests.size(), 4);
    EXPECT_TRUE(service.requests[1].isRefresh());
    EXPECT_TRUE(service.requests[2].body.contains("refresh_credential"));
    EXPECT_FALSE(service.requests[3].isRefresh() || service.requests[3].body.contains("refresh_credential"));
    // The fallback is a new operation with a key pair of its own, not the refused one sent to
    // another path.
    EXPECT_NE(service.requests[1].body["public_key"], service.requests[2].body["public_key"]);

    // The third refusal meets the plain registration, after which nothing is left to try, so the
    // failure reaches the caller.
    service.refusals = {2002, 4007, 4007};
    EXPECT_EQ(failureOf([&] { await(client->identity.ensureIdentityKey(true)); }),
              "V3 key operation rejected (code=4007)");
}

TEST_F(ClientIdentityTest, RegistersAnewWhenItsKeyCanNeverBeRefreshed) {
    for (const int code : {1001, 1005, 4003, 4102}) {
        const auto client = start(code);
        await(client->identity.ensureIdentityKey());
        // The single refusal hits the refresh, and the same call goes on to register, so the last
        // request is no refresh.
        service.refusals = {code};
        await(client->identity.ensureIdentityKey(true));
        EXPECT_FALSE(service.requests.back().isRefresh()) << code;
    }
}

TEST_F(ClientIdentityTest, KeepsTheOperationOnlyWhereARepeatCanSucceed) {
    const struct {
        int code;
        bool isRepeated;
    } cases[] = {{4090, false}, {4100, false}, {4102, false}, {2003, true}, {5001, true}};
    // Two requests are expected in every case, but at different moments. For 4090 and 4100 the
    // first call sends both, and the second call finds the key ready. For the others the first
    // call fails and the second sends the other request: with the same operation after 2003 and
    // 5001, with a new one after 4102.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.code);
        const auto client = start(c.code);
        await(client->storage.remove(storedNames::clientIdentityKeyBundle)); // each registers
        service.requests.clear();
        service.refusals = {c.code};
        const bool isNewAtOnce = c.code == 4090 || c.code == 4100; // another operation is taken
        EXPECT_EQ(failureOf([&] { await(client->identity.ensureIdentityKey(true)); }) == "none", isNewAtOnce);
        await(client->identity.ensureIdentityKey());
        ASSERT_EQ(service.requests.size(), 2);
        EXPECT_EQ(service.requests[0].operation() == service.requests[1].operation(), c.isRepeated);
    }
}

TEST_F(ClientIdentityTest, BeginsAnewWhenTheServiceNoLongerTakesAnOldOperation) {
    const auto now = clock.now();
    // The stored operation is 60 days old in the first round and comes from 400 days ahead in the
    // second, as after a clock that was set wrong.
    for (const auto madeAt : {now - std::chrono::days(60), now + std::chrono::days(400)}) {
        clock.setNow(madeAt);
        const auto client = start(madeAt < now ? 1 : 2);
        service.losesAnswer = true;
        EXPECT_THROW(await(client->identity.ensureIdentityKey()), RhttpNetworkException);
        clock.setNow(now);
        // In the test above 5001 leaves an operation to be repeated. For one this far from the
        // present it must not, or the client would cling to something the service no longer
        // accepts.
        service.refusals = {5001};
        EXPECT_THROW(await(client->identity.ensureIdentityKey()), KeyOperationRejected);
        const QString former = service.requests.back().operation();
        await(client->identity.ensureIdentityKey(true));
        EXPECT_NE(service.requests.back().operation(), former);
    }
}

TEST_F(ClientIdentityTest, AsksAgainWhenAnOldAnswerBringsAnExpiredKey) {
    service.losesAnswer = true;
    EXPECT_THROW(await(start()->identity.ensureIdentityKey()), RhttpNetworkException);
    // The repeat returns the remembered answer, whose expiry was fixed at 24 hours when it was
    // made. At 30 hours key-1 is therefore already out of date on arrival, and the client goes on
    // to key-2 within the same call.
    clock.advance(std::chrono::hours(30));
    EXPECT_EQ(await(start(2)->identity.ensureIdentityKey()).id, QStringLiteral("key-2"));
}

TEST_F(ClientIdentityTest, NamesTheClockWhenTheServiceRefusesItsTime) {
    const auto client = start();
    // The first call uses up both refusals; if one were left, the second call below would be
    // refused as well.
    service.refusals = {1003, 1003};
    try {
        await(client->identity.ensureIdentityKey());
        ADD_FAILURE();
    } catch (const EncryptedHttpException& failure) {
        EXPECT_TRUE(failure.isClockFailure);
    }
    // What was begun under the wrong time is not repeated under the right one.
    const QString former = service.requests.back().operation();
    await(client->identity.ensureIdentityKey());
    EXPECT_NE(service.requests.back().operation(), former);
}

TEST_F(ClientIdentityTest, RefusesAKeyOfAnotherSize) {
    // The key arrives properly sealed but with 16 bytes in place of 32, so the length has to be
    // checked after opening.
    service.keySize = 16;
    EXPECT_EQ(failureOf([&] { await(start()->identity.ensureIdentityKey()); }), "invalid V3 AES key length");
}

// Compares the signature with a fixed vector, so a change in the order or the encoding of the
// signed fields shows up here even if the client still agrees with itself.
TEST_F(ClientIdentityTest, SignsRefreshesAsTheServiceChecksThem) {
    PendingKeyOperation operation;
    operation.request = {.kind = ClientIdentityOperationKind::refreshKey,
                         .scope = {QStringLiteral("AP1"), QStringLiteral("dev1")},
                         .currentKey = QStringLiteral("k1")};
    operation.publicKey = QStringLiteral("UFVC");
    operation.id = QStringLiteral("11111111-2222-4333-8444-555555555555");
    operation.createdAt = 1700000000;
    QByteArray transcript = keyRefreshTranscript(operation, 1700000005);
    // The vector has a domain of its own.
    const QByteArray domain = product::keyRefreshDomain.toUtf8();
    ASSERT_TRUE(transcript.startsWith(domain) && domain.endsWith('\0'));
    // The 20 bytes are the 19 characters and the closing zero, which has to be part of the domain
    // as it is in the product's own.
    transcript.replace(0, domain.size(), QByteArray("test/key-refresh/v3", 20));

    KeyBundle held;
    for (char byte = 0; byte < 32; ++byte)
        held.key.bytes += byte;
    // The HMAC key is the identifier of the current key followed by the hash of its bytes, not the
    // bytes themselves.
    EXPECT_EQ(CryptoService::hmacSha256(transcript, "k1" + held.keyHash()).toHex(),
              "f5892d6adf33a1d28b29e4afc5c6f79e3ab553250f7509fc7f2c3a07887fba5e");
}

TEST_F(ClientIdentityTest, StopsWhenTheAirportOrTheSessionChanges) {
    const auto client = start();
    const std::function<void()> changes[] = {
        [&] { client->session.advance(); },
        [&] { client->enterAirport(QStringLiteral("AIRPORT_00000000000B")); }};
    for (const auto& change : changes) {
        service.requests.clear();
        const Task<IdentityKey> key = client->identity.ensureIdentityKey();
        // The change must fall between the request and its answer. The service records a request
        // before it yields, so this wait ends while the answer is still open.
        runUntil([&] { return !service.requests.empty(); });
        change();
        EXPECT_THROW(await(key), RequestScopeChanged);
        // The late answer must not be stored either, or a key obtained for the former scope would
        // turn up in the new one.
        EXPECT_FALSE(await(client->identity.readSessionBundle()));
    }
    service.requests.clear();
    const Task<IdentityKey> key = client->identity.ensureIdentityKey();
    runUntil([&] { return !service.requests.empty(); });
    client->airport.acceptConfig(*client->airport.current(), QStringLiteral("https://b.example"));
    EXPECT_NO_THROW(await(key)) << "another address leads to the same service";
}

TEST_F(ClientIdentityTest, HoldsOneSessionUntilItEnds) {
    auto client = start();
    // A session cannot be stored before there is a key, so registration has to come first.
    EXPECT_THROW(await(client->identity.commitSignIn(now(*client), account())), StateError);
    await(client->identity.ensureIdentityKey());
    await(client->identity.commitSignIn(now(*client), account()));

    client = start(2);
    const RequestAuthority authority = await(client->identity.identityRequestContext(true));
    EXPECT_EQ(authority.sessionToken, QStringLiteral("session-of-7"));
    EXPECT_EQ(authority.accountOwner, QStringLiteral("7"));
    // Without the request for a session, the context carries no token even though one is stored.
    EXPECT_EQ(await(client->identity.identityRequestContext(false)).sessionToken, QString());

    // A sign-out meant for the former session must not end the one that followed it.
    const RequestScope before = now(*client);
    client->session.advance();
    EXPECT_THROW(await(client->identity.commitSignOut(before)), RequestScopeChanged);
    await(client->identity.commitSignOut(now(*client)));
    EXPECT_FALSE(await(client->identity.readSessionToken()));
    // The key bundle itself and the account owner survive a sign-out; the session token and the
    // refresh credential go.
    EXPECT_FALSE(await(client->identity.readSessionBundle())->refreshCredential);
    EXPECT_EQ(await(client->identity.readAccountOwner()), QStringLiteral("7"));

    // Looks in the raw file for the session token, the refresh credential (the service starts each
    // with "trc_") and the base64 of the first key.
    const QByteArray file = readFile(folder.path() + QStringLiteral("/preferences.json"));
    for (const QByteArray& secret :
         {QByteArray("session-of"), QByteArray("trc_"), QByteArray(32, '\x01').toBase64()})
        EXPECT_FALSE(file.contains(secret));
}

TEST_F(ClientIdentityTest, LetsTheUserInAgainAfterDamage) {
    const auto client = start();
    await(client->identity.ensureIdentityKey());
    await(client->identity.commitSignIn(now(*client), account()));

    // The profile was copied to another computer, where no key opens its records.
    const auto copy = start(2, QStringLiteral("B"));
    EXPECT_EQ(failureOf([&] { await(copy->identity.readSessionToken()); }), "identity storage unreadable");
    EXPECT_EQ(failureOf([&] { await(copy->identity.ensureIdentityKey()); }), "identity storage unreadable");
    const QString entry = QStringLiteral("secure_security_client_identity_key_bundle");
    // The unreadable text is noted beforehand to show that it is moved unchanged under a new name,
    // not deleted.
    const QString lost = *copy->preferences.readText(entry);
    await(copy->identity.clearTheWay());
    EXPECT_EQ(copy->preferences.readText(entry + QStringLiteral("_set_aside_1")), lost);
    EXPECT_EQ(await(copy->identity.ensureIdentityKey()).id, QStringLiteral("key-2"));
    await(copy->identity.commitSignIn(now(*copy), account()));

    // Nothing is set aside without need.
    await(copy->identity.clearTheWay());
    // The second call finds readable records and must leave the new session in place.
    EXPECT_TRUE(await(copy->identity.readSessionToken()));
}

TEST_F(ClientIdentityTest, DropsAKeyOperationOfAnotherAccountAtASignIn) {
    const auto client = start();
    await(client->identity.ensureIdentityKey());
    // The lost answer leaves a pending refresh in storage. Its owner is then changed to "9", which
    // blocks further key operations until the way is cleared.
    service.losesAnswer = true;
    EXPECT_THROW(await(client->identity.ensureIdentityKey(true)), RhttpNetworkException);
    const DeviceScope scope = await(client->identity.deviceScope());
    await(client->records.change(IdentitySlot::pendingOperation, scope,
                                 [](std::optional<Json>& entry) { (*entry)["account_owner"] = "9"; }));
    EXPECT_EQ(failureOf([&] { await(client->identity.ensureIdentityKey()); }),
              "unresolved identity operation belongs to another account");
    await(client->identity.clearTheWay());
    EXPECT_NO_THROW(await(client->identity.ensureIdentityKey()));
}

TEST_F(ClientIdentityTest, KeepsEachChangeUntilItIsRemoved) {
    const auto client = start();
    ClientMutationJournal journal(client->records);
    const DeviceScope scope{QStringLiteral("A"), QStringLiteral("D")};
    const QString key = QStringLiteral("k");
    EXPECT_EQ(await(journal.persistClientMutationIfAbsent(scope, key, {{"id", 1}})), Json({{"id", 1}}));
    // The second write does not replace the first: the caller gets back what is already stored and
    // has to go on with that.
    EXPECT_EQ(await(journal.persistClientMutationIfAbsent(scope, key, {{"id", 2}})), Json({{"id", 1}}));
    EXPECT_TRUE(await(journal.readClientMutations({QStringLiteral("B"), QStringLiteral("D")})).empty());

    // Removal needs the matching value. The entry holds id 1, so a removal that names id 2 leaves
    // it alone, and a late finisher cannot delete a change that is not its own.
    await(journal.removeClientMutation(scope, key, {{"id", 2}}));
    EXPECT_EQ(await(journal.readClientMutations(scope)).size(), 1);
    await(journal.removeClientMutation(scope, key, {{"id", 1}}));
    EXPECT_TRUE(await(journal.readClientMutations(scope)).empty());
    EXPECT_FALSE(await(client->storage.containsKey(storedNames::clientMutationOperations)));
}

} // namespace vossik
