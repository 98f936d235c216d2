/*
 * Checks the download of rule packs: the address and headers of a request, the refusal of anything
 * but the announced pack, and the tie to the session that asked. The helper turns each outcome
 * into a text, so a test names the failure it expects by its message. The fixture's answer is the
 * fake server's own, and changing it shapes the next reply. Its body is a copy of the offered
 * bytes, so the expected digest stays that of the intact pack.
 */
#include "tests/rule_subscriptions/fake_rule_service.h"

namespace vossik {

namespace {

class RuleBlobDownloadsTest : public testing::Test {
protected:
    QString download(const QString& version = QStringLiteral("7")) {
        try {
            await(
                client.downloads.routingRulesBlobRequest(QStringLiteral("AP1"), {}, digestOf(body), version));
            return QStringLiteral("a pack");
        } catch (const Error& error) {
            return error.message();
        }
    }

    RulesClient client;
    HttpResponse& answer = client.http.answer;
    // Must be declared after client and answer, because its initializer uses both.
    const QByteArray body = [this] {
        client.offer("7", "a.example");
        return answer.body;
    }();
};

} // namespace

TEST_F(RuleBlobDownloadsTest, AskAsTheSignedInDeviceAtTheAirportsOwnAddress) {
    EXPECT_EQ(download(), QStringLiteral("a pack"));
    // The file name is the version and the first 16 characters of the digest, so another pack has
    // another address.
    EXPECT_EQ(client.http.requests.back().url.toString(),
              QStringLiteral("https://api.test/api/v3/client/rules/routing/AP1/7.%1.rlrb")
                  .arg(digestOf(body).first(16)));
    EXPECT_EQ(client.http.header("Authorization"), QStringLiteral("Bearer token"));
    EXPECT_FALSE(client.http.requests.back().followsRedirects);
}

TEST_F(RuleBlobDownloadsTest, NeverGiveWhatIsNotTheAnnouncedPack) {
    answer.headers[QStringLiteral("x-rlrb-sha256")] = QString(64, u'0');
    EXPECT_EQ(download(), QStringLiteral("V3 rule blob response digest mismatch"));
    // The wrong header from above is still set, yet the message is about the body, so the body's
    // digest is compared first.
    answer.body.back() ^= 1;
    EXPECT_EQ(download(), QStringLiteral("V3 rule blob digest mismatch"));
    // One byte more than 4 MiB (4 * 1024 * 1024 = 4,194,304).
    answer.body = QByteArray(4'194'305, 'x');
    EXPECT_EQ(download(), QStringLiteral("V3 rule blob exceeds size limit"));
    // The body is right and the wrong header is gone, so the status alone decides: a redirect is a
    // failure.
    answer = {.status = 302, .headers = {}, .body = body, .url = {}};
    EXPECT_EQ(download(), QStringLiteral("V3 rule blob fetch failed"));
    answer.status = 304;
    EXPECT_EQ(download(), QStringLiteral("304 not modified — caller should reuse cache"));
}

TEST_F(RuleBlobDownloadsTest, BelongToWhoAskedForThem) {
    // The session changes after the request has gone out, so even a correct answer is refused.
    client.http.onRequest = [this] { client.session.advance(); };
    EXPECT_EQ(download(), QStringLiteral("V3 blob request scope superseded"));
    client.http.onRequest = {};
    client.http.requests.clear();
    // The token stays absent to the end of the test. The later messages still name the version and
    // the origin, so those are checked before the token.
    client.token.reset();
    EXPECT_EQ(download(), QStringLiteral("V3 blob request scope superseded"));
    EXPECT_EQ(download(QStringLiteral("7/../8")), QStringLiteral("invalid V3 routing blob identity"));
    // An origin must be a bare one: with a path there is no address to ask.
    client.enterAirport(QStringLiteral("AP1"), QStringLiteral("https://api.test/path"));
    EXPECT_EQ(download(), QStringLiteral("V3 blob origin unavailable"));
    EXPECT_THAT(client.http.requests, testing::IsEmpty());
}

TEST_F(RuleBlobDownloadsTest, SendTheTokenToTheServicesOwnHostsAlone) {
    // The third host merely begins with the service's name. In the fourth, the text before the @
    // is user information, and the real host follows it.
    const struct {
        const char* address;
        bool hasToken;
    } cases[] = {{"https://api.test/pack", true},
                 {"http://api.test/pack", false},
                 {"https://api.test.evil.example/pack", false},
                 {"https://api.test@evil.example/pack", false}};
    for (const auto& [address, hasToken] : cases) {
        // Cleared so that the count below belongs to this address alone.
        client.lines.clear();
        // The request goes out in all four cases; only the token is left off, with one log line to
        // tell of it.
        await(client.downloads.fetchRoutingRulesBinaryBody(QString::fromLatin1(address), {}));
        EXPECT_EQ(!client.http.header("Authorization").isEmpty(), hasToken) << address;
        EXPECT_EQ(client.logged("not in middleware allowlist; bearer suppressed"), hasToken ? 0 : 1)
            << address;
    }
}

} // namespace vossik
