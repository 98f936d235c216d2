// A service that answers as its test tells, reached without any network.
#pragma once

#include "api/message_envelope.h"
#include "foundation/crypto.h"
#include "foundation/http_client.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <gtest/gtest.h>

namespace vossik {

inline QString text(const char* utf8) {
    return QString::fromUtf8(utf8);
}

inline HttpResponse page(int status, const QByteArray& body, const char* type = "application/json") {
    return {status, {{QStringLiteral("content-type"), text(type)}}, body, {}};
}

// Each request is recorded and first offered to interfere. If that gives nothing, the body is
// opened with the key named in X-Key-ID, handed to answer as plain JSON, and the reply is sealed
// with the same key. Message times come from the given clock, so client and service agree as long
// as they share it.
class FakeService final : public HttpClient {
public:
    explicit FakeService(Clock& clock)
        : m_clock(clock) {}

    // Comes first; what gives none is opened and goes to `answer`.
    std::function<std::optional<HttpResponse>(const HttpRequest&)> interfere = [](const HttpRequest&) {
        return std::nullopt;
    };
    // The result is sealed as it stands, so it needs the outer fields that good puts around the
    // data.
    std::function<Json(const Json& request)> answer = [](const Json&) { return good(Json::object()); };
    // A request that names another key, or none, makes the lookup in send throw.
    std::map<QString, QByteArray> keys = {{QStringLiteral("k1"), QByteArray(32, '1')},
                                          {QStringLiteral("k2"), QByteArray(32, '2')}};

    // Holds what interfere answered as well, whereas opened holds only messages that were
    // decrypted; the two can differ in length.
    std::vector<HttpRequest> requests;
    std::vector<Json> opened;

    static Json good(Json data) { return {{"v", 2}, {"c", 0}, {"m", ""}, {"d", std::move(data)}}; }

    // One entry for each request, in order and with repetitions, so retries and changes of host
    // can be read from it.
    QStringList hosts() const {
        QStringList hosts;
        for (const HttpRequest& request : requests)
            hosts += request.url.host();
        return hosts;
    }
    // Gives the first match, or an empty string if the header is missing.
    static QString header(const HttpRequest& request, const char* name) {
        for (const auto& [known, value] : request.headers)
            if (known.compare(QLatin1StringView(name), Qt::CaseInsensitive) == 0)
                return value;
        return {};
    }

    Task<HttpResponse> send(HttpRequest request) override {
        requests.push_back(request);
        // Lets the caller go on first, as a real network would, so that no test depends on an
        // answer being there at once.
        co_await nextTurn();
        if (std::optional<HttpResponse> response = interfere(request))
            co_return *response;
        // From here on the request needs a known key and a body; interfere has to answer those
        // without.
        const QByteArray key = keys.at(header(request, "X-Key-ID"));
        opened.push_back(
            parseJsonOrThrow(openMessage(parseJsonOrThrow(*request.body), key, unixSeconds(m_clock.now()))));
        const Json reply = answer(opened.back());
        co_return page(200, jsonBytes(sealMessage(reply, key, m_random.bytes(gcmNonceSize),
                                                  unixSeconds(m_clock.now()))));
    }

private:
    Clock& m_clock;
    // The fixed seed gives the same nonces in each run.
    SeededRandom m_random{7};
};

// The smallest document that a client accepts.
inline Json bootstrapDocument() {
    // Parsed anew for each call, so a test may change its copy. Values that the service does not
    // set stand as null instead of being left out.
    return parseJsonOrThrow(QByteArray(R"({"api_version":"v3","schema":"client-bootstrap@1",
"links":{"client_contract":"/api/v3/client/contract"},
"config":{"service_id":"AIRPORT_0123456789AB","service_name":"Demo","panel_type":null,"invite_domain":null,"dns_list":[],
"api_domains":["https://127.0.0.1:8443"],"bootstrap_domains":["https://127.0.0.1:8443"],
"features":{"enable_register":true,"enable_payment":true,"enable_invite":true,"enable_checkin":true,
 "enable_transfer":false,"email_verify":false,"send_verify":true,"recaptcha_enable":false,"cs_enabled":true,
 "max_devices":3,"recaptcha_site_key":null},
"branding":{"theme_version":1,"app_name":"Demo","button_style":"default","home_layout":"default",
 "primary_color":"#5B59C9","secondary_color":"#5B59C9","accent_color":"#5B59C9","gradient_start":"#5B59C9",
 "gradient_end":"#5B59C9","light_canvas_color":"#F5F5FA","light_surface_color":"#FFFFFF",
 "light_surface_raised_color":"#FFFFFF","light_border_color":"#DDDDE5","surface_color":"#15151C",
 "card_color":"#1E1E28","sidebar_color":"#15151C","text_primary_color":"#FFFFFF","text_secondary_color":"#A0A0B0",
 "success_color":"#2EB872","warning_color":"#E8A33D","error_color":"#E5484D","latency_low_color":"#2EB872",
 "latency_medium_color":"#E8A33D","latency_high_color":"#E5484D",
 "logo_url":null,"help_url":null,"terms_url":null,"privacy_url":null,"support_url":null,"website_url":null,
 "telegram_url":null},
"subscription":{"update_interval":3600,"formats":["clash","surge","singbox"],"auto_update":true},
"announcement":null}})"));
}

} // namespace vossik
