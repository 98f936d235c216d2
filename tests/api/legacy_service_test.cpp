// The whole road to a service that does not speak the new contract yet.
#include "base/error_as.h"
#include "tests/api/fake_service.h"
#include "tests/api/legacy_client.h"

#include <gmock/gmock.h>

namespace vossik {

namespace {

using namespace std::chrono_literals;

// The fixture's constructor writes out the same two values for the service's account, so both
// places have to change together.
const QString email = QStringLiteral("a@example.com");
const QString password = QStringLiteral("secret");

// Turns a ready response into the task that a gateway has to return. The response is taken by
// value because it has to live in the coroutine's own frame until somebody awaits it.
Task<HttpResponse> given(HttpResponse response) {
    co_return response;
}

class LegacyServiceTest : public testing::Test {
protected:
    // The account is there before any client is, so a test can sign in straight after its start.
    // The fake clock begins at real time and from then on moves only when it is told to.
    LegacyServiceTest() {
        clock.setNow(std::chrono::system_clock::now());
        service.control({{"event", "add_account"}, {"email", "a@example.com"}, {"password", "secret"}});
    }
    // The client goes first, so that it cannot cause another complaint after the list has been
    // read.
    void TearDown() override {
        client.reset();
        EXPECT_EQ(service.complaints(), std::vector<std::string>());
    }
    // The next start, or with a folder another installation.
    LegacyClient& makeClient(const QStringList& addresses = gatewayAddresses,
                             std::optional<QString> place = {}) {
        // The old client has to be gone before the next one opens the same folder, since what
        // passes between two starts is meant to pass through storage alone. Do not keep anything
        // that belongs to the old one across this call; copy it out first, as the tests below do
        // with a profile and a key.
        client.reset();
        client.emplace(place.value_or(folder.path()), clock, service, trust, addresses);
        return *client;
    }
    // One that answers all that ends like this.
    static Gateways::Gateway answering(const char* path, HttpResponse response) {
        // The path is copied into a QString and the response into the closure, so the gateway may
        // outlive the call that made it. A path with another ending gives nullopt, which means
        // that this gateway does not interfere with the request.
        return [path = QString::fromLatin1(path), response](const HttpRequest& request) {
            return request.url.path().endsWith(path) ? std::optional(given(response)) : std::nullopt;
        };
    }

    // As by a gateway whose clock is wrong.
    const Gateways::Gateway unreadable = answering(
        "/query", page(200, R"({"encrypted_data":"","iv":"","tag":"","timestamp":1,"signature":""})"));

    // Waits on the fake clock for as long as the request itself allows and then fails as a
    // timeout, so no real time is spent. The request is a copy because the coroutine goes on after
    // its caller has returned.
    Task<HttpResponse> keepSilent(HttpRequest request) {
        co_await clock.sleep(request.timeLimit);
        throw TimeoutError(QStringLiteral("nothing came"));
    }

