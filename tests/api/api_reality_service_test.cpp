#include "api/api_http_client.h"
#include "api/api_reality_service.h"
#include "foundation/product_settings.h"
#include "tests/api/transport_document.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_command_runner.h"
#include "tests/support/refused_file.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

const QString airportId = QStringLiteral("AIRPORT_1");
const QString origin = QStringLiteral("https://api.example");
const QUrl apiUrl(origin + QStringLiteral("/api/v3/client/query?a=1"));

Json payload(int revision = 1) {
    return transportPayload("AIRPORT_1", {"https://api.example/"}, revision);
}

struct FakeCore : CoreApiTransport {
    Task<bool> verify(Json signedPayload) override {
        co_return signedPayload["signature"] == Json({'s', 'i', 'g', 'n', 'e', 'd'}) && isLoaded;
    }
    Task<std::optional<Answer>> request(Json request, QByteArray body) override {
        if (request["path"].get<QString>().endsWith(u".json")) {
            documentRequest = request;
            co_return std::nullopt;
        }
        requests.push_back(request);
        bodies += body;
        if (isSilent)
            co_await silence.task();
        if (timeForConnecting)
            co_await timeForConnecting->sleep(
                std::chrono::milliseconds(request["connect_timeout_ms"].get<int>()));
        if (answers.empty())
            co_return Answer{.response = HttpResponse{.status = 200, .body = "core"}};
        const std::optional<Answer> answer = answers.front();
        answers.pop_front();
        co_return answer;
    }
    Json documentRequest; // the last one
    std::vector<Json> requests;
    QByteArrayList bodies;
    std::deque<std::optional<Answer>> answers;
    bool isLoaded = true;
    bool isSilent = false;
    Completer<> silence;                // ends with the test
    Clock* timeForConnecting = nullptr; // all that a request has is used up
};

struct FakeDirect : HttpClient {
    Task<HttpResponse> send(HttpRequest request) override {
        requests += request.url.toString();
        if (isBroken)
            throw RhttpNetworkException(request.method, request.url.toString(), {}, true, {});
        if (document && request.url.path().endsWith(u".json"))
            co_return HttpResponse{.status = 200, .body = jsonBytes(*document)};
        co_return HttpResponse{.status = 404, .body = "direct"};
    }
    QStringList requests;
    std::optional<Json> document;
    bool isBroken = false;
};

struct ApiRealityServiceTest : testing::Test {
    ~ApiRealityServiceTest() override { settle(); }

    void start(const Json& builtInPayload) {
        service = std::make_unique<ApiRealityService>(
            builtInTransport(builtInPayload), airportId, core,
            [this](const QString& host, std::chrono::milliseconds) -> Task<QStringList> {
                const Completer<QStringList> found;
                found.complete(addresses.value(host, {QStringLiteral("1.1.1.1")}));
                return found.task();
            },
            direct, storage, clock, random);
        client = std::make_unique<ApiHttpClient>(*service, direct, clock);
    }
    std::string send(HttpRequest request) {
        try {
            return await(client->send(std::move(request))).body.toStdString();
        } catch (const Error& error) {
            return error.typeName().toStdString();
        }
    }
    std::string get(const QUrl& url = apiUrl, const HttpHeaders& headers = {}) {
        return send(HttpRequest::get(url, headers));
    }

    QTemporaryDir folder;
    FakeClock clock;
    SeededRandom random{1};
    const LogLine log = [](const QString&) {};
    PreferencesStore preferences{folder.filePath(QStringLiteral("p.json")), log};
    SecureStorageService storage{
        preferences, random,
        []() -> Task<MachineFacts> { co_return MachineFacts{.hostName = QStringLiteral("A")}; }, log,
        [](const QString&, const QString&) {}};
    QMap<QString, QStringList> addresses;
    FakeCore core;
    FakeDirect direct;
    std::unique_ptr<ApiRealityService> service;
    std::unique_ptr<ApiHttpClient> client;
};

} // namespace

