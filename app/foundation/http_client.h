// What the client asks of servers over HTTP, and what they answer.
#pragma once

#include "base/async/task.h"
#include "base/json.h"
#include "foundation/failures.h"

#include <QUrl>
#include <chrono>
#include <map>

namespace vossik {

using HttpHeaders = QList<std::pair<QString, QString>>;

struct HttpRequest {
    static HttpRequest get(QUrl url, HttpHeaders headers = {});
    static HttpRequest postJson(QUrl url, const Json& body, HttpHeaders headers = {});

    QUrl url;
    QString method;
    // Sent in this order, behind those that every request has. One that stands there too takes its place.
    HttpHeaders headers;
    std::optional<QByteArray> body;
    std::chrono::milliseconds timeLimit{20'000}; // for all of it: the way there, redirects and the answer
    qsizetype largestAnswer = 10 * 1024 * 1024;  // in bytes
    bool followsRedirects = true;                // else the answer 3xx is given as it is
    bool isDirect = false; // over the client's own connections, whatever other way there is
    // When another way fails, its sender makes it anew and sends that directly.
    bool isMadeAnew = false;

    // A second time does no harm.
    bool isRepeatable() const;
};

struct HttpResponse {
    int status = 0;
    std::map<QString, QString> headers; // by their names in small letters
    QByteArray body;
    QUrl url; // that of the last redirect, else that of the request

    std::optional<QString> header(const QString& name) const;
    // The body with U+FFFD for what is no UTF-8.
    QString text() const { return QString::fromUtf8(body); }
};

// The body is longer than the request allows.
class HttpAnswerTooLarge : public FormatError {
public:
    HttpAnswerTooLarge(int status, QString message);
    QString typeName() const override { return QStringLiteral("HttpAnswerTooLarge"); }
    const int status;
};

class HttpClient {
public:
    virtual ~HttpClient() = default;

    // Any status is an answer. A GET, HEAD or OPTIONS may be sent again over a new connection. All else is
    // sent at most once, and fails with an HttpOutcomeUnknown when it went out and no answer came. Other
    // failures: an RhttpNetworkException or TlsError (no connection), a TimeoutError, a FormatError (no
    // proper HTTP), an ApiRealityRequestUncertain.
    virtual Task<HttpResponse> send(HttpRequest request) = 0;
};

} // namespace vossik
