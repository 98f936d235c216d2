// A client that looks for its airport, with the service as the test wants it.
#pragma once

#include "api/airport_service.h"
#include "tests/api/fake_service.h"
#include "tests/core_bridge/bridge.h"
#include "tests/foundation/test_client.h"

namespace vossik {

inline const QStringList origins = {QStringLiteral("https://a.example"),
                                    QStringLiteral("https://b.example/")};

// Hides the service behind some of its addresses.
struct PartlySilent final : HttpClient {
    explicit PartlySilent(HttpClient& inner)
        : inner(inner) {}
    Task<HttpResponse> send(HttpRequest request) override {
        return silentHosts.contains(request.url.host()) ? silence.task() : inner.send(std::move(request));
    }

    HttpClient& inner;
    QStringList silentHosts;
    Completer<HttpResponse> silence; // ends with the test
};

class AirportTest : public testing::Test {
protected:
    AirportTest() {
        core.runner.answer = [this](const Command&) {
            return CommandResult{.standardOutput = isCoreGood ? "Valid|AB" : ""};
        };
        service.interfere = [this](const HttpRequest& request) -> std::optional<HttpResponse> {
            if (request.url.path().endsWith(u"contract"))
                return page(200, contract);
            return answer(request);
        };
    }
    ~AirportTest() override { settle(); }

    // Another one on the same folder is the next start.
    struct Start {
        explicit Start(AirportTest& test, const QStringList& addresses = origins)
            : bootstrap(test.http, test.client.clock, addresses)
            , selection(test.core.bindings, test.client.clock)
            , subject(
                  ClientBootstrapTransportMode::v3Required, airport, bootstrap, selection,
                  test.client.storage, []() -> Task<QString> { co_return QStringLiteral("d"); },
                  test.client.clock, test.client.log) {}

        AirportConfig airport;
        BootstrapClient bootstrap;
        ProviderSelection selection;
        AirportService subject;
    };

    static HttpResponse good() {
        Json document = bootstrapDocument();
        document["config"]["service_id"] = AirportConfig().effectiveAirportId();
        return page(200, jsonBytes(document));
    }
    static HttpResponse noNetwork(const HttpRequest& request) {
        throw RhttpNetworkException(request.method, request.url.toString(), 111, true,
                                    QStringLiteral("refused"));
    }
    // Lets the time pass that the task waits for.
    AirportService::Outcome finish(const Task<AirportService::Outcome>& task) {
        while (!task.isFinished()) {
            settle();
            client.clock.advance(std::chrono::milliseconds(100));
        }
        return await(task);
    }

    QTemporaryDir folder;
    TestClient client{folder};
    Bridge core{VLKCORE_full, QStringLiteral("AB")}; // loaded when its signature is found good
    FakeService service{client.clock};
    PartlySilent http{service};
    std::function<HttpResponse(const HttpRequest&)> answer = [](const HttpRequest&) { return good(); };
    bool isCoreGood = true;
    QByteArray contract = R"({"code":0,"data":{"x":1}})";
};

} // namespace vossik
