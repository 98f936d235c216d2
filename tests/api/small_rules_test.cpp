/*
 * Tries small rules of the API layer one by one, mostly by walking a table of inputs with the
 * expected result beside each. The functions for proofs, texts, links and capabilities are called
 * directly with plain values. The key server alone needs a fake clock, a fake service and a
 * configured airport, and it reports through a callback that the test counts. The tests share no
 * state, so a row can be added without regard to the others.
 */
#include "api/airport_key_server.h"
#include "api/api_error_texts.h"
#include "api/geo_capabilities.h"
#include "api/request_proof.h"
#include "foundation/product_settings.h"
#include "tests/api/fake_service.h"

namespace vossik {

TEST(RequestProof, CoversTheDomainAndTheBordersOfItsFields) {
    const QByteArray key =
        QByteArray::fromHex("000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f");
    // The empty field and the non-ASCII letter are there on purpose: neither may be skipped or
    // change how the fields are told apart.
    const QStringList fields = {QStringLiteral("AP1"), QString(), QStringLiteral("é")};
    // Made with another implementation of the rule.
    EXPECT_EQ(requestProof(product::imageUploadDomain, fields, key),
              QStringLiteral("c2bf1147513c577dcc6e48333c11e97056659ffaeb5e08eb3df2a784cf54035c"));
    // Same fields and key as above, so the different proof comes from the domain alone.
    EXPECT_EQ(requestProof(product::imageDownloadDomain, fields, key),
              QStringLiteral("b67fbf549dbe5ba0c09bc3bc2ed6e8941c7b69f48bcaca7e099e7f745810617f"));
    // Joined without borders, "AP1", "", "é" and "AP", "1", "é" both read "AP1é". The proofs must
    // differ all the same, or text could move from one field to its neighbour unnoticed.
    EXPECT_NE(requestProof(product::imageUploadDomain,
                           {QStringLiteral("AP"), QStringLiteral("1"), QStringLiteral("é")}, key),
              QStringLiteral("c2bf1147513c577dcc6e48333c11e97056659ffaeb5e08eb3df2a784cf54035c"));
}

TEST(AirportKeyServer, TellsOfAddressesThatAnswerAsNoServiceDoes) {
    FakeClock clock;
    FakeService service(clock);
    AirportConfig airport;
    // The key server needs an address to post to; the configuration is accepted under the id the
    // airport already has.
    airport.acceptConfig({.airportId = airport.effectiveAirportId()}, QStringLiteral("https://a.example"));
    int failures = 0;
    AirportKeyServer server(service, airport, [&failures](const QString&) { ++failures; });
    // A refusal in well-formed JSON is still an answer of the service, so code 1001 counts no
    // failure. Code 2002 depends on the path: normal for a refresh, a failure for a registration.
    // A body that is not JSON counts, and so does status 502 even with code 0.
    const struct {
        const char* path;
        int status;
        const char* body;
        int failures;
    } cases[] = {{"/key/refresh", 200, R"({"code":0})", 0},
                 {"/key/refresh", 200, R"({"code":2002})", 0}, // the key is forgotten
                 {"/key/register", 200, R"({"code":2002})", 1},
                 {"/key/refresh", 200, R"({"code":1001})", 0},
                 {"/key/refresh", 200, "<html>", 1},
                 {"/key/refresh", 502, R"({"code":0})", 1}};
    for (const auto& c : cases) {
        service.interfere = [&c](const HttpRequest&) { return page(c.status, c.body); };
        failures = 0;
        // The answer is dropped, but post must not throw even for "<html>", as that would end the
        // test.
        await(server.post(text(c.path), {}, {}));
        EXPECT_EQ(failures, c.failures) << c.path << c.body;
    }
}

TEST(ApiErrorTexts, TellUsersWhatTheyCanDo) {
    const FailoverSummary none{};
    // All three candidates failed at name resolution, which is what turns the general lookup text
    // into the one that counts the entries.
    const FailoverSummary dns{.candidates = 3, .dnsFailures = 3, .failedAttempts = 3};
    // Some messages fit several rules and so fix their precedence: the invalid timestamp wins over
    // the warning about repeated submission, and the certificate wins over "timeout". A message
    // that fits no rule, as in the last row, shows the detail given by the caller.
    const struct {
        const char* message;
        const char* start;
        // Rows that leave this out are judged with an empty summary.
        FailoverSummary summary = {};
    } cases[] = {
        {"HTTP request may have been sent; its outcome is unknown", "请求结果尚未确认"},
        {"请求已处理,请勿重复提交: 请求时间戳无效", "登录失败：设备时间不正确"},
        {"timeout, CERTIFICATE_VERIFY_FAILED", "证书验证失败 — 通常由"},
        {"self signed certificate", "证书验证失败 — 已尝试 3 个入口", dns},
        {"unexpected eof", "中间件连接异常：TLS 握手失败"},
        {"Connection reset by peer", "中间件连接异常：连接被对端重置"},
        {"HTTP request timed out", "中间件连接异常：连接超时"},
        {"Failed host lookup: 'x'", "中间件连接异常：域名解析失败", none},
        {"Failed host lookup: 'x'", "中间件连接异常：3 个备用入口全部域名解析失败", dns},
        {"HTTP 403", "中间件连接异常：服务拒绝访问"},
        {"HTTP 502", "中间件连接异常：服务暂不可用"},
        {"refused by 127.0.0.1", "中间件连接异常：请求失败"},
        {"余额不足", "detail"},
    };
    for (const auto& [message, start, summary] : cases) {
        // The third argument is true here and brings the prefix that the next line expects; the
        // calls further down pass false.
        const QString shown =
            userFacingApiErrorText({}, summary, true, text(message), QStringLiteral("detail"));
        EXPECT_TRUE(shown.startsWith(QStringLiteral("错误: ") + text(start))) << shown.toStdString();
    }
    const auto limit = std::make_exception_ptr(DeviceLimitReached(QStringLiteral("x"), {}));
    EXPECT_EQ(userFacingApiErrorText(limit, {}, false, QStringLiteral("x"), {}),
              QStringLiteral("请求失败，请稍后重试"));
    // The message passed along is just "x", so the timeout text has to come from the exception.
    const auto late = std::make_exception_ptr(TimeoutError(QStringLiteral("HTTP request deadline expired")));
    EXPECT_TRUE(userFacingApiErrorText(late, {}, false, QStringLiteral("x"), {}).contains(text("连接超时")));
    EXPECT_EQ(userFacingApiErrorText({}, {}, false, {}, {}), QStringLiteral("操作失败，请稍后重试"));
    // Two local hosts come before the given gateway, which therefore gets number 3 and not 1.
    const QList<HostAlias> aliases = middlewareHostAliases({QStringLiteral("https://gateway.example")});
    ASSERT_EQ(aliases.size(), 3);
    EXPECT_EQ(aliases[2].alias, QStringLiteral("mw#3"));
    EXPECT_EQ(aliases[0].host + aliases[0].alias, QStringLiteral("127.0.0.1mw#1"));
    EXPECT_EQ(aliases[1].host + aliases[1].alias, QStringLiteral("localhostmw#2"));
}

TEST(DownloadLinks, LeadToTheServicesOwnDownloadsAlone) {
    // Host case and an explicit port 443 make no difference, and spaces or braces inside the path
    // are accepted. Another port, plain http, a user name, a longer host name, a trailing space or
    // a line break each refuse the link.
    const std::pair<const char*, bool> cases[] = {
        {"https://localhost/a.exe", true},
        {"https://LOCALHOST:443/a.exe", true},
        {"https://localhost/Client Setup {2}.exe", true},
        {"https://localhost:8443/a.exe", false},
        {"http://localhost/a.exe", false},
        {"https://u@localhost/a.exe", false},
        {"https://localhost/a.exe ", false},
        {"https://localhost.example/a", false},
        {"https://localhost/\na", false},
        {"", false},
    };
    for (const auto& [link, isAllowed] : cases)
        EXPECT_EQ(allowedDownloadUrl(text(link)).has_value(), isAllowed) << link;
}

TEST(GeoCapabilities, ComeFromTheCoreOrFromTheDataFile) {
    // Upper case on purpose: the records expect the hash in lower case.
    const QString hash(64, u'A');
    const auto core = [](Json site) { return Json{{"geo", {{"site", std::move(site)}}}}; };
    const Json withRegex = {
        {"geosite_sha256", hash.toLower()}, {"geosite_regex_v1", true}, {"regexp_v1", true}};
    Json withoutRegex = withRegex;
    withoutRegex["geosite_regex_v1"] = withoutRegex["regexp_v1"] = false;
    const struct {
        std::optional<Json> capabilities;
        std::optional<QString> file;
        Json record;
    } cases[] = {
        {core({{"loaded", true}, {"sha256", hash}, {"regex_v1", true}}), {}, withRegex},
        {core({{"loaded", true}, {"sha256", hash}}), hash, withoutRegex},
        {core({{"loaded", true}, {"sha256", hash.first(63)}}), hash, Json::object()},
        {core({{"deferred", true}, {"size_bytes", 5}}), hash, withRegex},
        {core({{"deferred", true}, {"size_bytes", 0}}), hash, Json::object()},
        {std::nullopt, hash, withRegex},
        {std::nullopt, std::nullopt, Json::object()},
    };
    for (const auto& [capabilities, file, record] : cases)
        EXPECT_EQ(currentGeoCaps(capabilities, file), record);
}

} // namespace vossik
