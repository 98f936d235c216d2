#include "api/core_api_transport.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/crypto.h"

namespace vossik {

namespace {

constexpr qsizetype largestBody = 16 * 1024 * 1024;
constexpr qsizetype largestEncodedBody = (largestBody + 2) / 3 * 4;

const std::uint8_t* in(const QByteArray& text) {
    return reinterpret_cast<const std::uint8_t*>(text.constData());
}

} // namespace

Task<bool> NativeApiTransport::verify(Json signedPayload) {
    if (!co_await m_bindings.initialize())
        co_return false;
    co_return co_await onWorker([path = m_bindings.libraryPath(), text = jsonBytes(signedPayload)] {
        const auto verify = CoreLibrary(path).find<std::int32_t(const std::uint8_t*, std::size_t)>(
            "vlk_api_transport_verify");
        return verify && verify(in(text), std::size_t(text.size())) == 1;
    });
}

Task<std::optional<CoreApiTransport::Answer>> NativeApiTransport::request(Json request, QByteArray body) {
    if (!co_await m_bindings.initialize())
        co_return std::nullopt;
    if (body.size() > largestBody)
        co_return Answer{.wasSurelyNotSent = true};
    co_return co_await onWorker([path = m_bindings.libraryPath(), request = std::move(request),
                                 body = std::move(body)]() mutable -> std::optional<Answer> {
        const CoreLibrary library(path);
        const auto send = library.find<char*(const std::uint8_t*, std::size_t)>("vlk_api_reality_request_v2");
        const auto release = library.find<void(char*)>("vlk_frs");
        if (!send || !release)
            return std::nullopt;
        request["body_base64"] = body.toBase64().toStdString();
        QByteArray text = jsonBytes(request);
        const std::optional<QByteArray> answer = takeBytes(send(in(text), std::size_t(text.size())), release);
        wipe(text);
        if (!answer)
            throw FormatError(QStringLiteral("API native result missing"));
        return readAnswer(*answer);
    });
}

CoreApiTransport::Answer NativeApiTransport::readAnswer(QByteArrayView text) {
    const Json answer = parseJsonOrThrow(text);
    if (const Json* const error = member(answer, "error"); error && error->is_object())
        return {.wasSurelyNotSent = boolOf(member(*error, "may_have_sent")) == false};

    const Json response = member(answer, "response") ? answer["response"] : Json();
    const Json* const encoded = member(response, "body_base64");
    if (!encoded || !encoded->is_string() ||
        encoded->get_ref<const std::string&>().size() > std::size_t(largestEncodedBody))
        throw FormatError(QStringLiteral("Invalid API response body"));
    const std::optional<QByteArray> body = decodeBase64(encoded->get_ref<const std::string&>());
    const std::optional<std::int64_t> status = intOf(member(response, "status"));
    const Json* const headers = member(response, "headers");
    if (!body || !status || !headers || !headers->is_object())
        throw FormatError(QStringLiteral("Invalid API response"));
    if (body->size() > largestBody)
        throw FormatError(QStringLiteral("API response body exceeds limit"));

    HttpResponse read{.status = static_cast<int>(*status), .body = *body};
    for (const auto& [name, value] : headers->items())
        read.headers[QString::fromStdString(name).toLower()] = textForm(value);
    return {.response = std::move(read)};
}

} // namespace vossik
