#include "tests/api/airport_start.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

using AirportServiceTest = AirportTest;

} // namespace

TEST_F(AirportServiceTest, TakesTheConfigurationAndTheContract) {
    const QByteArray good = std::exchange(contract, R"({"code":4002,"message":"x"})");
    Start start(*this);
    EXPECT_FALSE(finish(start.subject.ensureConfig()));
    EXPECT_FALSE(start.airport.current()->providerV3Contract) << "a failure of the service is none";
    contract = good;
    EXPECT_FALSE(finish(start.subject.reload()));
    EXPECT_EQ(start.airport.serviceOrigin(), QStringLiteral("https://a.example"));
    EXPECT_EQ(start.airport.current()->providerV3Contract, Json({{"x", 1}}));
    EXPECT_EQ((*start.airport.current()->providerApiSelection)["decision"], "use_v3");
    EXPECT_EQ(FakeService::header(service.requests[0], "X-Airport-ID"), start.airport.effectiveAirportId());

    contract = R"({"bare":1})";
    EXPECT_FALSE(finish(start.subject.reload()));
    EXPECT_EQ(start.airport.current()->providerV3Contract, Json({{"bare", 1}}));
    // The next address may not have it.
    contract = "<html>";
    EXPECT_FALSE(finish(start.subject.reload()));
    EXPECT_EQ(start.airport.current()->providerV3Contract, Json({{"bare", 1}}));
    Start nextStart(*this);
    EXPECT_FALSE(finish(nextStart.subject.ensureConfig()));
    EXPECT_TRUE(nextStart.airport.current()->providerApiSelection);
    // But it is asked for again before the next change.
    contract = good;
    await(nextStart.subject.ensureContract());
    EXPECT_EQ(nextStart.airport.current()->providerV3Contract, Json({{"x", 1}}));
}

TEST_F(AirportServiceTest, DecidesOnTheContractUntilItLetsChangesThrough) {
    isCoreGood = false;
    Start start(*this);
    EXPECT_FALSE(finish(start.subject.ensureConfig()));
    isCoreGood = true;
    // As the core does while the clock of this computer is wrong.
    const QByteArray good = std::exchange(contract, R"({"code":0,"data":{"decision":"blocked"}})");
    await(start.subject.ensureContract());
    EXPECT_EQ((*start.airport.current()->providerApiSelection)["decision"], "blocked");
    contract = good;
    await(start.subject.ensureContract());
    EXPECT_EQ((*start.airport.current()->providerApiSelection)["decision"], "use_v3");
    service.requests.clear();
    await(start.subject.ensureContract());
    EXPECT_TRUE(service.requests.empty());
}

