// A service that gives rule packs, without any network.
#pragma once

#include "foundation/crypto.h"
#include "rule_subscriptions/routing_rules.h"
#include "tests/identity/fake_service_calls.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <QTemporaryDir>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace vossik {

inline QString digestOf(const QByteArray& bytes) {
    return CryptoService::sha256Text(bytes);
}

// Records each request, holds it if a test wants that, and then gives the one configured answer.
// The answer is read only after the hold, so a test can still change it while a request is under
// way.
class FakeBlobServer final : public HttpClient {
public:
    Task<HttpResponse> send(HttpRequest request) override {
        // Recorded before the first suspension, so a test can wait until a request has arrived
        // although its answer is held back.
        requests.push_back(request);
        if (wait)
            co_await *wait;
        co_await nextTurn();
        // Runs when the request is already out but not answered, which lets a test change the
        // session in between.
        if (onRequest)
            onRequest();
        // A body of exactly the allowed size passes; one byte more throws and is not cut short.
        if (answer.body.size() > request.largestAnswer)
            throw HttpAnswerTooLarge(answer.status, QStringLiteral("too large"));
        co_return answer;
    }

    // Looks at the latest request only, so at least one must have been sent. The name must match
    // in case too, and a header that was not sent gives an empty string.
    QString header(const char* name) const {
        for (const auto& [known, value] : requests.back().headers)
            if (known == QLatin1StringView(name))
                return value;
        return {};
    }

    std::vector<HttpRequest> requests;
    HttpResponse answer{.status = 200, .headers = {}, .body = {}, .url = {}};
    std::function<void()> onRequest; // before the answer
    // Stays set for later requests as well, which pass once the task is complete.
    std::optional<Task<>> wait;
};

// One signed-in client. Each `start()` is a start of the program on the same folder.
struct RulesClient {
    // The airport is entered first, so the rules start with a current airport.
    RulesClient() {
        enterAirport(QStringLiteral("AP1"));
        start();
    }
    ~RulesClient() {
        // Work still pending refers to members of this object, so it is settled before they are
        // destroyed.
        settle();
        if (testing::Test::HasFailure())
            printf("%s\n", lines.join(u'\n').toUtf8().constData());
    }

    void enterAirport(const QString& id, const QString& origin = QStringLiteral("https://api.test")) {
        AirportProfile profile;
        profile.airportId = id;
        airport.setCurrentAirportId(id);
        airport.acceptConfig(profile, origin);
    }
    void start(bool isLegacy = false) {
        // emplace() destroys the former rules object, so its pending work is settled first.
        // Folder, clock and fake services live on, which is what makes this a restart and not a
        // new client.
        settle();
        rules.emplace(RoutingRules::Services{.accountBound = accountBound,
                                             .calls = calls,
                                             .downloads = downloads,
                                             .geo = geo,
                                             .airport = airport,
                                             .session = session,
                                             .accessToken = accessToken,
                                             .isLegacy = isLegacy,
                                             .supportFolder = folder.path(),
                                             .clock = clock,
                                             .log = log});
    }

    // The service announces a pack with one domain and gives its bytes.
    void offer(const char* version, const char* domain) {
        // The digest is taken after the body is set, so the two agree until a test alters the
        // bytes. The manifest is replaced whole, so fields a test added are gone, but the answer's
        // status and any hold remain.
        RoutingRulesPack pack;
        pack.version = QString::fromLatin1(version);
        pack.proxyDomains = {QString::fromLatin1(domain)};
        http.answer.body = pack.encodeBinary();
        http.answer.headers = {{QStringLiteral("etag"), QStringLiteral("\"tag\"")}};
        calls.answers[QStringLiteral("user.routing_rules")] = {{"format", "rlrb-v1"},
                                                               {"url", "https://api.test/pack"},
                                                               {"sha256", digestOf(http.answer.body)},
                                                               {"version", version}};
    }
    // Gives a reference for editing; a later offer() overwrites such edits.
    Json& manifest() { return calls.answers[QStringLiteral("user.routing_rules")]; }

    // The pack's only proxied domain, or "none".
    static std::string domainOf(const std::optional<RoutingRulesPack>& pack) {
        return pack && !pack->proxyDomains.isEmpty() ? std::string(*pack->proxyDomains.begin()) : "none";
    }
    std::string refresh(bool isForced = true) { return domainOf(await(rules->refresh(isForced))); }
    int queries() const { return calls.count(QStringLiteral("user.routing_rules")); }
    qsizetype logged(const char* part) const { return lines.filter(QString::fromUtf8(part)).size(); }
    // Hidden files are listed too, so leftovers cannot go unnoticed.
    QStringList files() const { return QDir(folder.path()).entryList(QDir::Files | QDir::Hidden); }
    QString file(const char* name) const { return folder.filePath(QString::fromLatin1(name)); }

    FakeClock clock;
    QTemporaryDir folder;
    QStringList lines;
    const LogLine log = [this](const QString& line) { lines += line; };
    AirportConfig airport;
    SessionGeneration session;
    std::optional<QString> token = QStringLiteral("token");
    // Empty until a test sets it, like a core that has not reported yet. It is read at each call,
    // so a change takes effect without a restart.
    std::optional<Json> coreCapabilities;
    const std::function<Task<std::optional<QString>>()> accessToken = [this] { return given(token); };

    FakeServiceCalls calls;
    FakeBlobServer http;
    GeoCapability geo{[this] { return coreCapabilities; }, folder.filePath(QStringLiteral("rs.bin")), log};
    RuleBlobDownloads downloads{
        {.http = http,
         .airport = airport,
         .session = session,
         .deviceId = [] { return given(QStringLiteral("device")); },
         .keyId = [] { return given(QStringLiteral("key")); },
         .accessToken = accessToken,
         .serviceAddresses = [] { return QStringList(QStringLiteral("https://API.test/")); },
         .log = log}};
    AccountBoundList accountBound;
    // The last data member, so it is destroyed first, while the services it was given still exist.
    std::optional<RoutingRules> rules;

private:
    // The value is taken by copy so that it lives in the coroutine's own frame and cannot dangle.
    template <class T>
    static Task<T> given(T value) {
        co_return value;
    }
};

} // namespace vossik
