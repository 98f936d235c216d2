/*
 * Tests the client's API requests from the name of an action to the sealed envelope and back, with
 * a fake service, a fake clock and storage in a temporary folder. Road wires the client's parts
 * together, and the fixture holds one Road for each test. A test steers the service through
 * interfere, which may replace the HTTP answer, and answer, which replies to the opened envelope.
 * What went out is then read from service.requests as it was sent and from service.opened as it
 * was unsealed. A durable change is kept in a journal in the folder until it is settled, so a
 * second Road there finds what the first left open.
 */
#include "api/airport_service.h"
#include "api/api_service.h"
#include "tests/api/fake_service.h"
#include "tests/core_bridge/bridge.h"
#include "tests/foundation/test_client.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

// Used where a test needs a change that carries the session and is kept in the journal; several
// tests below rely on both.
const QString passwordChange = QStringLiteral("user.change_pwd");

// The whole road of a request, up to the network. Another one on the same folder is the next start.
class Road {
public:
    // The lambdas given to the parts hold this, so a Road must stay where it was built. They read
    // keyId, token and addresses when they are called, which is why a test can alter those fields
    // between requests and the next request follows.
    Road(const QTemporaryDir& folder, FakeService& service, FakeClock& clock, Bridge& core)
        : secrets(folder)
        , selection(core.bindings, clock)
        , bootstrap(service, clock, {QStringLiteral("https://a.example")})
        , records(secrets.storage, secrets.preferences, secrets.log)
        , journal(records)
        , keys([this](bool isForced) { return ensureKey(isForced); }, clock, secrets.log)
        , client({service, keys, airport, session, deviceId, [this] { return addresses; },
                  [this] { return selection.capabilityHeaders(); }, clock, secrets.random, secrets.log})
        , mutations({client, journal, selection, airport, deviceId,
                     [this](bool isForSession) { return authority(isForSession); },
                     [] { return Json({{"g", 1}}); }, clock, secrets.random})
        , airportService(ClientBootstrapTransportMode::v3Required, airport, bootstrap, selection,
                         secrets.storage, deviceId, clock, secrets.log)
        , api({client, mutations, selection, airportService, airport, session, deviceId,
               [this]() -> Task<std::optional<QString>> { return readToken(); },
               [] { return Json({{"g", 1}}); }, clock}) {
        // The profile advertises each change that clientMutations() lists, with path, session
        // need, durability and size limit taken from its own descriptor. Client and contract
        // therefore agree from the start; a test that wants another contract calls advertise() or
        // has the airport accept another profile.
        AirportProfile profile;
        profile.airportId = airport.effectiveAirportId();
        Json mutationList = Json::array();
        for (const ActionDescriptor& descriptor : clientMutations())
            mutationList.push_back({{"action", std::string(descriptor.action)},
                                    {"path", std::string(descriptor.path())},
                                    {"requires_session", descriptor.requiresSession()},
                                    {"durable", descriptor.isDurable()},
                                    {"max_response_bytes", descriptor.maxResponseBytes}});
        profile.providerApiSelection = {{"decision", "use_v3"}, {"identity_mutations", mutationList}};
        airport.acceptConfig(profile, QStringLiteral("https://a.example"));
    }
    // The body of the destructor runs before any member is destroyed, so whatever settle() still
    // lets run finds the whole Road in place.
    ~Road() { settle(); }

    Json ask(const QString& action, Json parameters = Json::object(),
             ServiceCalls::AcceptAnswer accept = {}) {
        return await(api.request(action, std::move(parameters), std::move(accept)));
    }
    // Of the failure that the request ends with.
    std::int64_t codeOf(const QString& action, Json parameters = Json::object()) {
        // Another type of exception, StateError for one, is not turned into a code but passes
        // through to the test.
        try {
            ask(action, std::move(parameters));
        } catch (const EncryptedHttpException& failure) {
            return failure.code();
        }
        // 0 stands for success, so a test that expects some failure can compare with 0.
        return 0;
    }
    std::size_t unresolved() {
        // The journal is kept by airport and device, so "d" must equal what deviceId() gives; with
        // another name this would count the changes of another entry.
        return await(journal.readClientMutations({airport.effectiveAirportId(), QStringLiteral("d")})).size();
    }
    // With changes like the one that stands last in it.
    void fillJournal() {
        // A change has to be in the journal already, because the entry is dereferenced and its
        // last operation read without a check. With 3 operations there, the loop adds the keys "3"
        // to "63" and stops at 64.
        await(records.change(IdentitySlot::mutationOperations,
                             {airport.effectiveAirportId(), QStringLiteral("d")},
                             [](std::optional<Json>& entry) {
                                 Json& operations = (*entry)["operations"];
                                 // A copy, because adding members may move the object's storage
                                 // and leave a reference to the last one dangling.
                                 const Json likeTheLast = operations.back();
                                 while (operations.size() < 64)
                                     operations[std::to_string(operations.size())] = likeTheLast;
                             }));
    }