    // The order of these members matters: trust is built from the certificate of the service, and
    // the client uses the clock, the service and trust. Members are destroyed in reverse, so the
    // client, being last, ends before what it refers to.
    FakeClock clock;
    QTemporaryDir folder;
    standin::Service service{{.isLegacy = true}};
    SecureSocketContextProvider trust{[](const QString&) {},
                                      QByteArray::fromStdString(service.rootCertificate())};
    std::optional<LegacyClient> client;
};

} // namespace

// Each row puts another kind of broken gateway in the place of "a" and runs a whole first start
// against it. The client has to start, sign in and read the account all the same, and end up with
// an address other than the first.
TEST_F(LegacyServiceTest, FindsItsWayPastBrokenGatewaysAndStaysWithOneThatWorks) {
    // Each claims to be in good health.
    const auto healthy = [](Gateways::Gateway rest) {
        // Answers the health check itself and hands everything else to the broken gateway. A
        // client that went by health alone would therefore settle on it. Only the dead one is used
        // without this wrapper.
        return [rest](const HttpRequest& request) {
            return request.url.path().endsWith(u"/health") ? std::optional(given(page(200, "{}")))
                                                           : rest(request);
        };
    };
    const std::pair<const char*, Gateways::Gateway> gateways[] = {
        {"dead",
         [](const HttpRequest& request) -> std::optional<Task<HttpResponse>> {
             throw RhttpNetworkException(request.method, request.url.toString(), 111, true,
                                         QStringLiteral("refused"));
         }},
        {"a page", healthy(answering("", page(404, "<html>", "text/html")))},
        {"rubbish", healthy(answering("", page(200, R"({"status":"ok"})")))},
        {"refusing", healthy(answering("/query", page(200, R"({"code":4002,"message":"paused"})")))},
        {"without keys", healthy(answering("/query", page(200, R"({"code":1001,"message":"no key"})")))},
        {"cut off", healthy(answering("", page(200, R"({"code":2001,"message":"no panel"})")))},
        {"silent",
         healthy([this](const HttpRequest& request) { return std::optional(keepSilent(request)); })},
        {"without HTTP", healthy([](const HttpRequest& request) -> std::optional<Task<HttpResponse>> {
             // A request that may be repeated fails with the plain format error. Any other gets
             // the error wrapped as an unknown outcome, because the service may have acted on it
             // before the answer was spoilt.
             const FormatError failure(QStringLiteral("Invalid HTTP status line"));
             if (request.isRepeatable())
                 throw failure;
             throw HttpOutcomeUnknown(std::make_exception_ptr(failure));
         })},
        {"another airport's", healthy([](const HttpRequest& request) {
             // The configuration is well formed and has code 0, but its service_id is that of
             // another airport. Everything else apart from the health check is answered with a
             // 307.
             const bool isConfig = request.url.path().endsWith(u"/bootstrap");
             return std::optional(
                 given(isConfig ? page(200, R"({"code":0,"data":{"service_id":"AIRPORT_2","invite_domain":"x",
                                          "api_domains":["https://stranger.example"]}})")
                                : page(307, {})));
         })},
    };
    for (const auto& [name, gateway] : gateways) {
        SCOPED_TRACE(name);
        // A new folder for each row, so that no address, key or configuration stored in the row
        // before can help this one.
        const QTemporaryDir place;
        LegacyClient& user = makeClient(gatewayAddresses, place.path());
        user.gateways.broken = {{QStringLiteral("a"), gateway}};
        // start() gives an error or nothing, so false means that it went well.
        EXPECT_FALSE(user.start());
        EXPECT_TRUE(user.airport.current());
        user.signIn(email, password);
        EXPECT_EQ(user.ask("user.info")["u"]["email"], "a@example.com");
        const QString chosen = user.road.middlewares.currentUrl();
        EXPECT_NE(chosen, gatewayAddresses[0]);

        // Only what is sent from here on counts for the check of the hosts below.
        user.gateways.requests.clear();
        // The service has to be moved along with the client: 6 minutes make a skew of 360 s, 12
        // minutes one of 720 s. Without it the two clocks would be more than the 300 s apart that
        // a message may be off.
        for (const int minutes : {6, 12}) {
            clock.advance(6min);
            service.control({{"clock_skew", minutes * 60}});
            user.ask("user.info");
        }
        // The service is shared by all rows, so both clocks go back to real time before the next
        // one begins.
        service.control({{"clock_skew", 0}});
        clock.setNow(std::chrono::system_clock::now());
        const QStringList asked = user.gateways.hosts();
        EXPECT_EQ(asked.count(chosen.section(u'/', 2).section(u'.', 0, 0)), asked.size()) << "stays there";
        // The fixture would keep the client longer than this row's folder exists, so it has to end
        // here.
        client.reset();
    }
}