TEST(ApiTransportDocument, NamesTheFirstFault) {
    const struct {
        const char* path;
        Json value;
        const char* fault;
    } cases[] = {
        {"/schema", "api-transport@2", "config_identity"},
        {"/scope", "AIRPORT_2", "config_identity"},
        {"/revision", 0, "config_identity"},
        {"/revision", "1", "config_identity"},
        {"/expires_at", 0, "config_identity"},
        {"/enabled", 1, "config_identity"},
        {"/origins", Json(17, "https://a"), "origins"},
        {"/origins/0", "http://api.example", "origin"},
        {"/origins/0", "https://user@api.example", "origin"},
        {"/origins/0", "https://api.example/path", "origin"},
        {"/origins/0", "https://api.example?", "origin"},
        {"/origins/0", "https://api.example#", "origin"},
        {"/origins/0", "https://api.example\\", "origin"},
        {"/entries", Json(9, 1), "entries"},
        {"/entries/0", 1, "entry"},
        {"/entries/0/address", "a b", "address"},
        {"/entries/0/server_name", "a:b", "sni"},
        {"/entries/0/public_key", "AAAA", "public_key"},
        {"/entries/0/short_id", "abc", "short_id"},
        {"/entries/0/short_id", "zz", "short_id"},
        {"/entries/0/port", 65'536, "port"},
        {"/entries/0/fingerprint", "", "fingerprint"},
        {"/platforms", Json(9, "x"), "platforms"},
        {"/platforms/0", 1, "platform"},
        {"/platforms", Json::array(), "empty_enabled_config"},
        {"/padding", std::string(65'536, 'x'), "config_size"},
    };
    for (const auto& c : cases) {
        Json document = payload();
        document[Json::json_pointer(c.path)] = c.value;
        try {
            ApiTransportDocument::parse(jsonText(document), airportId);
            ADD_FAILURE() << c.path << " " << c.fault;
        } catch (const FormatError& error) {
            EXPECT_EQ(error.text().toStdString(), c.fault) << c.path;
        }
    }
    Json disabled = payload();
    disabled["enabled"] = false;
    disabled["entries"] = disabled["platforms"] = Json::array();
    disabled["origins"] = {"https://API.example:8443/"};
    EXPECT_EQ(ApiTransportDocument::parse(jsonText(disabled), airportId).origins,
              QStringList{QStringLiteral("https://api.example:8443")});
}

TEST_F(ApiRealityServiceTest, CarriesRequestsThroughTheCore) {
    start(payload());
    core.isLoaded = false;
    EXPECT_EQ(get(), "direct");
    core.isLoaded = true;
    addresses[QStringLiteral("one.example")] = {
        QStringLiteral("1.1.1.1"), QStringLiteral("::1"),     QStringLiteral("1.1.1.3"),
        QStringLiteral("1.1.1.4"), QStringLiteral("1.1.1.5"),
    };
    EXPECT_EQ(send(HttpRequest::postJson(apiUrl, {{"a", 1}}, {{QStringLiteral("X-Airport-ID"), airportId}})),
              "core");
    ASSERT_EQ(core.requests.size(), 1u);
    const Json& request = core.requests[0];
    EXPECT_EQ(core.bodies, QByteArrayList{"{\"a\":1}"});
    EXPECT_EQ(request["addresses"], Json({"1.1.1.1:443", "[::1]:443", "1.1.1.3:443", "1.1.1.4:443"}));
    EXPECT_EQ(request["authority"], "api.example");
    EXPECT_EQ(request["path"], "/api/v3/client/query?a=1");
    EXPECT_EQ(request["headers"], Json({{"User-Agent", "vossik/2.0.0 (windows)"},
                                        {"Content-Type", "application/json"},
                                        {"X-Airport-ID", "AIRPORT_1"}}));
    EXPECT_EQ(request["timeout_ms"], 20'000);
    EXPECT_EQ(request["connect_timeout_ms"], 4900); // half of what half the time leaves beside the reserve
    EXPECT_EQ(request["max_response_bytes"], 16'777'216);

    // What must not or cannot go this way
    EXPECT_EQ(get(apiUrl, {{QStringLiteral("x-airport-id"), QStringLiteral("other")}}), "direct");
    EXPECT_EQ(get(QUrl(origin + QStringLiteral("/other"))), "direct");
    EXPECT_EQ(get(QUrl(QStringLiteral("https://other.example/api/v3/client/query"))), "direct");
    EXPECT_EQ(core.requests.size(), 1u);
    EXPECT_EQ(await(service->entryAddresses(1s)),
              (QStringList{QStringLiteral("one.example"), QStringLiteral("two.example")}));
    EXPECT_THROW(await(service->entryAddresses(0s)), TimeoutError);
}

TEST_F(ApiRealityServiceTest, NeverSendsTwiceWhatMayHaveArrived) {
    using Answer = CoreApiTransport::Answer;
    start(payload());
    core.answers = {Answer{.wasSurelyNotSent = true}};
    EXPECT_EQ(get(), "core");
    EXPECT_EQ(core.requests.back()["addresses"], Json({"1.1.1.1:443"}));
    core.answers = {Answer{.wasSurelyNotSent = true}, Answer{.wasSurelyNotSent = true}};
    EXPECT_EQ(get(), "direct");
    core.answers = {std::nullopt};
    EXPECT_EQ(get(), "direct");

    direct.requests.clear();
    core.answers = {Answer{}};
    const HttpRequest change = HttpRequest::postJson(apiUrl, {});
    EXPECT_EQ(send(change), "ApiRealityRequestUncertain");
    EXPECT_TRUE(direct.requests.isEmpty());
    clock.advance(1min);
    EXPECT_EQ(get(), "core");
    direct.requests.clear();
    core.isSilent = true;
    const auto before = core.requests.size();
    const Task<HttpResponse> sending = client->send(change);
    runUntil([&] { return core.requests.size() > before; });
    clock.advance(20s);
    EXPECT_THROW(await(sending), ApiRealityRequestUncertain);
    EXPECT_TRUE(direct.requests.isEmpty());

    clock.advance(1min);
    core.isSilent = false;
    core.answers = {Answer{}};
    EXPECT_EQ(get(), "direct") << "a read may arrive twice";
    EXPECT_TRUE(core.answers.empty());
    HttpRequest direct = change;
    direct.isDirect = true;
    EXPECT_EQ(send(direct), "direct");
}

TEST_F(ApiRealityServiceTest, LeavesASilentWayOfTheCoreForAsLongAsTheDirectOneWorks) {
    start(payload());
    core.isSilent = true;
    // Lets the time pass that it takes.
    const auto secondsOf = [this](const HttpRequest& request) {
        const auto begin = clock.steady();
        const Task<HttpResponse> sending = client->send(request);
        for (settle(); !sending.isFinished(); settle())
            clock.advance(1s);
        EXPECT_EQ(await(sending).body, "direct");
        return (clock.steady() - begin) / 1s;
    };
    const HttpRequest read = HttpRequest::get(apiUrl);
    const HttpRequest change = HttpRequest::postJson(apiUrl, {});
    EXPECT_EQ(secondsOf(read), 15) << "of the 20 that it has";
    EXPECT_EQ(secondsOf(read), 0);
    clock.advance(1min);
    EXPECT_EQ(secondsOf(change), 0) << "nobody could send it again";
    EXPECT_EQ(secondsOf(read), 15);
    clock.advance(1min);
    EXPECT_EQ(secondsOf(read), 0) << "it rests for longer each time";

    core.isSilent = false;
    direct.isBroken = true;
    EXPECT_EQ(send(change), "RhttpNetworkException");
    EXPECT_EQ(send(change), "core");

    direct.isBroken = false;
    core.timeForConnecting = &clock;
    core.answers = {CoreApiTransport::Answer{.wasSurelyNotSent = true},
                    CoreApiTransport::Answer{.wasSurelyNotSent = true}};
    EXPECT_EQ(secondsOf(read), 10) << "none of its entries can be reached";
    EXPECT_EQ(secondsOf(read), 0);
}

TEST_F(ApiRealityServiceTest, TakesOnlyNewerDocuments) {
    Json disabled = payload(2);
    disabled["enabled"] = false;
    start(disabled);
    int changes = 0;
    const Subscription subscription = service->changeCounter().observe([&](int) { ++changes; });
    const auto refreshAfter = [&](std::chrono::seconds pause, const Json& document) {
        clock.advance(pause);
        direct.requests.clear();
        direct.document = document;
        EXPECT_EQ(get(), "direct");
        settle();
        return direct.requests.contains(
            QStringLiteral("https://api.example/api/v3/client/transport-config/AIRPORT_1.json"));
    };
    Json other = disabled;
    other["entries"][0]["port"] = 444;
    Json forged = signedDocument(payload(3));
    forged["signature"] = "Zm9yZ2Vk";
    Json expired = payload(3);
    expired["expires_at"] = 1;

    EXPECT_TRUE(refreshAfter(0s, forged));
    service->noteNetworkChange();
    EXPECT_TRUE(refreshAfter(0s, forged));
    EXPECT_FALSE(refreshAfter(29s, {}));
    EXPECT_TRUE(refreshAfter(16s, signedDocument(payload(1))));
    EXPECT_FALSE(refreshAfter(59s, {}));
    EXPECT_TRUE(refreshAfter(31s, signedDocument(other)));
    EXPECT_FALSE(refreshAfter(119s, {}));
    EXPECT_TRUE(refreshAfter(61s, signedDocument(expired)));
    EXPECT_FALSE(refreshAfter(239s, {}));
    EXPECT_EQ(changes, 1);
    EXPECT_TRUE(refreshAfter(61s, signedDocument(disabled)));
    EXPECT_EQ(changes, 1);
    service->noteNetworkChange();
    EXPECT_FALSE(refreshAfter(6h - 1s, {}));
    Json brief = payload(3);
    brief["expires_at"] = unixSeconds(clock.now()) + 601;
    EXPECT_TRUE(refreshAfter(1s, signedDocument(brief)));
    EXPECT_EQ(get(), "core");
    clock.advance(600s);
    direct.document = signedDocument(payload(4));
    EXPECT_EQ(get(), "core") << "the next one is there when the last expires";
    EXPECT_EQ(changes, 3);
    ASSERT_TRUE(refuseFile(folder.filePath(QStringLiteral("p.json"))));
    clock.advance(6h);
    direct.document = signedDocument(payload(5));
    get();
    settle();
    EXPECT_EQ(changes, 4) << "a full disk does not close the way";

    // Documents come through the core where the last one names a way.
    EXPECT_EQ(core.documentRequest["max_response_bytes"], 100'000);
    EXPECT_EQ(core.documentRequest["headers"]["X-Airport-ID"], "AIRPORT_1");
    // The next start begins with the newest.
    start(disabled);
    EXPECT_EQ(get(), "core");
}

TEST_F(ApiRealityServiceTest, SpeaksWithTheCore) {
    const QString document = product::apiTransportDocument.toString();
    const Json builtInDocument = parseJsonOrThrow(QByteArray::fromBase64(document.toLatin1()))["document"];
    const QString scope =
        parseJsonOrThrow(builtInDocument["payload"].get<QString>().toUtf8())["scope"].get<QString>();
    FakeCommandRunner runner;
    for (const bool hasFunctions : {true, false}) {
        const char* const library = hasFunctions ? VLKCORE_full : VLKCORE_required;
        RustFfiBindings bindings({QFileInfo(QString::fromUtf8(library)).path(), {}, {}}, runner, log);
        NativeApiTransport transport(bindings);
        ApiRealityService builtIn(
            document, scope, transport,
            [](QString, std::chrono::milliseconds) -> Task<QStringList> { co_return QStringList(); }, direct,
            storage, clock, random);
        int changes = 0;
        const Subscription subscription = builtIn.changeCounter().observe([&](int) { ++changes; });
        EXPECT_TRUE(await(builtIn.entryAddresses(1s)).isEmpty());
        EXPECT_EQ(changes, hasFunctions);
        const auto answer = await(transport.request(Json::object(), "body"));
        EXPECT_EQ(answer.has_value(), hasFunctions);
        EXPECT_EQ(answer && answer->wasSurelyNotSent, hasFunctions);
    }

    const auto answer = NativeApiTransport::readAnswer(
        R"({"response":{"status":201,"headers":{"X-A":"b"},"body_base64":"YWI="}})");
    EXPECT_EQ(answer.response->status, 201);
    EXPECT_EQ(answer.response->header(QStringLiteral("x-a")), QStringLiteral("b"));
    EXPECT_EQ(answer.response->body, "ab");
    EXPECT_FALSE(NativeApiTransport::readAnswer(R"({"error":{"code":"x"}})").wasSurelyNotSent);
    EXPECT_THROW(NativeApiTransport::readAnswer(R"({"response":{"status":200,"headers":{}}})"), FormatError);
}
