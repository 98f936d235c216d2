// What a named action costs a signed-in client, from its parameters to the data of the answer, and what curl
// takes to send the same bytes.
#include "api/message_envelope.h"
#include "base/files.h"
#include "foundation/crypto.h"
#include "tests/api/service_client.h"

#include <QProcess>
#include <benchmark/benchmark.h>

using namespace vossik;

namespace {

// The order of the members matters: `trust` takes the certificate of `service`, and the client,
// which is given clock, service and trust, is declared after them and so is destroyed before them.
// It is optional because the service must know the account before the client signs in, and both
// happen in the constructor's body.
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

// Without the way through the network, and with a service 20 ms away.
void sealedQueriesAtOnce(benchmark::State& state) {
    SignedInClient signedIn;
    signedIn.service.control({{"fault", "slow"}, {"ms", state.range(1)}, {"times", -1}});
    for (auto _ : state) {
        // The requests are started before the first one is awaited, so that they are under way
        // together. An iteration is therefore the whole batch: with 20 queries it is the time
        // until 20 answers are there, not the time of one.
        std::vector<Task<Json>> asking;
        for (int i = 0; i < state.range(0); ++i)
            asking.push_back(signedIn.client->api.request(QStringLiteral("user.info")));
        for (const Task<Json>& answer : asking)
            await(answer);
        // Otherwise the lines would pile up from iteration to iteration.
        signedIn.client->lines.clear();
    }
}
// Real time is taken because waiting for a slow service uses no processor time.
BENCHMARK(sealedQueriesAtOnce)
    ->ArgNames({"queries", "ms"})
    ->ArgsProduct({{1, 20}, {0, 20}})
    ->UseRealTime()
    ->Unit(benchmark::kMicrosecond);

// One curl process sends count + 1 requests in each iteration. They are sealed beforehand with the
// client's own key and token, and what counts is the time that curl itself reports, so neither its
// start nor the sealing is in the result.
void sealedQueryWithCurl(benchmark::State& state) {
    constexpr int count = 100;
    SignedInClient signedIn;
    signedIn.service.control({{"fault", "slow"}, {"ms", state.range(0)}, {"times", -1}});
    ServiceClient& client = *signedIn.client;
    const IdentityKey key = await(client.identity.ensureIdentityKey());
    const QString token = *await(client.identity.readSessionToken());
    const std::int64_t now = unixSeconds(signedIn.clock.now());
    writeFileDurably(client.folder + QStringLiteral("/root.pem"),
                     QByteArray::fromStdString(signedIn.service.rootCertificate()));
    for (auto _ : state) {
        // The service takes each nonce once. The first request also connects.
        QByteArray options;
        for (int i = 0; i <= count; ++i) {
            const QString body = client.folder + QStringLiteral("/body%1").arg(i);
            const Json query = {{"v", 2},     {"a", "user.info"}, {"p", Json::object()},
                                {"s", token}, {"t", now},         {"trace_id", "user.info-0123456789"}};
            QFile file(body);
            if (file.open(QIODevice::WriteOnly))
                file.write(jsonBytes(sealMessage(query, key.bytes, client.random.bytes(gcmNonceSize), now)));
            // Options after `next` begin afresh, which is why each block repeats the certificate
            // and the headers.
            options += QStringLiteral("silent\ncacert = %1/root.pem\nurl = %2/api/v3/client/query\n"
                                      "data-binary = @%3\noutput = /dev/null\n"
                                      "write-out = \"%{http_code} %{time_total}\\n\"\n"
                                      "header = \"Content-Type: application/json\"\n"
                                      "header = \"X-Device-ID: %4\"\nheader = \"X-Key-ID: %5\"\n"
                                      "header = \"X-Airport-ID: %6\"\nnext\n")
                           .arg(client.folder, client.origin, body, await(client.deviceId()), key.id,
                                client.airport.effectiveAirportId())
                           .toUtf8();
        }
        QProcess curl;
        curl.start(QStringLiteral("curl"), {QStringLiteral("--config"), QStringLiteral("-")});
        curl.write(options);
        // Curl reads its options up to the end of its input, so it would send nothing while this
        // channel stays open.
        curl.closeWriteChannel();
        curl.waitForFinished();
        const QList<QByteArray> times = curl.readAllStandardOutput().trimmed().split('\n');
        double seconds = 0;
        // A line holds the status and the seconds, such as `200 0.0213`. The first of the 101 is
        // left out because it includes connecting; the other 100 are averaged.
        for (const QByteArray& time : times.sliced(1))
            seconds += time.split(' ').last().toDouble();
        state.SetIterationTime(seconds / count);
    }
    // A last question through the client shows that the session still holds, and the service's
    // complaints tell whether it objected to what curl sent.
    if (client.ask("user.info")["u"]["email"] != "a@example.com" || !signedIn.service.complaints().empty())
        state.SkipWithError("the service has refused the requests");
}
BENCHMARK(sealedQueryWithCurl)
    ->ArgName("ms")
    ->Arg(0)
    ->Arg(20)
    ->UseManualTime()
    ->Iterations(5)
    ->Unit(benchmark::kMicrosecond);

} // namespace