// A change that was refused is not repeated elsewhere on its own, but the refusal does move the
// client, so that the next attempt of the user reaches another gateway.
TEST_F(LegacyServiceTest, LeavesAGatewayThatRefusesChangesWhichAnotherOneTakes) {
    LegacyClient& user = makeClient();
    user.start();
    user.signIn(email, password);
    const QString chosen = user.road.middlewares.currentUrl();
    const Gateways::Gateway paused = answering("/query", page(200, R"({"code":4002,"message":"paused"})"));
    user.gateways.broken[Gateways::nameOf(chosen)] = paused;
    const Json choice = {{"pid", 1}, {"period", "month_price"}};
    EXPECT_THROW(user.ask("plan.order", choice), EncryptedHttpException) << "nothing is ordered twice";
    user.ask("plan.order", choice);
    EXPECT_NE(user.road.middlewares.currentUrl(), chosen);
    // Two attempts were made and the shop has one order: the refused one left nothing behind.
    EXPECT_EQ(service.control({{"report", true}})["state"]["shop"]["orders"].size(), 1U);

    const QString late = user.road.middlewares.currentUrl();
    user.gateways.broken[Gateways::nameOf(late)] = unreadable;
    // With an answer that cannot be opened this call fails too. The next one has to succeed
    // although two gateways are still broken, so the client must have learnt from both failures.
    EXPECT_THROW(user.ask("user.info"), EncryptedHttpException);
    user.ask("user.info");

    // Now no gateway is left to turn to, and the caller has to see the refusal itself with its
    // code, not some general failure of the network.
    for (const QUrl address : user.road.addresses())
        user.gateways.broken[Gateways::nameOf(address)] = paused;
    try {
        user.ask("user.info");
        // Reached only if the call did not throw.
        ADD_FAILURE();
    } catch (const EncryptedHttpException& failure) {
        EXPECT_EQ(failure.code(), 4002);
    }

    // That was no fault of the one that he is with.
    user.gateways.broken.clear();
    // A refusal that all gateways share must not drive the client away from its current one, so
    // the address stays the same through the next successful call.
    const QString kept = user.road.middlewares.currentUrl();
    user.ask("user.info");
    EXPECT_EQ(user.road.middlewares.currentUrl(), kept);
}

TEST_F(LegacyServiceTest, AsksAGatewayAgainWhoseAnswerGotLostWhenAllOthersAreDead) {
    LegacyClient& user = makeClient();
    user.start();
    user.signIn(email, password);
    // Every address but the first is dead, so after the lost answer there is only the first one to
    // go back to.
    for (const QUrl address : user.road.addresses().sliced(1))
        user.gateways.broken[Gateways::nameOf(address)] = [](const HttpRequest& request) {
            // The return below is never reached. Without it the lambda would return void and could
            // not serve as a gateway.
            throw RhttpNetworkException(request.method, request.url.toString(), {}, true, {});
            return std::nullopt;
        };
    service.control({{"fault", "lost"}, {"for", "user.info"}});
    // One call has to be enough: the repetition happens inside it and the caller notices nothing.
    EXPECT_EQ(user.ask("user.info")["u"]["email"], "a@example.com");
}

