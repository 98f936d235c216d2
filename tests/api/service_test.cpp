// The whole road with the stand-in service at its end.
#include "foundation/telemetry_sender.h"
#include "tests/api/service_client.h"

namespace vossik {

namespace {

// The declaration order matters: trust reads its certificate from service, so service must be
// built first, and client is destroyed before the members it was given. client is optional so that
// a test can end it and build another over the same folder.
class ServiceTest : public testing::Test {
protected:
    void SetUp() override {
        // The account has to exist before signIn asks for it.
        service.control({{"event", "add_account"}, {"email", "a@example.com"}, {"password", "secret"}});
        client.emplace(folder.path(), clock, service, trust);
        client->signIn(QStringLiteral("a@example.com"), QStringLiteral("secret"));
    }
    // A test whose own checks pass still fails here if the service has complained about anything
    // it was sent.
    void TearDown() override { EXPECT_EQ(service.complaints(), std::vector<std::string>()); }

    SystemClock clock;
    QTemporaryDir folder;
    standin::Service service;
    SecureSocketContextProvider trust{[](const QString&) {},
                                      QByteArray::fromStdString(service.rootCertificate())};
    std::optional<ServiceClient> client;
};

} // namespace

TEST_F(ServiceTest, AnswersASignedInClientThroughFaultsThatPass) {
    EXPECT_EQ(client->ask("user.info")["u"]["email"], "a@example.com");
    // The next ask has to recover by itself from the lost keys, as nothing here signs in or
    // registers again.
    service.control({{"event", "forget_keys"}});
    EXPECT_EQ(client->ask("user.info")["u"]["email"], "a@example.com");
    // One lost answer must stay hidden from the caller: a throw from the unguarded ask below would
    // fail the test.
    service.control({{"fault", "lost"}, {"for", "user.info"}});
    client->ask("user.info");
    // Two lost answers in a row are too many. The ask throws, so it repeats a read once at most.
    service.control({{"fault", "lost"}, {"for", "user.info"}, {"times", 2}});
    EXPECT_THROW(client->ask("user.info"), RhttpNetworkException) << "a read is no order";
    service.control({{"fault", "tampered"}, {"for", "user.info"}});
    EXPECT_THROW(client->ask("user.info"), EncryptedHttpException);
    service.control({{"clock_skew", 400}});
    try {
        client->ask("user.info");
        // Reached when the ask does not throw. EXPECT_THROW would not do here, since the caught
        // failure is inspected afterwards.
        ADD_FAILURE();
    } catch (const EncryptedHttpException& failure) {
        EXPECT_TRUE(failure.isClockFailure || failure.code() == 1003) << failure.text().toStdString();
    }
    // With the skew gone the same client has to work again without a new sign-in.
    service.control({{"clock_skew", 0}});
    client->ask("user.info");
}

TEST_F(ServiceTest, NamesTheClockWhenNewKeysAreOutOfDateAtOnce) {
    service.control({{"clock_skew", -48 * 60 * 60}});
    // A second folder gives a client without stored keys, so the keys it makes meet the skew of
    // -172,800 on first use.
    const QTemporaryDir other;
    ServiceClient start(other.path(), clock, service, trust);
    // Stands outside the try: fetching the configuration must succeed despite the skew, and the
    // failure may come from the key alone.
    await(start.airportService.ensureConfig());
    try {
        await(start.identity.ensureIdentityKey());
        ADD_FAILURE();
    } catch (const EncryptedHttpException& failure) {
        EXPECT_TRUE(failure.isClockFailure);
    }
}

TEST_F(ServiceTest, AsksForTheContractAgainWhenItDidNotCome) {
    // This is a copy, so the two resets below reach the client through setConfig and not before.
    AirportProfile profile = *client->airport.current();
    profile.providerV3Contract.reset();
    profile.providerApiSelection.reset();
    client->airport.setConfig(profile);
    EXPECT_TRUE(client->ask("auth.send_verify", {{"e", "b@example.com"}}).is_object());
}

TEST_F(ServiceTest, TakesReportsOfErrorsAndCrashes) {
    TelemetrySender sender(client->api, false);
    const Json event = {{"event_id", "event-1"}, {"event_type", "operational_error"}, {"timestamp", 1}};
    EXPECT_EQ(await(sender.sendEvent(event))["accepted"], 1);
    // A refusal by code must surface as ObservationRejected, a type of its own, so that a caller
    // can drop the event instead of keeping it for another try.
    service.control({{"fault", "business"}, {"for", "client.telemetry.ingest"}, {"code", 4001}});
    EXPECT_THROW(await(sender.sendEvent(event)), ObservationRejected) << "it would be sent for ever";
    EXPECT_EQ(await(sender.sendPreAuthEvent(event))["accepted"], 1);
    EXPECT_EQ(
        await(sender.sendCrashReport({{"crash_id", "crash_1_0"}, {"crash_type", "zone_error"}}))["accepted"],
        1);
}

// Traced with n operations at the start: the lost registration and its repeat by the second client
// together give n + 1, and a further registration with the same content is a new change, giving n
// + 2.
TEST_F(ServiceTest, CountsAChangeOnceThoughTheClientEndsBeforeTheAnswer) {
    const Json device = {
        {"device_id", await(client->deviceId())}, {"device_name", "PC"}, {"device_type", "windows"}};
    const auto operations = [this] {
        return service.control({{"report", true}})["state"]["operations"].size();
    };
    const std::size_t before = operations();
    service.control({{"fault", "lost"}, {"for", "device.register"}});
    EXPECT_THROW(client->ask("device.register", device), HttpOutcomeUnknown);
    client.reset();
    // No signIn follows. The session and the memory of the unanswered change have to come from the
    // folder both clients use.
    client.emplace(folder.path(), clock, service, trust);
    client->ask("device.register", device);
    EXPECT_EQ(operations(), before + 1);
    client->ask("device.register", device);
    EXPECT_EQ(operations(), before + 2);
}

TEST_F(ServiceTest, KeepsAnOrderWithoutOutcomeBeyondTheSession) {
    // The fault names no action and has -1 for its times, so it meets both asks below.
    service.control({{"fault", "status"}, {"status", 502}, {"times", -1}});
    for (const char* action : {"cs.send", "plan.order"})
        EXPECT_THROW(client->ask(action, {{"id", 1}}), EncryptedHttpException);
    await(client->mutations.leaveAccount());
    const auto records =
        await(client->journal.read({client->airport.effectiveAirportId(), await(client->deviceId())}));
    // Two actions failed but one record is left: cs.send leaves none, plan.order stays even after
    // leaveAccount. The assertion must stop the test otherwise, because begin() is dereferenced
    // next.
    ASSERT_EQ(records.size(), 1);
    const Json& record = records.begin()->second;
    EXPECT_EQ(record["action"], "plan.order");
    EXPECT_EQ(record["authority_session_token"], "legacy-unknown");
}

TEST_F(ServiceTest, LeavesASwitchAsItWasSetLastThoughAnAnswerGotLost) {
    service.control({{"event", "subscribe_to_rules"},
                     {"email", "a@example.com"},
                     {"url", "https://rules.example/ads.list"},
                     {"name", "ads"},
                     {"default_action", "REJECT"}});
    const auto subscription = [this] {
        return client->ask("user.list_rule_subscriptions")["subscriptions"][0];
    };
    // The id is fetched once, when the lambda is made; later turns send the switch request alone.
    const auto turn = [this, id = subscription()["id"]](bool isOn) {
        client->ask("user.update_rule_subscription", {{"id", id}, {"enabled", isOn}});
    };
    turn(false);
    service.control({{"fault", "lost"}, {"for", "user.update_rule_subscription"}});
    EXPECT_THROW(turn(true), HttpOutcomeUnknown);
    turn(false);
    // The content equals that of the lost turn(true), yet this is a new change. Were it taken for
    // a repeat of the lost one, the service could answer it without acting, and the switch would
    // stay at the false set in between.
    turn(true);
    EXPECT_EQ(subscription()["enabled"], true);
}

TEST_F(ServiceTest, TakesVeryManyRulesOfWhichTheJournalKeepsADigestAlone) {
    Json entries = Json::array();
    // An entry takes at least 41 bytes as JSON, so the list exceeds 800,000 bytes, against the
    // 2,000 allowed to the journal record below.
    for (int i = 0; i < 20'000; ++i)
        entries.push_back({{"host", "host" + std::to_string(i) + ".example"}, {"action", "proxy"}});
    const Json creation = {
        {"operation_id", "one"}, {"name", "mine"}, {"default_action", "PROXY"}, {"entries", entries}};
    service.control({{"fault", "lost"}, {"for", "user.create_rule_subscription_from_entries"}});
    EXPECT_THROW(client->ask("user.create_rule_subscription_from_entries", creation), HttpOutcomeUnknown);
    const auto records =
        await(client->journal.read({client->airport.effectiveAirportId(), await(client->deviceId())}));
    ASSERT_EQ(records.size(), 1);
    EXPECT_LT(records.begin()->second.dump().size(), 2'000);
    // The record is too small to hold the entries, so the caller supplies them again. The list of
    // one subscription afterwards shows that the repeat made no second one.
    const Json created = client->ask("user.create_rule_subscription_from_entries", creation);
    EXPECT_EQ(created["subscription"]["entry_count"], 20'000);
    EXPECT_EQ(client->ask("user.list_rule_subscriptions")["subscriptions"].size(), 1);
}

} // namespace vossik
