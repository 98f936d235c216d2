// What a request to the service costs, beside what curl needs for the same.
#include "api/direct_http_client.h"
#include "api/server_connector.h"
#include "base/random.h"
#include "standins/service/service.h"
#include "tests/support/async.h"

#include <QCoreApplication>
#include <QProcess>
#include <QTemporaryDir>
#include <benchmark/benchmark.h>

using namespace vossik;

namespace {

// The order of the members matters: each takes references to ones above it, and the trust and the
// URL need the service to be running already. Destruction goes the other way round, so the client
// and the pool go before the service.
struct Way {
    standin::Service service;
    const LogLine log = [](const QString&) {};
    SystemClock clock;
    SecureRandom random;
    SecureSocketContextProvider trust{log, QByteArray::fromStdString(service.rootCertificate())};
    CertificatePinning pinning{{}, {}, {}, log};
    ServerConnector connector{
        [](QString) -> Task<QStringList> { co_return QStringList(); }, trust, pinning, clock, random, log};
    // The lambda holds this, so a Way must stay where it was made; way() keeps it on the heap for
    // that.
    ConnectionPool pool{
        [this](QUrl url, RequestDeadline deadline) { return connector.connect(url, deadline); }, clock, log};
    DirectHttpClient client{pool, clock, log};
    const QUrl url{QString::fromStdString(service.origin()) + QStringLiteral("/api/v3/client/bootstrap")};
    const HttpHeaders headers{{QStringLiteral("X-Airport-ID"), QStringLiteral("AIRPORT_0123456789AB")}};
};

// Made at the first call, when main already has its application, and shared by the benchmarks, so
// the pool keeps its connections from one to the next.
Way& way() {
    static std::unique_ptr<Way> way;
    if (!way) {
        way = std::make_unique<Way>();
        qAddPostRoutine([] { way.reset(); }); // its sockets need the application
    }
    return *way;
}

void requestOverAKeptConnection(benchmark::State& state) {
    for (auto _ : state)
        if (await(way().client.send(HttpRequest::get(way().url, way().headers))).status != 200)
            state.SkipWithError("the service does not answer");
}
BENCHMARK(requestOverAKeptConnection)->UseRealTime()->Unit(benchmark::kMicrosecond);

void twentyRequestsAtOnce(benchmark::State& state) {
    for (auto _ : state) {
        // All twenty are started before the first is awaited, so they are under way together. One
        // iteration is the time for the whole batch; divide it by 20 to set it beside a single
        // request.
        std::vector<Task<HttpResponse>> sending;
        for (int i = 0; i < 20; ++i)
            sending.push_back(way().client.send(HttpRequest::get(way().url, way().headers)));
        for (const Task<HttpResponse>& task : sending)
            await(task);
    }
}
BENCHMARK(twentyRequestsAtOnce)->UseRealTime()->Unit(benchmark::kMicrosecond);

// curl tells the time of each request; the first one also connects.
void requestWithCurl(benchmark::State& state) {
    const QTemporaryDir folder;
    QFile root(folder.filePath(QStringLiteral("root.pem")));
    if (root.open(QIODevice::WriteOnly))
        root.write(QByteArray::fromStdString(way().service.rootCertificate()));
    // Closing writes out what is still buffered; curl would otherwise read an incomplete
    // certificate.
    root.close();
    constexpr int count = 500;
    QStringList arguments{QStringLiteral("--silent"),
                          QStringLiteral("--cacert"),
                          root.fileName(),
                          QStringLiteral("--write-out"),
                          QStringLiteral("%{time_total}\n"),
                          QStringLiteral("--header"),
                          QStringLiteral("X-Airport-ID: AIRPORT_0123456789AB")};
    // One more than count, 501 transfers, because the first is left out below. curl applies an
    // --output to a single URL, so each URL brings its own.
    for (int i = 0; i <= count; ++i)
        arguments += {QStringLiteral("--output"), QStringLiteral("/dev/null"), way().url.toString()};
    for (auto _ : state) {
        QProcess curl;
        curl.start(QStringLiteral("curl"), arguments);
        curl.waitForFinished();
        // Without trimming, the line break after the last time would give an empty extra piece.
        const QList<QByteArray> times = curl.readAllStandardOutput().trimmed().split('\n');
        double seconds = 0;
        for (const QByteArray& time : times.sliced(1))
            seconds += time.toDouble();
        // The mean of the 500 requests after the first: 0.25 s in all is reported as 500 µs. The
        // start of the curl process is not in it, as only curl's own times are added up.
        state.SetIterationTime(seconds / count);
    }
}
BENCHMARK(requestWithCurl)->UseManualTime()->Iterations(5)->Unit(benchmark::kMicrosecond);

} // namespace