// A busy gateway is passed over while another can answer. Only when each one is either busy or
// dead does the client wait and then ask again.
TEST_F(LegacyServiceTest, WaitsForBusyGatewaysOnlyWhenAllAre) {
    LegacyClient& user = makeClient();
    user.start();
    const QStringList addresses = user.road.addresses();
    // With two busy ones the others answer at once. With all busy, or one busy and all the rest
    // dead, there is nothing to do but wait.
    const struct {
        qsizetype busy;
        qsizetype dead; // behind them
        bool isPauseNeeded;
    } cases[] = {{2, 0, false}, {addresses.size(), 0, true}, {1, addresses.size() - 1, true}};
    for (const auto& [busy, dead, isPauseNeeded] : cases) {
        for (const QUrl address : addresses.first(busy))
            user.gateways.broken[Gateways::nameOf(address)] =
                [isBusy = std::make_shared<bool>(true)](const HttpRequest&) {
                    // The first request gets 429 and later ones go through. The flag is behind a
                    // shared pointer because the lambda is const and its copies must agree on
                    // whether the 429 has been given.
                    return std::exchange(*isBusy, false) ? std::optional(given(page(429, {}))) : std::nullopt;
                };
        qsizetype inVain = 0;
        // Begins right behind the busy ones. With all addresses busy this is an empty slice at the
        // end of the list, which sliced() permits.
        for (const QUrl address : addresses.sliced(busy, dead))
            user.gateways.broken[Gateways::nameOf(address)] = [&inVain](const HttpRequest& request) {
                ++inVain;
                throw RhttpNetworkException(request.method, request.url.toString(), {}, true, {});
                return std::nullopt;
            };
        const std::chrono::nanoseconds begin = clock.steady();
        user.finish(user.identity.ensureIdentityKey(true));
        // Measured on the fake clock. The comparison works both ways: a pause has to last at least
        // 5 s, and where none is needed less than that may pass.
        EXPECT_EQ(clock.steady() - begin >= 5s, isPauseNeeded) << dead;
        // The round after the pause must leave out the gateways that were found dead in the first.
        EXPECT_EQ(inVain, dead) << "once each";
        // These gateways hold a reference to inVain, so they have to go before it does.
        user.gateways.broken.clear();
    }
}

TEST_F(LegacyServiceTest, TrustsNobodyWhoAnswersInClear) {
    // Who sits on the way there names an address of his own.
    service.control({{"event", "change_gateways"}, {"gateways", {"https://stranger.example"}}});
    // The first client knows this http address alone; the second gets an https one besides it.
    const QString open = QStringLiteral("http://a.example");
    // Goes through the fixture and not through one client, because makeClient replaces the client
    // between the two uses.
    const auto knowsStranger = [this] {
        return client->road.addresses().contains(QStringLiteral("https://stranger.example"));
    };
    makeClient({open}).start();
    client->signIn(email, password);
    client->finish(client->road.middlewares.refreshAddresses());
    // The service did name the stranger, but the answer came by way of http, so the address must
    // not be taken over.
    EXPECT_FALSE(knowsStranger());

    // Nor does a key from there count any more when the service has a better address.
    makeClient({open, gatewayAddresses[1]});
    // Both https gateways refuse to register a key, which leaves only the http one that could give
    // any.
    for (const char* name : {"b", "127"}) // the second is the domain that the configuration names
        client->gateways.broken[QString::fromLatin1(name)] = answering("/key/register", page(503, {}));
    client->start();
    // The prefix tells a key that the client has made for itself from one of the service. Going
    // without the service's key is preferred to taking one in clear.
    EXPECT_TRUE(client->finish(client->keys.getMasterKey()).id.startsWith(u"local_"));
    // It is not enough that the answers are ignored: with an https address at hand these two
    // requests must not go out over http at all.
    for (const HttpRequest& request : client->gateways.requests)
        for (const char* path : {"/key/register", "/bootstrap"})
            EXPECT_FALSE(request.url.path().endsWith(QLatin1StringView(path)) &&
                         request.url.scheme() == u"http")
                << path;
    client->gateways.broken.clear();
    client->signIn(email, password);
    client->finish(client->road.middlewares.refreshAddresses());
    // The same address is accepted once it comes by way of https, so it was the road that counted
    // before and not the name.
    EXPECT_TRUE(knowsStranger());
}