    TestClient secrets;
    AirportConfig airport;
    SessionGeneration session;
    QStringList addresses = {QStringLiteral("https://a.example")};
    QString keyId = QStringLiteral("k1");
    // Counts forced renewals only; handing out the current key leaves it alone.
    int keyOperations = 0;
    std::optional<QString> token = QStringLiteral("session-1");

private:
    static Task<QString> deviceId() { co_return QStringLiteral("d"); }
    Task<std::optional<QString>> readToken() { co_return token; }
    Task<IdentityKey> ensureKey(bool isForced) {
        // Forcing switches to k2, even if k2 is the current key already, and counts up each time.
        // The 32 key bytes follow from the last character of the id, so "k1" gives '1' 32 times
        // and the two keys differ.
        if (isForced) {
            ++keyOperations;
            keyId = QStringLiteral("k2");
        }
        co_return IdentityKey{keyId, QByteArray(32, keyId.back().toLatin1()), 0};
    }
    Task<RequestAuthority> authority(bool isForSession) {
        const IdentityKey key = co_await ensureKey(false);
        // A change without a session gets the key alone. Otherwise a missing token becomes an
        // empty string here and not an error; the last test checks that such a change ends with
        // code 2001 and is not sent.
        if (!isForSession)
            co_return RequestAuthority{key, {}, {}};
        co_return RequestAuthority{key, token.value_or(QString()), QStringLiteral("owner")};
    }

public:
    // Members are built in the order of their declaration, and the later ones are given the
    // earlier: journal takes records, client takes keys, mutations takes client and journal, api
    // takes almost all. They also have to stand below the plain state above, which their lambdas
    // read.
    ProviderSelection selection;
    BootstrapClient bootstrap;
    IdentityStorage records;
    ClientMutationJournal journal;
    KeyManager keys;
    EncryptedHttpClient client;
    ClientMutationSender mutations;
    AirportService airportService;
    ApiService api;
};

class ApiServiceTest : public testing::Test {
protected:
    // The fixture's members, road among them, are built before SetUp runs, so the Road is already
    // wired to core.bindings when load() is called.
    void SetUp() override { core.load(); }

