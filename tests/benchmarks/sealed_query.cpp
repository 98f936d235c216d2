// What a named action costs, with its seal, its checks and the work of the stand-in service.
#include "tests/api/service_client.h"

#include <QCoreApplication>
#include <benchmark/benchmark.h>

using namespace vossik;

namespace {

struct SignedIn {
    SignedIn() {
        core.load();
        service.control({{"event", "add_account"}, {"email", "a@example.com"}, {"password", "secret"}});
        client.emplace(service, folder.path(), core.bindings, clock);
        client->signIn(QStringLiteral("a@example.com"), QStringLiteral("secret"));
        client->ask("user.info");
    }

    SystemClock clock;
    QTemporaryDir folder;
    Bridge core;
    standin::Service service;
    std::optional<ServiceClient> client;
};

SignedIn& signedIn() {
    static std::unique_ptr<SignedIn> signedIn;
    if (!signedIn) {
        signedIn = std::make_unique<SignedIn>();
        qAddPostRoutine([] { signedIn.reset(); }); // needs the event loop for its end
    }
    return *signedIn;
}

void sealedQuery(benchmark::State& state) {
    signedIn();
    for (auto _ : state)
        benchmark::DoNotOptimize(signedIn().client->ask("user.info"));
}
BENCHMARK(sealedQuery)->UseRealTime();

void twentySealedQueriesAtOnce(benchmark::State& state) {
    signedIn();
    for (auto _ : state) {
        std::vector<Task<Json>> queries;
        for (int i = 0; i < 20; ++i)
            queries.push_back(signedIn().client->api.request(QStringLiteral("user.info")));
        for (Task<Json>& query : queries)
            await(std::move(query));
    }
}
BENCHMARK(twentySealedQueriesAtOnce)->UseRealTime();

} // namespace
