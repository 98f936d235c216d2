// What sealing and checking add to a request, compared with curl for the same bytes on a kept connection.
#include "api/message_envelope.h"
#include "base/files.h"
#include "tests/api/service_client.h"

#include <QCoreApplication>
#include <QProcess>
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

// The service refuses the envelope when it comes again, so it has less to do here.
void sameBytesWithCurl(benchmark::State& state) {
    const QString root = signedIn().folder.filePath(QStringLiteral("root.pem"));
    const QString body = signedIn().folder.filePath(QStringLiteral("body.json"));
    writeFileDurably(root, QByteArray::fromStdString(signedIn().service.rootCertificate()));
    writeFileDurably(body, jsonBytes(sealMessage({{"v", 2},
                                                  {"a", "user.info"},
                                                  {"p", Json::object()},
                                                  {"s", std::string(64, '0')},
                                                  {"t", 1'700'000'000}},
                                                 QByteArray(32, 'k'), QByteArray(12, 'n'), 1'700'000'000)));
    constexpr int requests = 500;
    for (auto _ : state) {
        const QString url = QString::fromStdString(signedIn().service.origin()) +
                            QStringLiteral("/api/v3/client/query?[1-%1]").arg(requests);
        QProcess::execute(QStringLiteral("curl"),
                          {QStringLiteral("-s"), QStringLiteral("-o"), QStringLiteral("/dev/null"),
                           QStringLiteral("--cacert"), root, QStringLiteral("-d"), u'@' + body, url});
    }
    state.counters["per request"] = benchmark::Counter(
        requests, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(sameBytesWithCurl)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