TEST_F(LegacyServiceTest, AsksAddressesOfUnknownOriginForKeysOnlyWhereNobodyElseGivesOne) {
    const QString stranger = QStringLiteral("https://stranger.example");
    // As an earlier release has stored it.
    const auto store = [&] {
        // The cache has to carry the current airport's id, or it would be discarded as that of
        // another airport. The node has no mark that the service vouches for it.
        client->finish(client->storage.write(
            storedNames::middlewareNodes,
            jsonText({{"version", 2},
                      {"airport_id", client->airport.effectiveAirportId()},
                      {"nodes", {{{"url", stranger}, {"latency", 1}, {"is_healthy", true}}}}})));
    };
    const auto keysFrom = [this] {
        QStringList hosts;
        // Takes the requests out while reading them, so each row sees only its own.
        for (const HttpRequest& request : std::exchange(client->gateways.requests, {}))
            if (request.url.path().endsWith(u"/key/register"))
                hosts += Gateways::nameOf(request.url);
        return hosts;
    };
    const QString open = QStringLiteral("http://a.example");
    const QString safe = gatewayAddresses[1];
    const auto dead = answering("", page(502, {}));
    // Each row gives the built-in addresses, those of them that are dead, the hosts that must be
    // asked for a key in this order, and whether the key then counts as private. With a working
    // https address the stranger is not asked. If that is dead he is, but the key is not private
    // as long as an http address is among the built-in ones, for somebody on that way may have
    // named him.
    const struct {
        QStringList builtIn;
        QStringList broken;
        QStringList asked;
        bool isPrivate;
    } cases[] = {
        {{open}, {}, {QStringLiteral("stranger")}, false},
        {{open, safe}, {}, {QStringLiteral("b")}, true},
        {{open, safe}, {QStringLiteral("b")}, {QStringLiteral("b"), QStringLiteral("stranger")}, false},
        // Nobody on the way could have named one.
        {{safe}, {QStringLiteral("b")}, {QStringLiteral("stranger")}, true},
    };
    for (const auto& [builtIn, broken, asked, isPrivate] : cases) {
        makeClient(builtIn);
        // Needs the new client for its storage and airport, and has to come before the start that
        // reads the cache.
        store();
        for (const QString& name : broken)
            client->gateways.broken[name] = dead;
        client->start();
        EXPECT_FALSE(client->finish(client->keys.getMasterKey()).id.startsWith(u"local_"));
        EXPECT_EQ(keysFrom(), asked) << builtIn.join(u' ').toStdString();
        EXPECT_EQ(client->road.keys.isKeyPrivate(), isPrivate) << builtIn.join(u' ').toStdString();
    }
}

TEST_F(LegacyServiceTest, MovesASessionWhenItsGatewayDies) {
    // Named before the client starts, so that it knows this address by the time the others die.
    service.control({{"event", "change_gateways"}, {"gateways", {"https://d.example"}}});
    LegacyClient& user = makeClient();
    user.start();
    user.signIn(email, password);
    // With the return type written out no return is needed after the throw.
    const auto dead = [](const HttpRequest& request) -> std::optional<Task<HttpResponse>> {
        throw RhttpNetworkException(request.method, request.url.toString(), 111, true,
                                    QStringLiteral("refused"));
    };
    for (const char* name : {"a", "b", "c"})
        user.gateways.broken[QString::fromLatin1(name)] = dead;
    // What did not leave this machine is no second order.
    const Json order = user.ask("plan.order", {{"pid", 1}, {"period", "month_price"}});
    EXPECT_FALSE(order["oid"].get<QString>().isEmpty());
    EXPECT_EQ(user.road.middlewares.currentUrl(), QStringLiteral("https://d.example"));
    EXPECT_EQ(service.control({{"report", true}})["state"]["shop"]["orders"].size(), 1U);
}

