/*
 * Takes a desktop sign-in by QR code from its first request to its confirmation, against answers
 * that the test lays down beforehand. setCode builds the answer to qr.init, init() turns it into
 * an operation, and pollQrStatus then asks about that operation through qr.status. Outcomes are
 * compared as message text, where "none" stands for a call that did not fail. The operation
 * carries state from one poll to the next, so the order of the polls within a test matters.
 */
#include "account/desktop_qr_login.h"

#include "tests/account/account_bench.h"
#include "tests/account/fake_sealed_query.h"

namespace vossik {

// What the service might answer, and the client must not believe.
struct DesktopQrLoginTest : AccountBench {
    DesktopQrLoginTest() { setCode("tolvenarx://confirm-desktop?sid=%1&airport=%2"); }

    // The link takes the fixture's own sid and secret, while givenSid and givenSecret go into the
    // separate fields. A test can so make the two disagree: with a givenSid of 31 letters, %1 in
    // the link still becomes the full 32.
    void setCode(const char* content, const QString& givenSid = sid, const QString& givenSecret = secret) {
        service.answers[QStringLiteral("qr.init")] = {
            {"sid", givenSid},
            {"channel_secret", givenSecret},
            {"qr_content", QString::fromLatin1(content)
                               .replace(QStringLiteral("%1"), sid)
                               .replace(QStringLiteral("%2"), client.airport.effectiveAirportId())
                               .replace(QStringLiteral("%3"), secret)}};
    }
    template <class T>
    static std::string failureOf(Task<T> task) {
        // Just QrLoginFailure becomes text. Another exception passes through and fails the test,
        // instead of being taken for an expected refusal.
        try {
            await(std::move(task));
        } catch (const QrLoginFailure& failure) {
            return failure.message().toStdString();
        }
        return "none";
    }
    Task<QrLoginOperation> init() { return login.initQrLogin(QStringLiteral("PC")); }

    // These are static because setCode uses them as default arguments, which a non-static member
    // cannot be.
    static inline const QString sid = QString(32, u'A');
    static inline const QString secret = QString(32, u'B');
    FakeSealedQuery service;
    IdentityActions actions{client.identity, client.records, service,       client.session,
                            client.airport,  clock,          client.random, logLine};
    DesktopQrLogin login{{.identity = client.identity,
                          .storage = client.records,
                          .actions = actions,
                          .service = service,
                          .session = client.session,
                          .airport = client.airport,
                          .clock = clock,
                          .random = client.random,
                          .isOnline = [] { return true; }}};
};

TEST_F(DesktopQrLoginTest, ShowsOnlyCodesThatLeadToThisConfirmation) {
    // The links differ from an accepted one in a single point: scheme, host, path, port, user,
    // fragment, a repeated sid, a foreign airport. The last two would give the secret away, once
    // by a parameter name in other letter case and once by its value under a harmless name.
    for (const char* content :
         {"https://confirm-desktop?sid=%1&airport=%2", "x://login?sid=%1&airport=%2",
          "x://confirm-desktop/a?sid=%1&airport=%2", "x://confirm-desktop:1?sid=%1&airport=%2",
          "x://u@confirm-desktop?sid=%1&airport=%2", "x://confirm-desktop?sid=%1&airport=%2#f",
          "x://confirm-desktop?sid=%1&sid=%1&airport=%2", "x://confirm-desktop?sid=%1&airport=B",
          "x://confirm-desktop?sid=%1&airport=%2&Channel_Secret=x",
          "x://confirm-desktop?sid=%1&airport=%2&a=%3"}) {
        setCode(content);
        EXPECT_EQ(failureOf(init()), "桌面二维码会话绑定无效") << content;
    }
    // Here the link is in order and the sid field is one letter short, so the complaint is about
    // the answer and not about the link.
    setCode("x://confirm-desktop?sid=%1&airport=%2", QString(31, u'A'));
    EXPECT_EQ(failureOf(init()), "桌面二维码初始化响应无效");
    // An additional parameter, even with a bare space in it, does not spoil the code.
    setCode("x://confirm-desktop?sid=%1&airport=%2&name=My PC");
    EXPECT_EQ(failureOf(init()), "none");
}

TEST_F(DesktopQrLoginTest, TakesOnlyWholeConfirmations) {
    const QrLoginOperation operation = await(init());
    const QString airport = client.airport.effectiveAirportId();
    // One operation goes through these answers in turn. An unknown status or a faulty confirmation
    // must therefore leave it usable, since the whole confirmation comes after them. The faulty
    // ones have a token of 63 characters, one in capitals, a foreign airport and no token, and the
    // last of these has a message of its own.
    const struct {
        Json answer;
        const char* failure;
    } cases[] = {
        {{{"status", " Pending "}}, "none"},
        {{{"status", "odd"}}, "未知的桌面登录状态: odd"},
        {{{"status", "confirmed"}, {"session_token", std::string(63, 'a')}, {"airport_id", airport}},
         "桌面登录确认与当前机场不匹配"},
        {{{"status", "confirmed"}, {"session_token", std::string(64, 'A')}, {"airport_id", airport}},
         "桌面登录确认与当前机场不匹配"},
        {{{"status", "confirmed"}, {"session_token", std::string(64, 'a')}, {"airport_id", "B"}},
         "桌面登录确认与当前机场不匹配"},
        {{{"status", "confirmed"}, {"airport_id", airport}}, "查询桌面登录状态失败，请稍后重试"},
        {{{"status", "confirmed"}, {"session_token", std::string(64, 'a')}, {"airport_id", airport}}, "none"},
        {{{"status", "not_found"}}, "none"},
        // That ended the code.
        {{{"status", "pending"}}, "桌面登录会话无效"},
    };
    for (const auto& c : cases) {
        service.answers[QStringLiteral("qr.status")] = c.answer;
        EXPECT_EQ(failureOf(login.pollQrStatus(operation)), c.failure) << c.answer;
    }
}

TEST_F(DesktopQrLoginTest, AsksOnAfterARefusedQuestion) {
    const QrLoginOperation operation = await(init());
    service.answers[QStringLiteral("qr.status")] = {{"status", "pending"}};
    for (const int code : {4090, 4100}) {
        service.refusal = code;
        EXPECT_NE(failureOf(login.pollQrStatus(operation)), "none");
        // This is a copy, because the next poll appends to requests and may move its elements.
        const Json refused = service.requests.back()["o"];
        // The fake refuses one request and then answers again, so this poll succeeds. It must
        // carry a new "o", not that of the refused question.
        EXPECT_EQ(failureOf(login.pollQrStatus(operation)), "none");
        EXPECT_NE(service.requests.back()["o"], refused);
    }
    EXPECT_EQ(await(init()).sid, operation.sid);
}

TEST_F(DesktopQrLoginTest, SignsItsQuestionsAsTheServiceChecksThem) {
    const QrLoginOperation operation = await(init());
    // The signature is compared with a fixed text, so the poll has to see the same time in each
    // run.
    clock.setNow(std::chrono::system_clock::time_point(std::chrono::seconds(1700000000)));
    service.answers[QStringLiteral("qr.status")] = {{"status", "pending"}};
    await(login.pollQrStatus(operation));
    EXPECT_EQ(textOf(member(service.requests.back()["p"], "sig")),
              QStringLiteral("300633facfbedd713182e887aca2facd9ee7f90338c5b613b53deee8c8c0ee59"));
}

} // namespace vossik
