// What a named action costs a signed-in client, from its parameters to the data of the answer.
#include "tests/api/service_client.h"

#include <benchmark/benchmark.h>

using namespace vossik;

namespace {

struct SignedInClient {
    SignedInClient() {
        service.control({{"event", "add_account"}, {"email", "a@example.com"}, {"password", "secret"}});
        client.emplace(folder.path(), clock, service, trust);
        client->signIn(QStringLiteral("a@example.com"), QStringLiteral("secret"));
        client->lines.clear();
    }

    SystemClock clock;
    QTemporaryDir folder;
    standin::Service service;
    SecureSocketContextProvider trust{[](const QString&) {},
                                      QByteArray::fromStdString(service.rootCertificate())};
    std::optional<ServiceClient> client;
};

void sealedQueriesAtOnce(benchmark::State& state) {
    SignedInClient signedIn;
    for (auto _ : state) {
        std::vector<Task<Json>> asking;
        for (int i = 0; i < state.range(0); ++i)
            asking.push_back(signedIn.client->api.request(QStringLiteral("user.info")));
        for (const Task<Json>& answer : asking)
            await(answer);
        signedIn.client->lines.clear();
    }
}
BENCHMARK(sealedQueriesAtOnce)->Arg(1)->Arg(20)->UseRealTime()->Unit(benchmark::kMicrosecond);

} // namespace
