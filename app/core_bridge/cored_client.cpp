#include "core_bridge/cored_client.h"

#include "base/async/flow.h"
#include "base/text.h"
#include "base/web_socket.h"
#include "foundation/crypto.h"

#include <QNetworkProxy>
#include <QNetworkReply>
#include <QPointer>

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr int mostReconnects = 5;
constexpr int mostPollFailures = 5;

const QByteArray trafficPath = "/api/v1/traffic";

TrafficSnapshot::Bytes readBytes(const Json& object, const char* uploaded, const char* downloaded) {
    return {asInt(member(object, uploaded)).value_or(0), asInt(member(object, downloaded)).value_or(0)};
}

} // namespace

TrafficSnapshot TrafficSnapshot::parse(QByteArrayView text) {
    const Json document = parseJsonOrThrow(text);
    if (!document.is_object())
        throw FormatError(QStringLiteral("TrafficSnapshot expected JSON object, got ") +
                          QString::fromLatin1(document.type_name()));
    TrafficSnapshot snapshot;
    if (const Json* const time = member(document, "snapshot_at_unix"); time && time->is_number())
        snapshot.snapshotAtUnix = time->get<double>();
    snapshot.total = readBytes(document, "total_upload_bytes", "total_download_bytes");
    if (const Json* const tags = member(document, "per_tag"); tags && tags->is_object())
        for (const auto& [tag, bytes] : tags->items())
            if (bytes.is_object())
                snapshot.perTag[QString::fromStdString(tag)] =
                    readBytes(bytes, "upload_bytes", "download_bytes");
    return snapshot;
}

CoredClient::CoredClient(RustFfiBindings& bindings, CoreCapabilities& capabilities, Clock& clock, LogLine log)
    : m_bindings(bindings)
    , m_capabilities(capabilities)
    , m_clock(clock)
    , m_log(std::move(log))
    , m_secret(qEnvironmentVariable(coreSecretVariable).toUtf8()) {
    // The system's proxy may be the core itself.
    m_network.setProxy(QNetworkProxy::NoProxy);
}

bool CoredClient::isEmbeddedSupported() {
    const auto tells = [](const Json* record) {
        return record && boolOf(member(*record, "embedded_supported")).value_or(false);
    };
    const std::optional<Json> capabilities = m_capabilities.cachedCapabilities();
    if (!capabilities)
        return false;
    if (tells(member(*capabilities, "cored")))
        return true;
    const std::optional<Json> status = m_capabilities.runtimeStatus();
    return status && tells(&*status);
}

void CoredClient::start() {
    if (!isEmbeddedSupported())
        throw CoredFailure::capabilityMissing();
    const auto takeUp = [this](int port, const char* how) {
        if (port < 0)
            return false;
        m_isStarted = true;
        m_port = port;
        log(QString::fromLatin1(how) + QStringLiteral(" on 127.0.0.1:") + QString::number(port));
        return true;
    };
    const auto runningPort = [this] {
        const int port = m_bindings.coredListeningPort();
        return port > 0 ? port : -1;
    };
    if (takeUp(runningPort(), "picked up existing daemon"))
        return;
    const int result = m_bindings.coredStart();
    const QString error = result < 0 ? m_bindings.lastError().value_or(QStringLiteral("(none)")) : QString();
    if (!takeUp(result, "started, listening") && !takeUp(runningPort(), "start lost race; existing daemon"))
        throw CoredFailure::notRunning(
            QStringLiteral("coredStart returned %1 (last error: %2)").arg(QString::number(result), error));
}

void CoredClient::stop() {
    if (!m_bindings.isLoaded() || !m_isStarted)
        return;
    log(QStringLiteral("stop -> ") + QString::number(m_bindings.coredStop()));
    m_isStarted = false;
    m_port = -1;
}

CoredClient::Headers CoredClient::signedHeaders(const QByteArray& path) const {
    if (m_secret.isEmpty())
        return {};
    const auto now = std::chrono::floor<std::chrono::seconds>(m_clock.now().time_since_epoch());
    const QByteArray seconds = QByteArray::number(qint64(now.count()));
    return {
        {"X-Cored-Timestamp", seconds},
        {"X-Cored-Auth", CryptoService::hmacSha256("v1\nGET\n" + path + '\n' + seconds, m_secret).toHex()}};
}