TEST_F(AirportServiceTest, AsksTheNextAddressWhenOneFails) {
    const std::function<HttpResponse(const HttpRequest&)> failures[] = {
        noNetwork,
        [](const HttpRequest&) { return page(302, {}); },
        [](const HttpRequest&) { return page(503, {}); },
        [](const HttpRequest&) { return page(200, "<html>", "text/html"); },
        [](const HttpRequest&) { return page(200, QByteArray(65'537, ' ')); },
        [](const HttpRequest&) { return page(200, R"({"status":"ok"})"); },
        [](const HttpRequest&) { return page(403, "<html>", "text/html"); },
        [](const HttpRequest&) { return page(403, "{}"); },
        [](const HttpRequest&) { return page(404, R"({"message":"no Route matched"})"); },
    };
    for (const auto& failure : failures) {
        answer = [&failure](const HttpRequest& request) {
            return request.url.host() == u"a.example" ? failure(request) : good();
        };
        Start start(*this);
        EXPECT_FALSE(finish(start.subject.ensureConfig()));
        EXPECT_EQ(start.airport.serviceOrigin(), QStringLiteral("https://b.example"));
    }
}

TEST_F(AirportServiceTest, GivesASilentAddressEightSeconds) {
    http.silentHosts = {QStringLiteral("a.example")};
    Start start(*this);
    const auto task = start.bootstrap.bootstrap(AirportConfig().effectiveAirportId());
    client.clock.advance(7'999ms);
    settle();
    EXPECT_TRUE(service.requests.empty());
    client.clock.advance(1ms);
    EXPECT_EQ(await(task).origin, QStringLiteral("https://b.example"));
}

TEST_F(AirportServiceTest, ReachesTheFourthAddressBehindThreeSilentOnes) {
    http.silentHosts = {QStringLiteral("a.example"), QStringLiteral("b.example"),
                        QStringLiteral("c.example")};
    Start start(*this, origins + QStringList({QStringLiteral("https://c.example"),
                                              QStringLiteral("https://d.example")}));
    EXPECT_FALSE(finish(start.subject.ensureConfig()));
    EXPECT_EQ(start.airport.serviceOrigin(), QStringLiteral("https://d.example"));
    EXPECT_FALSE(finish(start.subject.reload()));
    EXPECT_EQ(service.hosts(), QStringList(4, QStringLiteral("d.example"))) << "and stays there";
}

TEST_F(AirportServiceTest, WaitsThreeSecondsForASilentServiceWhenTheDiskHasAConfiguration) {
    finish(Start(*this).subject.ensureConfig());
    http.silentHosts = {QStringLiteral("a.example"), QStringLiteral("b.example")};
    Start start(*this);
    const auto task = start.subject.ensureConfig();
    client.clock.advance(3s);
    EXPECT_FALSE(await(task));
    EXPECT_TRUE(start.subject.isServedFromCache());
    finish(start.subject.reload()); // the addresses are asked on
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

TEST_F(AirportServiceTest, WaitsForNothingThatBeganInTheFormerNetwork) {
    http.silentHosts = {QStringLiteral("a.example"), QStringLiteral("b.example")};
    Start start(*this);
    const auto former = start.subject.ensureConfig();
    client.clock.advance(1s);
    http.silentHosts.clear();
    start.subject.noteNetworkChange();
    EXPECT_FALSE(await(start.subject.ensureConfig()));
    finish(former);
    EXPECT_EQ(start.airport.generation(), 1U);
}

TEST_F(AirportServiceTest, StartsFromTheDiskWithoutNetwork) {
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
    EXPECT_EQ(finish(offline.subject.reload()), AirportConfigError::networkError);
    EXPECT_TRUE(offline.airport.current());
}

TEST_F(AirportServiceTest, ForgetsAnAirportOnlyWhenAllAddressesHaveRefusedItForADay) {
    const auto refusal = [](const HttpRequest&) { return page(404, R"({"message":"no Route matched"})"); };
    answer = refusal;
    EXPECT_EQ(finish(Start(*this).subject.ensureConfig()), AirportConfigError::invalidAirportId);
    answer = [](const HttpRequest&) { return good(); };
    Start running(*this);
    EXPECT_FALSE(finish(running.subject.ensureConfig()));

    const auto halfRefusal = [&](const HttpRequest& request) {
        return request.url.host() == u"a.example" ? refusal(request) : noNetwork(request);
    };
    const struct {
        std::chrono::hours pause;
        std::function<HttpResponse(const HttpRequest&)> answer;
        bool isKept = true;
    } steps[] = {
        {0h, halfRefusal},
        {25h, halfRefusal},
        {25h, refusal},
        {23h, refusal},
        {0h, [](const HttpRequest&) { return good(); }},
        {2h, refusal},
        {-48h, refusal}, // the clock was wrong
        {23h, refusal},
        {1h, refusal, false},
    };
    for (const auto& step : steps) {
        client.clock.setNow(client.clock.now() + step.pause);
        answer = step.answer;
        finish(running.subject.reload());
        EXPECT_EQ(running.airport.serviceOrigin().has_value(), step.isKept);
        answer = noNetwork;
        EXPECT_EQ(!finish(Start(*this).subject.ensureConfig()), step.isKept) << "the next start";
    }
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
    // The check at the start runs again when a later step took too long.
    answer = noNetwork;
    EXPECT_FALSE(finish(start.subject.ensureConfig()));
}

TEST_F(AirportServiceTest, FindsAnotherAddressWhenTheServicesOwnDies) {
    Start start(*this);
    finish(start.subject.ensureConfig());
    // It may still tell the configuration, and nothing else.
    start.subject.noteUnreachable(QUrl(QStringLiteral("https://pictures.example/a.png")));
    settle();
    EXPECT_EQ(start.airport.serviceOrigin(), QStringLiteral("https://a.example"));
    start.subject.noteUnreachable(QUrl(QStringLiteral("https://a.example/api/v3/client/query")));
    settle();
    EXPECT_EQ(start.airport.serviceOrigin(), QStringLiteral("https://b.example"));
    EXPECT_EQ(start.airport.generation(), 2U);
}

} // namespace vossik