    // An unsealed answer with status 200; the refusal stands only in the code of its body.
    static HttpResponse plainError(int code) {
        return page(200, jsonBytes({{"code", code}, {"message", "no"}}));
    }
    // The contract has this change alone.
    void advertise(const char* action, std::string_view path, bool requiresSession, bool isDurable) {
        // Works on a copy of the current profile and accepts it with the same address, so only the
        // contract changes. What the Road advertised at its start is gone afterwards. The extra
        // pair of braces makes identity_mutations a list that holds one object.
        AirportProfile profile = *road.airport.current();
        profile.providerApiSelection = {{"decision", "use_v3"},
                                        {"identity_mutations",
                                         {{{"action", action},
                                           {"path", std::string(path)},
                                           {"requires_session", requiresSession},
                                           {"durable", isDurable},
                                           {"max_response_bytes", 65'536}}}}};
        road.airport.acceptConfig(profile, QStringLiteral("https://a.example"));
    }
    static Json failure(int code, const Json& request, const char* state = "completed") {
        // The receipt is the request's own "o" with a state set, so it names the operation that
        // was sent. The request must hold "o", since reading a missing member of a const Json is
        // undefined.
        Json receipt = request["o"];
        receipt["state"] = state;
        return {{"v", 2}, {"c", code}, {"m", "no"}, {"d", Json::object()}, {"operation_receipt", receipt}};
    }

    // Destroyed in reverse order: road stands last because it is built from the four above, and it
    // settles in its destructor while they still live.
    QTemporaryDir folder;
    FakeClock clock;
    Bridge core;
    FakeService service{clock};
    Road road{folder, service, clock, core};
};

} // namespace

TEST_F(ApiServiceTest, SealsAReadAndGivesItsData) {
    service.answer = [](const Json&) { return FakeService::good({{"u", {{"id", 5}}}}); };
    EXPECT_EQ(road.ask(QStringLiteral("user.info")), Json({{"u", {{"id", 5}}}}));
    const HttpRequest& request = service.requests[0];
    EXPECT_EQ(request.url, QUrl(QStringLiteral("https://a.example/api/v3/client/query")));
    for (const auto& [name, value] : {std::pair("X-Device-ID", "d"), std::pair("X-Key-ID", "k1"),
                                      std::pair("X-Client-Operation-Receipt", "completed-v1"),
                                      std::pair("X-Client-Entitlement-Generation", "1")})
        EXPECT_EQ(FakeService::header(request, name), text(value)) << name;
    // The test cannot foretell trace_id, so it only checks that there is one and removes it. The
    // rest is compared as text, so the order of the members counts as well as their values.
    Json sent = service.opened[0];
    EXPECT_FALSE(sent["trace_id"].get<std::string>().empty());
    sent.erase("trace_id");
    EXPECT_EQ(jsonText(sent), QStringLiteral(R"({"v":2,"a":"user.info","p":{},"s":"session-1","t":%1})")
                                  .arg(unixSeconds(clock.now())));

    // Without a token the read still goes out, with "s" as null. This action also carries
    // geo_caps, which come from the function that the Road gives to ApiService.
    road.token.reset();
    road.ask(QStringLiteral("user.routing_rules"));
    EXPECT_EQ(service.opened[1]["s"], Json());
    EXPECT_EQ(service.opened[1]["geo_caps"], Json({{"g", 1}}));
    EXPECT_THROW(road.ask(QStringLiteral("user.unknown")), ProviderV3ContractIncompatibility);
}

TEST_F(ApiServiceTest, RenewsARefusedKeyOnce) {
    // Refuses k1 only, so a request passes once the forced renewal has switched keyId to k2.
    service.interfere = [](const HttpRequest& request) {
        return FakeService::header(request, "X-Key-ID") == u"k1" ? std::optional(plainError(1001))
                                                                 : std::nullopt;
    };
    // Both are started before either is awaited, so they overlap; one renewal has to serve the two
    // of them.
    const auto first = road.api.request(QStringLiteral("user.info"));
    const auto second = road.api.request(QStringLiteral("user.sub"));
    await(first);
    await(second);
    EXPECT_EQ(road.keyOperations, 1);
    // Also for a change, which stays the same operation.
    road.keyId = QStringLiteral("k1");
    road.ask(passwordChange);
    EXPECT_EQ(road.keyOperations, 2);

    service.requests.clear();
    // Now k2 is refused too. The request goes out twice, before and after a renewal, and then
    // gives up. The count rises from 2 to 3 although the clock was not advanced, so renewals that
    // helped hold nothing back; the pause begins with one whose new key is refused as well.
    service.interfere = [](const HttpRequest&) { return plainError(1001); };
    EXPECT_EQ(road.codeOf(QStringLiteral("user.info")), 1001);
    EXPECT_EQ(service.requests.size(), 2U);
    // A service that takes no key at all is not asked for one with each request.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(road.codeOf(QStringLiteral("user.info")), 1001);
    EXPECT_EQ(road.keyOperations, 3);
    // After 60 s one more renewal is allowed, which takes the count from 3 to 4.
    clock.advance(60s);
    EXPECT_EQ(road.codeOf(QStringLiteral("user.info")), 1001);
    EXPECT_EQ(road.keyOperations, 4);
}

TEST_F(ApiServiceTest, NeverSendsTheSameEnvelopeTwiceAndGoesOnOnlyWithWhatMayBeRepeated) {
    road.addresses += QStringLiteral("https://b.example");
    // None of the three gives a sealed answer. The last needs its return type written out, since a
    // body that only throws would be deduced as void and could not be stored here.
    const std::function<HttpResponse(const HttpRequest&)> faults[] = {
        [](const HttpRequest&) { return page(200, "<html>"); },
        [](const HttpRequest&) { return page(503, {}); },
        [](const HttpRequest&) -> HttpResponse { throw HttpOutcomeUnknown(); },
    };
    for (const auto& fault : faults) {
        service.requests.clear();
        service.interfere = [&fault](const HttpRequest& request) {
            // a.example fails and b.example answers. Two requests for the read in each round show
            // that the client begins at a.example again, though it failed in the round before.
            return request.url.host() == u"a.example" ? std::optional(fault(request)) : std::nullopt;
        };
        road.ask(QStringLiteral("user.info"));
        ASSERT_EQ(service.requests.size(), 2U);
        const Json first = parseJsonOrThrow(*service.requests[0].body);
        const Json second = parseJsonOrThrow(*service.requests[1].body);
        // The second address gets a newly sealed envelope; an equal iv or signature would mean
        // that the first one was passed on.
        EXPECT_NE(first["iv"], second["iv"]);
        EXPECT_NE(first["signature"], second["signature"]);

        service.requests.clear();
        // An order might be placed twice, so after a fault at the first address it is not tried at
        // the second: one request goes out and the caller gets the failure.
        EXPECT_ANY_THROW(road.ask(QStringLiteral("plan.order"), {{"id", 1}}));
        EXPECT_EQ(service.requests.size(), 1U);
    }
    // One attempt failed, the one at a.example. The summary does not last: 60 s later there is
    // none.
    EXPECT_EQ(road.client.lastFailoverSummary()->failedAttempts, 1);
    clock.advance(60s);
    EXPECT_FALSE(road.client.lastFailoverSummary());
}

TEST_F(ApiServiceTest, TellsRefusalsApart) {
    // Code 2003 gets a text of its own before the service's "no", while 7 has none and passes "no"
    // through. The last body has 65'537 bytes, one more than 64 KiB, so it is left out of httpBody
    // and the message says why; the short "gone" is kept.
    const std::pair<HttpResponse, std::pair<const char*, int>> cases[] = {
        {plainError(2003), {"请求过于频繁: no", 2003}},
        {plainError(7), {"no", 7}},
        {page(200, "<html>"), {"响应缺少加密字段", 500}},
        {page(404, "gone"), {"HTTP 404", 404}},
        {page(404, QByteArray(65'537, 'x')), {"HTTP 404, response body exceeds 64 KiB", 404}},
    };
    for (const auto& [response, expected] : cases) {
        service.interfere = [&response](const HttpRequest&) { return response; };
        try {
            road.ask(QStringLiteral("user.info"));
            ADD_FAILURE() << expected.first;
        } catch (const EncryptedHttpException& failure) {
            EXPECT_EQ(failure.message(), text(expected.first));
            EXPECT_EQ(failure.code(), expected.second);
            // An unsealed refusal is not taken for a business error, whatever its code. The same
            // flag is true further down for code 2002, which comes from inside a sealed envelope.
            EXPECT_FALSE(failure.isBusinessError);
            EXPECT_FALSE(failure.traceId().isEmpty());
            EXPECT_EQ(failure.httpBody.has_value(), response.body == "gone");
        }
    }
    service.interfere = [](const HttpRequest&) { return plainError(3001); };
    EXPECT_THROW(road.ask(QStringLiteral("user.info")), DeviceLimitReached);
    service.interfere = [](const HttpRequest&) { return std::nullopt; };
    // This answer has no "m", so the message falls back to a fixed text.
    service.answer = [](const Json&) { return Json{{"v", 2}, {"c", 2002}, {"d", Json::object()}}; };
    try {
        road.ask(QStringLiteral("user.info"));
        ADD_FAILURE();
    } catch (const EncryptedHttpException& failure) {
        EXPECT_TRUE(failure.isBusinessError);
        EXPECT_EQ(failure.message(), text("请求失败"));
    }
}

TEST_F(ApiServiceTest, GivesNothingToTheNextAccount) {
    // Both are under way when the session advances. They were asked for the account before, so
    // neither may end with data that the next one could take for its own.
    const auto read = road.api.request(QStringLiteral("user.info"));
    const auto change = road.api.request(passwordChange);
    road.session.advance();
    EXPECT_THROW(await(read), RequestScopeChanged);
    EXPECT_ANY_THROW(await(change));
    // The scopes of these two are made after the session has advanced, so it is not the change of
    // account that stops them. They differ only in the path, and so does the kind of error.
    EXPECT_THROW(await(road.client.query({.path = QStringLiteral("/api/v2/query"),
                                          .request = Json::object(),
                                          .scope = RequestScope(road.session, road.airport)})),
                 StateError);
    EXPECT_THROW(await(road.client.query({.path = QStringLiteral("/api/v2/health"),
                                          .request = Json::object(),
                                          .scope = RequestScope(road.session, road.airport)})),
                 ArgumentError);
}

TEST_F(ApiServiceTest, SendsAReadAnewAndDirectlyWhenTheCoresWayHasFailed) {
    service.interfere = [this](const HttpRequest& request) -> std::optional<HttpResponse> {
        // Each request costs 5 s of virtual time, direct or not, so the time lost on the first way
        // shows in the limit of the second.
        clock.advance(5s);
        return request.isDirect ? std::nullopt : throw ApiRealityRequestUncertain();
    };
    road.ask(QStringLiteral("user.info"));
    ASSERT_EQ(service.requests.size(), 2U);
    EXPECT_NE(service.requests[0].body, service.requests[1].body) << "the service knows the first envelope";
    // Both attempts share one deadline: 20 s in all, less the 5 s that the first has used.
    EXPECT_EQ(service.requests[1].timeLimit, 15s);
    // The change may have reached the service, so it is not sent again the other way: the total is
    // 3 requests and not 4.
    EXPECT_THROW(road.ask(passwordChange), ApiRealityRequestUncertain);
    EXPECT_EQ(service.requests.size(), 3U);

    // The service itself waits before it answers this one.
    road.ask(QStringLiteral("user.entitlement.watch"), {{"wait_ms", 12'000}});
    // The 12 s of waiting are added to the usual 20 s, which gives 32 s; after the 5 s of the
    // first attempt, 27 s are left for the direct one.
    EXPECT_EQ(service.requests[3].timeLimit, 32s);
    EXPECT_EQ(service.requests[4].timeLimit, 27s);
    // For these it first asks the source of the rules.
    service.interfere = [](const HttpRequest&) { return std::nullopt; };
    // Nothing fails any more, so each of the two takes a single request, at the places 5 and 6.
    road.ask(QStringLiteral("user.preview_rule_subscription"), {{"url", "https://lists.example/a"}});
    road.ask(QStringLiteral("user.refresh_rule_subscriptions"), {{"ids", Json::array()}});
    EXPECT_EQ(service.requests[5].timeLimit, 60s);
    EXPECT_EQ(service.requests[6].timeLimit, 60s);
}

TEST_F(ApiServiceTest, RepeatsAChangeWithoutAnswerAsTheSameOperation) {
    service.answer = [](const Json&) -> Json { throw HttpOutcomeUnknown(); };
    // Without an answer nobody knows whether the change was made, so it has to stay in the journal
    // for a repeat.
    EXPECT_THROW(road.ask(passwordChange, {{"a", 1}, {"b", 2}}), HttpOutcomeUnknown);
    EXPECT_EQ(road.unresolved(), 1U);

    // As some older releases have named it.
    await(road.records.change(IdentitySlot::mutationOperations,
                              {road.airport.effectiveAirportId(), QStringLiteral("d")},
                              [](std::optional<Json>& entry) {
                                  // Copied first, since the assignment replaces the object that it
                                  // comes from. The record then stands under its own operation_id,
                                  // and the next start must still recognise the change.
                                  const Json record = (*entry)["operations"].back();
                                  (*entry)["operations"] = {{record["operation_id"], record}};
                              }));

    clock.advance(100s);
    service.answer = [](const Json&) { return FakeService::good({{"ok", 1}}); };
    Road nextStart(folder, service, clock, core);
    // The next start has another key and another session. The repeat below must still go out with
    // k1 and session-1, which the operation was first sent with.
    nextStart.keyId = QStringLiteral("k2");
    nextStart.token = QStringLiteral("session-2");
    std::size_t unresolvedAtAccept = 0;
    // The data must reach accept as well as the caller of ask.
    const auto accept = [&](Json data) -> Task<> {
        EXPECT_EQ(data, Json({{"ok", 1}}));
        unresolvedAtAccept = 1;
        return nextTurn();
    };
    // The parameters come in another order than the first time and still count as the same change.
    EXPECT_EQ(nextStart.ask(passwordChange, {{"b", 2}, {"a", 1}}, accept), Json({{"ok", 1}}));
    EXPECT_EQ(unresolvedAtAccept, 1U);
    EXPECT_EQ(nextStart.unresolved(), 0U);
    const Json first = service.opened[0];
    const Json second = service.opened[1];
    // An equal "o", with its id as idempotency key, is what lets the service recognise the repeat
    // as the operation that it may already have carried out.
    EXPECT_EQ(first["o"], second["o"]);
    EXPECT_EQ(second["s"], "session-1");
    EXPECT_EQ(FakeService::header(service.requests[1], "idempotency-key"), second["o"]["id"].get<QString>());
    EXPECT_EQ(FakeService::header(service.requests[1], "X-Key-ID"), QStringLiteral("k1"));

    // The same wish once more, but the earlier operation is settled by now, so this one gets a new
    // id.
    nextStart.ask(passwordChange, {{"a", 1}, {"b", 2}});
    EXPECT_NE(service.opened[2]["o"]["id"], first["o"]["id"]);
}

TEST_F(ApiServiceTest, TakesAnEmptyAnswerForDone) {
    for (const char* answer : {R"({"v":2,"c":0,"m":""})", R"({"v":2,"c":0,"m":"","d":[]})"}) {
        // The first answer has no "d" and the second an empty list. Either stands for an empty
        // object and settles the operation as a success.
        service.answer = [answer](const Json&) { return *parseJson(QByteArrayView(answer)); };
        EXPECT_EQ(road.ask(passwordChange), Json::object()) << answer;
        EXPECT_EQ(road.unresolved(), 0U);
    }
}

// The texts of the service leave open which of them need an account and an operation.
TEST_F(ApiServiceTest, TakesTheOutcomeOfAChangeWhicheverAddressServesTheAirportSince) {
    service.answer = [this](const Json&) {
        // The address changes while the request is under way, but the profile stays the same.
        // Unlike an advanced session, this does not make the answer void.
        road.airport.acceptConfig(*road.airport.current(), QStringLiteral("https://b.example"));
        return FakeService::good({{"ok", 1}});
    };
    for (const char* action : {"user.redeem", "user.reset_sub", "order.cancel"})
        EXPECT_EQ(road.ask(QString::fromLatin1(action)), Json({{"ok", 1}})) << action;
    EXPECT_EQ(road.unresolved(), 0U);
}

TEST_F(ApiServiceTest, SendsAChangeAsTheContractHasIt) {
    const QString open = QStringLiteral("cs.open");
    // The envelope has "o" only if the change is durable, and "s" is null if it needs no session,
    // in spite of the token that the Road holds. The second pair shows that the two do not depend
    // on each other.
    for (const auto& [isDurable, requiresSession] :
         {std::pair(true, true), std::pair(true, false), std::pair(false, true)}) {
        advertise("cs.open", requiresSession ? apiPath::query : apiPath::preAuthQuery, requiresSession,
                  isDurable);
        road.ask(open);
        const Json& sent = service.opened.back();
        EXPECT_EQ(sent.contains("o"), isDurable);
        EXPECT_EQ(sent["s"], requiresSession ? Json("session-1") : Json());
        EXPECT_EQ(road.unresolved(), 0U);
    }
}

TEST_F(ApiServiceTest, TakesARequestForANewWishWhenTheOldOneIsOverOrOvertaken) {
    const QString enable = QStringLiteral("user.update_rule_subscription");
    // Sends the switch with a lost or a good answer and returns the id of the operation that went
    // out. Only the lost answer is swallowed; another exception ends the test.
    const auto switchTo = [&](bool isOn, bool isAnswerLost) {
        service.answer = [isAnswerLost](const Json&) -> Json {
            return isAnswerLost ? throw HttpOutcomeUnknown() : FakeService::good(Json::object());
        };
        try {
            road.ask(enable, {{"id", "s"}, {"enabled", isOn}});
        } catch (const HttpOutcomeUnknown&) {
        }
        return service.opened.back()["o"]["id"];
    };
    const Json on = switchTo(true, true);
    // Switching off overtakes the unanswered switch to on: the new operation is settled by its
    // answer, the older one is dropped, and nothing is left in the journal.
    switchTo(false, false);
    EXPECT_EQ(road.unresolved(), 0U);
    EXPECT_NE(switchTo(true, true), on) << "the service would repeat the old outcome, and leave it off";

    const Json last = service.opened.back()["o"]["id"];
    // The age counts from the first sending. At exactly 30 days the same operation is repeated; 1
    // s later a new one begins, although the repeat was only a second ago. Its good answer leaves
    // nothing in the journal, so the outdated entry is gone too.
    clock.advance(std::chrono::days(30));
    EXPECT_EQ(switchTo(true, true), last);
    clock.advance(1s);
    EXPECT_NE(switchTo(true, false), last);
    EXPECT_EQ(road.unresolved(), 0U);
}

TEST_F(ApiServiceTest, AsksAnewForWhatMayBeWantedAgainSoon) {
    service.answer = [](const Json&) -> Json { throw HttpOutcomeUnknown(); };
    // These three are repeated as the same operation for 60 s only, not for 30 days like the
    // switch in the test before.
    const std::pair<const char*, Json> wishes[] = {{"auth.send_verify", {{"e", "a@example.com"}}},
                                                   {"auth.forget", {{"e", "a@example.com"}}},
                                                   {"device.remove", {{"target_device_id", "phone"}}}};
    for (std::size_t i = 0; i < std::size(wishes); ++i) {
        const auto& [action, parameters] = wishes[i];
        SCOPED_TRACE(action);
        const auto ask = [&] {
            EXPECT_ANY_THROW(road.ask(QString::fromLatin1(action), parameters));
            return service.opened.back()["o"];
        };
        const Json first = ask();
        // At 60 s the operation is still the same and at 61 s it is a new one, so the repeat in
        // between does not prolong it.
        clock.advance(60s);
        EXPECT_EQ(ask(), first);
        clock.advance(1s);
        const Json second = ask();
        EXPECT_NE(second, first) << "the service would only say again that it is done";
        // With the clock set back, the entry seems to come from the future. If it still counted as
        // fresh, the old operation would be repeated for more than 8 hours.
        clock.setNow(clock.now() - 8h);
        EXPECT_NE(ask(), second) << "the clock was ahead";
        // Three operations went out for each action, yet one entry is left of them: a newer
        // operation takes the place of the older one for the same wish.
        EXPECT_EQ(road.unresolved(), i + 1);
    }
}

TEST_F(ApiServiceTest, KeepsOfLongChangesOnlyWhatTellsThemApart) {
    const Json rules = {{"id", "s"}, {"add", Json::array({{{"host", std::string(2'000'000, 'x')}}})}};
    service.answer = [](const Json&) -> Json { throw HttpOutcomeUnknown(); };
    EXPECT_ANY_THROW(road.ask(QStringLiteral("user.update_rule_entries"), rules));
    // Reads the first entry, which is the only one at both calls, because the rules are settled
    // before the report is sent. There has to be one, since begin() is dereferenced.
    const auto sizeInJournal = [this] {
        return await(
                   road.journal.readClientMutations({road.airport.effectiveAirportId(), QStringLiteral("d")}))
            .begin()
            ->second.dump()
            .size();
    };
    EXPECT_LT(sizeInJournal(), 2'000U);
    service.answer = [](const Json&) { return FakeService::good(Json::object()); };
    road.ask(QStringLiteral("user.update_rule_entries"), rules);
    EXPECT_EQ(service.opened[1]["o"], service.opened[0]["o"]);
    // Less than 2'000 bytes cannot hold the 2'000'000 characters of the rules. What is kept serves
    // to recognise the change, and the full parameters come from the new call.
    EXPECT_EQ(service.opened[1]["p"], rules);
    EXPECT_EQ(road.unresolved(), 0U);

    // Reports too, where the contract has them kept.
    advertise("client.telemetry.ingest", apiPath::telemetry, true, true);
    service.answer = [](const Json&) -> Json { throw HttpOutcomeUnknown(); };
    EXPECT_ANY_THROW(road.ask(QStringLiteral("client.telemetry.ingest"), {{"x", std::string(500'000, 'x')}}));
    EXPECT_LT(sizeInJournal(), 2'000U);
}

TEST_F(ApiServiceTest, ForgetsAChangeOnlyWhenTheServiceIsDoneWithIt) {
    // isSettled tells whether the entry leaves the journal. A receipt with the state "completed"
    // settles a failure, but not with code 4091, and the state "open" does not settle it. Without
    // a receipt the code decides: 5 leaves the change unresolved, 4100 ends it for user.redeem,
    // though not for plan.order below.
    const struct {
        std::function<Json(const Json&)> answer;
        bool isSettled;
    } cases[] = {
        {[](const Json& request) { return failure(2001, request); }, true},
        {[](const Json& request) { return failure(4091, request); }, false},
        {[](const Json& request) { return failure(2001, request, "open"); }, false},
        {[](const Json&) { return Json{{"v", 2}, {"c", 5}, {"m", ""}, {"d", Json::object()}}; }, false},
        {[](const Json&) { return Json{{"v", 2}, {"c", 4100}, {"m", ""}, {"d", Json::object()}}; }, true},
    };
    // Also serves as the code to redeem: 0, 0, 1, 2 and 3 in the five rounds. The first 0 is
    // settled before the second is sent, so each round begins an operation of its own and meets no
    // entry left by another.
    std::size_t left = 0;
    for (const auto& [answer, isSettled] : cases) {
        service.answer = answer;
        EXPECT_NE(road.codeOf(QStringLiteral("user.redeem"), {{"code", left}}), 0);
        left += !isSettled;
        EXPECT_EQ(road.unresolved(), left);
    }
    // The service still answers as in the last case. Three rounds have left an entry, and the
    // order makes it 4.
    EXPECT_EQ(road.codeOf(QStringLiteral("plan.order")), 4100);
    EXPECT_EQ(road.unresolved(), ++left) << "the order may be there, and is looked for";
    // A heartbeat may be lost, and is not written down.
    service.answer = [](const Json&) -> Json { throw HttpOutcomeUnknown(); };
    EXPECT_ANY_THROW(road.ask(QStringLiteral("device.heartbeat")));
    EXPECT_EQ(road.unresolved(), left);

    // This is the fifth entry; the loop below adds 59 empty ones to reach 64.
    EXPECT_ANY_THROW(road.ask(QStringLiteral("user.redeem"), {{"code", 100}}));
    await(road.records.change(IdentitySlot::mutationOperations,
                              {road.airport.effectiveAirportId(), QStringLiteral("d")},
                              [](std::optional<Json>& entry) {
                                  Json& operations = (*entry)["operations"];
                                  while (operations.size() < 64)
                                      operations[std::to_string(operations.size())] = Json::object();
                              }));
    service.answer = [](const Json&) { return FakeService::good(Json::object()); };
    // A full journal refuses a change that is new to it. Code 100 is in it already, so its repeat
    // needs no room, succeeds and leaves 63.
    EXPECT_THROW(road.ask(QStringLiteral("user.redeem"), {{"code", 1000}}), StateError);
    road.ask(QStringLiteral("user.redeem"), {{"code", 100}});
    EXPECT_EQ(road.unresolved(), 63U);
}

TEST_F(ApiServiceTest, MakesRoomForNewChangesWithoutRepeatingAnOldOne) {
    service.answer = [](const Json&) -> Json { throw HttpOutcomeUnknown(); };
    const QString order = QStringLiteral("plan.order");
    const QString code = QStringLiteral("auth.send_verify");
    // This order is written on day 0, the verification code and the second order on day 1.
    // fillJournal() then copies the last record 61 times, so the copies have the age of day 1 too.
    EXPECT_ANY_THROW(road.ask(order, {{"plan", 0}}));
    clock.advance(std::chrono::days(1));
    EXPECT_ANY_THROW(road.ask(code, {{"e", "a@example.com"}}));
    EXPECT_ANY_THROW(road.ask(order, {{"plan", 1}}));
    road.fillJournal();

    service.answer = [](const Json&) { return FakeService::good(Json::object()); };
    const std::size_t sent = service.opened.size();
    road.ask(order, {{"plan", 100}}); // in place of the verification code
    // The new order was settled at once, so one place is free. Plan 101 takes it, gets no answer
    // and fills the journal again.
    EXPECT_EQ(road.unresolved(), 63U);
    service.answer = [](const Json&) -> Json { throw HttpOutcomeUnknown(); };
    EXPECT_ANY_THROW(road.ask(order, {{"plan", 101}}));
    EXPECT_THROW(road.ask(order, {{"plan", 102}}), StateError) << "each of them may still be repeated";
    // Plan 0 is still in the journal, so it is repeated as its first operation without needing a
    // place.
    EXPECT_ANY_THROW(road.ask(order, {{"plan", 0}}));
    EXPECT_EQ(service.opened.back()["o"], service.opened.front()["o"]);
    // Plans 100, 101 and 0 were sent; 102 was turned away before anything reached the service.
    EXPECT_EQ(service.opened.size(), sent + 3);

    // The first order is now 30 days and 1 s old and gives way to plan 102; its repeat on day 1
    // did not make it younger. The others are 29 days and 1 s old or newer and keep their places,
    // so plan 103 is refused.
    clock.advance(std::chrono::days(29) + std::chrono::seconds(1));
    EXPECT_ANY_THROW(road.ask(order, {{"plan", 102}})); // in place of the first order
    EXPECT_THROW(road.ask(order, {{"plan", 103}}), StateError);
    EXPECT_EQ(road.unresolved(), 64U);
}

TEST_F(ApiServiceTest, LetsRefusedChangesOfRulesBlockNoOthers) {
    service.answer = [](const Json&) { return Json{{"v", 2}, {"c", 4208}, {"m", ""}}; }; // without a receipt
    for (const char* action : {"user.update_rule_entries", "user.update_rule_subscription"}) {
        EXPECT_EQ(road.codeOf(QString::fromLatin1(action), {{"id", "s"}}), 4208);
        road.fillJournal();
        // The order gets in by taking the place of another entry. It is refused without a receipt
        // as well and stays, so the count is 64 again. The action among the parameters makes the
        // order of the second round a different change.
        EXPECT_EQ(road.codeOf(QStringLiteral("plan.order"), {{"for", action}}), 4208) << action;
        EXPECT_EQ(road.unresolved(), 64U);
    }
}

TEST_F(ApiServiceTest, SendsNoChangeThatTheServiceOrTheUserCannotStandFor) {
    // Nothing interferes with the first three requests, so an envelope would show in
    // service.opened. That it stays empty proves that the client itself turns them down.
    EXPECT_THROW(road.ask(QStringLiteral("user.redeem"), {{"code", std::string(32'768, 'x')}}), StateError);
    EXPECT_THROW(road.ask(QStringLiteral("user.redeem"), {{"signature", "x"}}), StateError);
    road.token.reset();
    EXPECT_EQ(road.codeOf(QStringLiteral("user.redeem")), 2001);
    // This profile has no providerApiSelection, so the client loses its contract, and with 404 for
    // each request the service gives it no new one.
    AirportProfile silent;
    silent.airportId = road.airport.effectiveAirportId();
    road.airport.acceptConfig(silent, QStringLiteral("https://a.example"));
    service.interfere = [](const HttpRequest&) { return page(404, {}); };
    EXPECT_THROW(road.ask(QStringLiteral("user.redeem")), ProviderV3ContractIncompatibility);
    EXPECT_TRUE(service.opened.empty());
}

} // namespace vossik