Task<TrafficSnapshot> CoredClient::fetchSnapshot() {
    if (!isEmbeddedSupported())
        throw CoredFailure::capabilityMissing();
    if (!m_isStarted)
        throw CoredFailure::notRunning(QStringLiteral("client not started; call start() first"));
    if (m_port < 1)
        throw CoredFailure::notRunning(QStringLiteral("listening port not set; call start() first"));

    QNetworkRequest request(QUrl(QStringLiteral("http://127.0.0.1:%1%2")
                                     .arg(QString::number(m_port), QString::fromLatin1(trafficPath))));
    request.setAttribute(QNetworkRequest::Http2AllowedAttribute, false);
    for (const auto& [name, value] : signedHeaders(trafficPath))
        request.setRawHeader(name, value);
    struct Answer {
        int status; // 0: there was none
        QNetworkReply::NetworkError error;
        QString errorText;
        QByteArray body;
    };
    Completer<Answer> answered;
    const Task<Answer> answering = answered.task();
    QNetworkReply* const reply = m_network.get(request);
    // Held by the reply alone, so that the wait ends with it.
    QObject::connect(reply, &QNetworkReply::finished, [answered = std::move(answered), reply] {
        answered.complete(Answer{reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt(),
                                 reply->error(), reply->errorString(),
                                 reply->isOpen() ? reply->readAll() : QByteArray()});
        reply->deleteLater();
    });
    // For the answer as a whole: a limit of the request itself starts again with every byte.
    const Timer limit = m_clock.after(3s, [reply = QPointer(reply)] {
        if (reply)
            reply->abort();
    });
    const Answer answer = co_await answering;

    if (answer.status != 0 && answer.status != 200)
        throw CoredFailure::http(QString::fromUtf8(answer.body), answer.status);
    if (answer.error == QNetworkReply::OperationCanceledError)
        throw CoredFailure::http(QStringLiteral("timeout: ") + answer.errorText);
    if (answer.error != QNetworkReply::NoError)
        throw CoredFailure::http(QStringLiteral("socket: ") + answer.errorText);
    try {
        co_return TrafficSnapshot::parse(answer.body);
    } catch (const Error& error) {
        throw CoredFailure::http(QStringLiteral("unexpected: ") + error.text());
    }
}

TrafficStream::TrafficStream(CoredClient& client, Observer observer) {
    run(client, std::move(observer));
}

// An observer may drop the stream inside its call, so nothing from here on touches a member.
ScopedTask TrafficStream::run(CoredClient& client, Observer observer) {
    co_await afterOthers();
    try {
        client.start();
    } catch (const CoredFailure&) {
        observer.failed(std::current_exception());
        co_return;
    }

    for (int attempts = 0; attempts <= mostReconnects;) {
        if (attempts > 0)
            co_await client.m_clock.sleep(std::chrono::seconds(1 << (attempts - 1)));
        const Pushes pushes = co_await receive(client, observer);
        if (pushes.trouble.isEmpty())
            break;
        client.log(pushes.trouble + QStringLiteral(" — scheduling reconnect"));
        attempts = pushes.hasSnapshot ? 1 : attempts + 1;
        if (attempts > mostReconnects)
            client.log(
                QStringLiteral(
                    "ws permafail after %1 attempts — falling back to polling for the rest of the stream")
                    .arg(attempts));
    }
    co_await poll(client, observer);
}

ScopedTaskOf<TrafficStream::Pushes> TrafficStream::receive(CoredClient& client, Observer observer) {
    Pushes pushes;
    bool isAttached = false;
    try {
        const QByteArray path = trafficPath + "/ws";
        WebSocket socket;
        const QUrl url(
            QStringLiteral("ws://127.0.0.1:%1%2").arg(client.m_port).arg(QString::fromLatin1(path)));
        if (!co_await waitAtMost(client.m_clock, socket.open(url, client.signedHeaders(path)), 10s))
            throw TimeoutError(QStringLiteral("the daemon does not answer"));
        isAttached = true;
        client.log(QStringLiteral("ws attached"));
        while (const std::optional<WebSocket::Message> message = co_await socket.receive()) {
            std::optional<TrafficSnapshot> snapshot;
            try {
                snapshot = TrafficSnapshot::parse(message->content);
            } catch (const Error& error) {
                client.log((message->isText ? QStringLiteral("ws decode error: ")
                                            : QStringLiteral("ws decode error (binary): ")) +
                           error.text());
            }
            if (snapshot) {
                pushes.hasSnapshot = true;
                observer.snapshot(*snapshot);
            }
        }
        if (socket.closeCode() == 1000)
            client.log(QStringLiteral(
                "ws closed gracefully (code=1000) — kernel-initiated shutdown; falling back to polling"));
        else
            pushes.trouble = QStringLiteral("ws closed by peer (code=%1)")
                                 .arg(socket.closeCode() ? QString::number(*socket.closeCode())
                                                         : QStringLiteral("(null/RST)"));
    } catch (const std::exception&) {
        pushes.trouble = (isAttached ? QStringLiteral("ws error: ") : QStringLiteral("ws attach failed: ")) +
                         errorText(std::current_exception());
    }
    co_return pushes;
}

ScopedTask TrafficStream::poll(CoredClient& client, Observer observer) {
    client.log(QStringLiteral("polling fallback active (1Hz)"));
    for (int failures = 0; failures < mostPollFailures;) {
        co_await client.m_clock.sleep(1s);
        std::optional<TrafficSnapshot> snapshot;
        std::exception_ptr failure;
        try {
            const Task<TrafficSnapshot> fetching = client.fetchSnapshot();
            fetching.ignoreFailure(); // the stream may end before it
            snapshot = co_await fetching;
        } catch (const std::exception&) {
            failure = std::current_exception();
        }
        if (snapshot) {
            failures = 0;
            observer.snapshot(*snapshot);
            continue;
        }
        ++failures;
        client.log(
            QStringLiteral("poll failure %1/%2: %3")
                .arg(QString::number(failures), QString::number(mostPollFailures), errorText(failure)));
        if (failures == mostPollFailures) {
            client.log(QStringLiteral("poll giving up after %1 failures — closing stream").arg(failures));
            observer.failed(failure);
        }
    }
}

} // namespace vossik
