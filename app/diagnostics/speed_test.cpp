#include "diagnostics/speed_test.h"

#include "base/async/flow.h"
#include "base/error.h"

#include <QNetworkAccessManager>
#include <QNetworkProxy>
#include <QNetworkReply>

namespace vossik {

using namespace std::chrono_literals;

struct SpeedTest::Limits {
    int bytes; // that the first server is asked for
    std::chrono::milliseconds reading;
    std::chrono::milliseconds answer;
};

SpeedTest::SpeedTest(Services services)
    : m_services(std::move(services)) {}

ScopedTaskOf<SpeedTestResult> SpeedTest::run(SpeedTestMode mode, Texts texts) {
    const Limits limits = mode == SpeedTestMode::quick      ? Limits{8'000'000, 5s, 10s}
                          : mode == SpeedTestMode::standard ? Limits{18'000'000, 10s, 16s}
                                                            : Limits{40'000'000, 20s, 30s};
    const QStringList paths{QStringLiteral("/__down?bytes=%1").arg(limits.bytes),
                            QStringLiteral("/100mb.test"), QStringLiteral("/files/100Mb.dat")};
    QStringList failures;
    for (qsizetype i = 0; i < m_services.origins.size(); ++i) {
        const QUrl source = m_services.origins[i].resolved(QUrl(paths.value(i)));
        try {
            co_return co_await download(source, limits, texts);
        } catch (const Error& failure) {
            failures += source.host() + QStringLiteral(": ") + failure.text();
        }
    }
    throw Error(failures.join(QStringLiteral(" | ")));
}

ScopedTaskOf<SpeedTestResult> SpeedTest::download(QUrl source, Limits limits, Texts texts) {
    QNetworkAccessManager network;
    const std::optional<quint16> proxyPort = m_services.proxyPort();
    network.setProxy(proxyPort
                         ? QNetworkProxy(QNetworkProxy::HttpProxy, QStringLiteral("127.0.0.1"), *proxyPort)
                         : QNetworkProxy(QNetworkProxy::NoProxy));
    QNetworkRequest request(source);
    request.setSslConfiguration(co_await m_services.tls());
    request.setAttribute(QNetworkRequest::Http2AllowedAttribute, false);
    request.setRawHeader("User-Agent", "Mozilla/5.0 Tolvenar/2.1");
    request.setRawHeader("Accept", "*/*");

    const Completer<> sent, answered, ended;
    qint64 bytes = 0;
    const std::unique_ptr<QNetworkReply> reply(network.get(request));
    QObject::connect(reply.get(), &QNetworkReply::requestSent, [&sent] { sent.complete(); });
    QObject::connect(reply.get(), &QNetworkReply::metaDataChanged, [&answered] { answered.complete(); });
    QObject::connect(reply.get(), &QNetworkReply::finished, [&] {
        for (const Completer<>& step : {sent, answered, ended})
            step.complete();
    });
    if (!co_await waitAtMost(m_services.clock, sent.task(), 6s) ||
        !co_await waitAtMost(m_services.clock, answered.task(), limits.answer))
        throw TimeoutError(QStringLiteral("timeout"));
    const int status = reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
    if (status == 0)
        throw Error(reply->errorString());
    if (status != 200 && status != 206)
        throw Error(texts.refused(status));

    const std::chrono::nanoseconds start = m_services.clock.steady();
    const auto take = [&] { bytes += reply->readAll().size(); };
    QObject::connect(reply.get(), &QIODevice::readyRead, take);
    const bool hasEnded = co_await waitAtMost(m_services.clock, ended.task(), limits.reading);
    take();
    const std::chrono::duration<double> time = m_services.clock.steady() - start;
    if (bytes == 0 || time < 1ms)
        throw Error(texts.noData);
    if (hasEnded && reply->error() != QNetworkReply::NoError)
        throw Error(reply->errorString());
    co_return SpeedTestResult{source.host(), bytes, time.count()};
}

} // namespace vossik
