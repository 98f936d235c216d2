#include "api/airport_key_server.h"

#include "api/encrypted_http_client.h"

namespace vossik {

AirportKeyServer::AirportKeyServer(HttpClient& http, const AirportConfig& airport,
                                   std::function<void(const QString&)> noteFailure)
    : m_http(http)
    , m_airport(airport)
    , m_noteFailure(std::move(noteFailure)) {}

Task<KeyServer::Answer> AirportKeyServer::post(QString path, Headers headers, QByteArray body) {
    const std::optional<QString> origin = m_airport.serviceOrigin();
    if (!origin)
        throw StateError(QStringLiteral("V3 middleware unavailable"));
    HttpHeaders allHeaders = {{QStringLiteral("Content-Type"), QStringLiteral("application/json")}};
    allHeaders.append(HttpHeaders(headers.begin(), headers.end()));
    HttpResponse response =
        co_await m_http.send({.url = QUrl(*origin + path),
                              .method = QStringLiteral("POST"),
                              .headers = std::move(allHeaders),
                              .body = std::move(body),
                              // The body holds a secret that belongs to this address alone.
                              .followsRedirects = false});
    const std::optional<Json> answer = parseJson(response.body);
    const std::optional<std::int64_t> code = answer ? intOf(member(*answer, "code")) : std::nullopt;
    // The service has forgotten the key. It is asked for a new one next, and that answer tells more.
    const bool isForgotten = path.endsWith(u"/refresh") && (code == 2002 || refusesKey(code.value_or(0)));
    if (response.status != 200 || (code != 0 && !isForgotten))
        m_noteFailure(*origin);
    co_return Answer{response.status, std::move(response.body)};
}

} // namespace vossik