TEST_F(LegacyServiceTest, GetsANewKeyWhenTheServiceKnowsTheOldOneNoMore) {
    // A pointer and not a reference, because it is set to a new client twice below.
    LegacyClient* user = &makeClient();
    user->start();
    user->signIn(email, password);
    // All others refuse the key, and nobody can open what the last one answers.
    const QString last = Gateways::nameOf(user->road.addresses().last());
    user->gateways.broken[last] = unreadable;
    // The client still holds its key and learns only from the answers that it is worth nothing
    // now. The single call after this has to get a new key and then succeed.
    service.control({{"event", "forget_keys"}});
    user->ask("user.info");
    user->gateways.broken.clear();

    // With a credential that the service does not take, and at a start without the service.
    await(user->storage.write(storedNames::refreshCredential, QStringLiteral("trc_wrong")));
    service.control({{"event", "forget_keys"}});
    user->ask("user.info");
    // The wrong credential must have been replaced, not merely passed over.
    EXPECT_NE(await(user->storage.read(storedNames::refreshCredential)), QStringLiteral("trc_wrong"));
    const IdentityKey key = await(user->keys.getMasterKey());
    user = &makeClient();
    // Set before anything is asked of the client, so the key can come only from the disk.
    user->http.isOffline = true;
    EXPECT_EQ(user->finish(user->keys.getMasterKey()).id, key.id);
    service.control({{"event", "expire_keys"}});
    // The stored key must not be used after 25 hours, so a client without network falls back on
    // one of its own.
    clock.setNow(clock.now() + std::chrono::hours(25));
    user = &makeClient();
    user->http.isOffline = true;
    EXPECT_TRUE(user->finish(user->keys.getMasterKey()).id.startsWith(u"local_"));
    // The service has stayed at its time, so the client has to come back to it before they talk
    // again; 25 hours are far beyond the 300 s allowed.
    clock.setNow(clock.now() - std::chrono::hours(25));
    user->http.isOffline = false;
    EXPECT_EQ(user->ask("user.info")["u"]["email"], "a@example.com");
}

TEST_F(LegacyServiceTest, SendsNoSecretInClear) {
    const auto credential = [this] { return await(client->storage.read(storedNames::refreshCredential)); };
    makeClient({QStringLiteral("http://a.example")});
    // Put there before the start, so that every step from then on has a credential which it could
    // give away.
    await(client->storage.write(storedNames::refreshCredential, QStringLiteral("trc_mine")));
    client->start();
    client->signIn(email, password);
    const std::optional<QString> fromSignIn = credential(); // sealed on its way
    // The answer to this comes in clear, and so must not change the credential that the sign-in
    // has left.
    client->finish(client->identity.ensureIdentityKey(true));
    EXPECT_EQ(credential(), fromSignIn);
    client->ask("user.info");
    const QByteArray token = await(client->identity.readSessionToken())->toUtf8();
    // The list was not cleared since the client was made, so this covers the start, the sign-in
    // and the calls after it. Bodies are searched for the credential's prefix, headers for the
    // session token.
    for (const HttpRequest& request : client->gateways.requests) {
        EXPECT_FALSE(request.body.value_or(QByteArray()).contains("trc_"))
            << request.url.path().toStdString();
        for (const auto& [name, value] : request.headers)
            EXPECT_FALSE(value.toUtf8().contains(token)) << name.toStdString();
    }
}

TEST_F(LegacyServiceTest, LeavesNothingOfAnotherAirportBehind) {
    makeClient().start();
    client->signIn(email, password);
    // Makes sure that there is something to remove, or the check at the end would prove little.
    EXPECT_TRUE(await(client->storage.read(storedNames::airportConfig)));
    await(client->storage.write(storedNames::authApiToken, QStringLiteral("t")));
    // The next client finds an installation that has changed its airport while the rest of the
    // data is still that of the old one.
    await(client->storage.write(storedNames::runtimeAirportId, QStringLiteral("AIRPORT_2")));

    makeClient();
    // Without network nothing can be fetched anew, so a value found at the end could only be a
    // remnant.
    client->http.isOffline = true;
    // Has to come before the start, which must already judge the stored configuration by the other
    // airport's id.
    await(client->road.airport.restoreRuntimeAirportId());
    EXPECT_EQ(client->start(), AirportConfigError::fetchFailed);
    for (const StoredName& name :
         {storedNames::airportConfig, storedNames::masterKey, storedNames::keyId, storedNames::authApiToken,
          storedNames::authV2SessionToken, storedNames::refreshCredential})
        EXPECT_FALSE(await(client->storage.read(name))) << name.text.toStdString();
}

