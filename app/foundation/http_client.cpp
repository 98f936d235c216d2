#include "foundation/http_client.h"

namespace vossik {

HttpRequest HttpRequest::get(QUrl url, HttpHeaders headers) {
    return {.url = std::move(url), .method = QStringLiteral("GET"), .headers = std::move(headers)};
}

HttpRequest HttpRequest::postJson(QUrl url, const Json& body, HttpHeaders headers) {
    headers.prepend({QStringLiteral("Content-Type"), QStringLiteral("application/json")});
    return {.url = std::move(url),
            .method = QStringLiteral("POST"),
            .headers = std::move(headers),
            .body = jsonBytes(body)};
}

bool HttpRequest::isRepeatable() const {
    return method == u"GET" || method == u"HEAD" || method == u"OPTIONS";
}

std::optional<QString> HttpResponse::header(const QString& name) const {
    const auto found = headers.find(name);
    return found == headers.end() ? std::nullopt : std::optional(found->second);
}

HttpAnswerTooLarge::HttpAnswerTooLarge(int status, QString message)
    : FormatError(std::move(message))
    , status(status) {}

} // namespace vossik
