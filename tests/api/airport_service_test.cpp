#include "tests/api/airport_start.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

using AirportServiceTest = AirportTest;

} // namespace

TEST_F(AirportServiceTest, TakesTheConfigurationAndTheContract) {
    Start start(*this);
    EXPECT_FALSE(finish(start.subject.ensureConfig()));
    EXPECT_EQ(start.airport.serviceOrigin(), QStringLiteral("https://a.example"));
    EXPECT_EQ(start.airport.current()->providerV3Contract, Json({{"x", 1}}));
    EXPECT_EQ((*start.airport.current()->providerApiSelection)["decision"], "use_v3");
    EXPECT_EQ(FakeService::header(service.requests[0], "X-Airport-ID"), start.airport.effectiveAirportId());

    // A failure of the service is none of its contracts.
    contract = R"({"code":4002,"message":"x"})";
    EXPECT_FALSE(finish(start.subject.reload()));
    EXPECT_FALSE(start.airport.current()->providerV3Contract);
    contract = R"({"bare":1})";
    EXPECT_FALSE(finish(start.subject.reload()));
    EXPECT_EQ(start.airport.current()->providerV3Contract, Json({{"bare", 1}}));
}

TEST_F(AirportServiceTest, AsksTheNextAddressWhenOneFails) {
    const struct {
        std::function<HttpResponse(const HttpRequest&)> first;
        std::optional<AirportConfigError> error; // without asking further
    } cases[] = {
        {noNetwork, {}},
        {[](const HttpRequest&) { return page(302, {}); }, {}},
        {[](const HttpRequest&) { return page(503, {}); }, {}},
        {[](const HttpRequest&) { return page(200, "<html>", "text/html"); }, {}},
        {[](const HttpRequest&) { return page(200, QByteArray(65'537, ' ')); }, {}},
        {[](const HttpRequest&) { return page(403, "<html>", "text/html"); }, {}},
        {[](const HttpRequest&) { return page(404, "{}"); }, AirportConfigError::invalidAirportId},
        {[](const HttpRequest&) { return page(403, "{}"); }, AirportConfigError::airportDisabled},
    };
    for (const auto& [first, error] : cases) {
        answer = [&first](const HttpRequest& request) {
            return request.url.host() == u"a.example" ? first(request) : good();
        };
        Start start(*this);
        EXPECT_EQ(finish(start.subject.ensureConfig()), error);
        EXPECT_EQ(start.airport.serviceOrigin(),
                  error ? std::nullopt : std::optional(QStringLiteral("https://b.example")));
    }
}

TEST_F(AirportServiceTest, GivesASilentAddressEightSeconds) {
    struct HalfSilent final : HttpClient {
        explicit HalfSilent(HttpClient& other)
            : other(other) {}
        Task<HttpResponse> send(HttpRequest request) override {
            return request.url.host() == u"a.example" ? silence.task() : other.send(std::move(request));
        }
        HttpClient& other;
        Completer<HttpResponse> silence;
    } halfSilent(service);
    BootstrapClient bootstrap(halfSilent, client.clock, origins);
    const auto task = bootstrap.bootstrap(AirportConfig().effectiveAirportId());
    client.clock.advance(7'999ms);
    settle();
    EXPECT_TRUE(service.requests.empty());
    client.clock.advance(1ms);
    EXPECT_EQ(await(task).origin, QStringLiteral("https://b.example"));
}

TEST_F(AirportServiceTest, WaitsEightSecondsForASilentServiceWhenTheDiskHasAConfiguration) {
    finish(Start(*this).subject.ensureConfig());
    struct Silent final : HttpClient {
        Task<HttpResponse> send(HttpRequest) override { return silence.task(); }
        Completer<HttpResponse> silence;
    } silent;
    AirportConfig airport;
    BootstrapClient bootstrap(silent, client.clock, origins);
    ProviderSelection selection(core.bindings, client.clock);
    AirportService subject(
        ClientBootstrapTransportMode::v3Required, airport, bootstrap, selection, client.storage,
        []() -> Task<QString> { co_return QStringLiteral("d"); }, client.clock, client.log);
    const auto task = subject.ensureConfig();
    client.clock.advance(8s);
    EXPECT_FALSE(await(task));
    EXPECT_TRUE(subject.isServedFromCache());
    finish(subject.reload()); // the addresses are asked on
}

TEST_F(AirportServiceTest, TriesThreeTimesAtAFirstStartWithoutNetwork) {
    std::vector<std::chrono::nanoseconds> times;
    answer = [&](const HttpRequest& request) {
        if (request.url.host() == u"a.example")
            times.push_back(client.clock.steady());
        return noNetwork(request);
    };
    Start start(*this);
    EXPECT_EQ(finish(start.subject.ensureConfig()), AirportConfigError::networkError);
    ASSERT_EQ(times.size(), 3U);
    EXPECT_EQ(times[1] - times[0], 2s);
    EXPECT_EQ(times[2] - times[1], 5s);
    EXPECT_EQ(start.subject.lastBootstrapFailure(), ClientBootstrapFailure::transport);
}

TEST_F(AirportServiceTest, StartsFromTheDiskWithoutNetworkUntilTheServiceSaysNo) {
    EXPECT_FALSE(finish(Start(*this).subject.ensureConfig()));
    service.requests.clear();
    answer = noNetwork;
    Start offline(*this);
    EXPECT_FALSE(finish(offline.subject.ensureConfig()));
    EXPECT_EQ(service.hosts().size(), 2);
    EXPECT_TRUE(offline.subject.isServedFromCache());
    EXPECT_EQ(offline.airport.serviceOrigin(), QStringLiteral("https://a.example"));
    EXPECT_TRUE(offline.airport.current()->providerApiSelection);
    // The check at the start runs again when it took too long.
    EXPECT_FALSE(finish(offline.subject.ensureConfig()));

    // A configuration in force outlives the network, but not the airport.
    EXPECT_EQ(finish(offline.subject.reload()), AirportConfigError::networkError);
    EXPECT_TRUE(offline.airport.current());
    answer = [](const HttpRequest&) { return page(403, "<html>A firewall</html>", "text/html"); };
    EXPECT_EQ(finish(offline.subject.reload()), AirportConfigError::fetchFailed);
    EXPECT_TRUE(offline.airport.current());
    Start behindFirewall(*this);
    EXPECT_FALSE(finish(behindFirewall.subject.ensureConfig()));
    answer = [](const HttpRequest&) { return page(404, "{}"); };
    EXPECT_EQ(finish(offline.subject.reload()), AirportConfigError::invalidAirportId);
    EXPECT_FALSE(offline.airport.current());
    answer = noNetwork;
    EXPECT_EQ(finish(Start(*this).subject.ensureConfig()), AirportConfigError::networkError);
}

TEST_F(AirportServiceTest, AsksOnceForAllWhoWaitAndDisturbsNobodyWhenNothingIsNew) {
    Start start(*this);
    const auto first = start.subject.ensureConfig();
    const auto second = start.subject.reload();
    EXPECT_FALSE(finish(first));
    EXPECT_FALSE(finish(second));
    EXPECT_EQ(service.requests.size(), 2U); // the document and the contract
    EXPECT_FALSE(finish(start.subject.reload()));
    EXPECT_EQ(start.airport.generation(), 1U);
}

TEST_F(AirportServiceTest, FindsAnotherAddressWhenTheServicesOwnDies) {
    Start start(*this);
    finish(start.subject.ensureConfig());
    answer = [](const HttpRequest& request) {
        return request.url.host() == u"a.example" ? noNetwork(request) : good();
    };
    start.subject.noteUnreachable(QUrl(QStringLiteral("https://pictures.example/a.png")));
    settle();
    EXPECT_EQ(start.airport.serviceOrigin(), QStringLiteral("https://a.example"));
    start.subject.noteUnreachable(QUrl(QStringLiteral("https://a.example/api/v3/client/query")));
    settle();
    EXPECT_EQ(start.airport.serviceOrigin(), QStringLiteral("https://b.example"));
    EXPECT_EQ(start.airport.generation(), 2U);
}

} // namespace vossik