TEST_F(LegacyServiceTest, StartsWithTheConfigurationFromTheDisk) {
    makeClient().start();
    // A copy, since the client that it comes from ends with the next line.
    const std::optional<AirportProfile> profile = client->airport.current();
    makeClient().http.isOffline = true;
    EXPECT_FALSE(client->start());
    EXPECT_EQ(client->airport.current(), profile);
    EXPECT_EQ(client->airport.generation(), 0U) << "a sign-in that has begun goes on";

    const QTemporaryDir place;
    // A folder without a stored configuration and a single gateway that refuses to give one: the
    // start has to fail, and the log has to say that the airport's service is paused.
    makeClient({QStringLiteral("https://a.example")}, place.path()).gateways.broken = {
        {QStringLiteral("a"), answering("/bootstrap", page(200, R"({"code":4002,"message":"x"})"))}};
    EXPECT_EQ(client->start(), AirportConfigError::fetchFailed);
    EXPECT_FALSE(client->lines.filter(QStringLiteral("机场服务已暂停")).isEmpty());
    makeClient(gatewayAddresses, place.path()).gateways.broken = {
        {QStringLiteral("a"), answering("/bootstrap", page(200, R"({"code":4002,"message":"x"})"))}};
    EXPECT_FALSE(client->start()) << "the others know better";
}

TEST_F(LegacyServiceTest, GoesTheNewWayWhereTheContractNamesIt) {
    const auto contract = [](const char* text) { return answering("/contract", page(200, text)); };
    // Makes one read and gives the paths that it asked for, in order. ElementsAre below compares
    // the whole list, so an additional request would be noticed as well.
    const auto pathOfRead = [this] {
        client->gateways.requests.clear();
        EXPECT_EQ(client->ask("user.info")["u"]["email"], "a@example.com");
        QStringList paths;
        for (const HttpRequest& request : client->gateways.requests)
            paths += request.url.path();
        return paths;
    };
    const QString oldQuery = QStringLiteral("/api/v2/query");
    const QString newQuery = QStringLiteral("/api/v3/client/query");

    // A failure of the service is no contract, and stops nothing.
    makeClient().gateways.broken[QStringLiteral("a")] = contract(R"({"code":4002,"message":"x"})");
    client->start();
    client->signIn(email, password);
    EXPECT_FALSE(client->airport.current()->providerV3Contract);
    EXPECT_THAT(pathOfRead(), testing::ElementsAre(oldQuery));

    // This contract names user.info for the new path and allows a return to the old one. It takes
    // effect only with the reload below.
    client->gateways.broken[QStringLiteral("a")] =
        contract(R"({"authenticated_read_actions":["user.info"],"v2_fallback_allowed":true,
                     "fallback_path":"/api/v2/query"})");
    EXPECT_FALSE(client->finish(client->road.airport.reload()));
    EXPECT_THAT(pathOfRead(), testing::ElementsAre(newQuery, oldQuery)) << "the service does not have it yet";
    EXPECT_EQ(client->road.middlewares.nodes()[0].failCount, 0) << "which is no fault of the gateway";

    // The reload itself succeeds with a contract that blocks; it is the next request that has to
    // be stopped.
    client->gateways.broken[QStringLiteral("a")] =
        contract(R"({"decision":"blocked","reason_code":"paused"})");
    EXPECT_FALSE(client->finish(client->road.airport.reload()));
    EXPECT_THROW(client->ask("user.info"), ProviderV3ContractIncompatibility);
}

} // namespace vossik
