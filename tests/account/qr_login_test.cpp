#include "account/qr_login_flow.h"
#include "tests/account/live_client.h"

#include <gmock/gmock.h>

namespace vossik {

using namespace std::chrono_literals;

struct QrClient : LiveClient {
    using LiveClient::LiveClient;

    static Task<> nothing() { co_return; }

    std::function<void()> whenSessionIsStored = [] {};

    DesktopQrLogin codes{{.identity = identity,
                          .storage = records,
                          .actions = actions,
                          .service = sealed,
                          .session = generation,
                          .airport = airport,
                          .clock = clock,
                          .random = random,
                          .isOnline = [] { return true; }}};
    QrLoginFlow flow{{.codes = codes,
                      .actions = actions,
                      .auth = auth,
                      .identity = identity,
                      .session = session,
                      .devices = devices,
                      .generation = generation,
                      .airport = airport,
                      .clock = clock,
                      .clearSubscriptionCaches =
                          [this] {
                              whenSessionIsStored();
                              return nothing();
                          },
                      .refreshAirportConfig = nothing,
                      .log = log}};
};

struct QrLoginTest : LiveTest {
    std::unique_ptr<QrClient> open() {
        auto client = std::make_unique<QrClient>(folder.path(), clock, service, trust);
        client->start();
        client->flow.begin([this] { ++signedIn; });
        client->waitUntilQuiet();
        return client;
    }
    void pass(QrClient& client, std::chrono::seconds time = 2s) {
        clock.advance(time);
        client.waitUntilQuiet();
    }
    // As another address of the service brings it.
    static void replaceConfiguration(QrClient& client) {
        AirportProfile profile = *client.airport.current();
        profile.airportName += QStringLiteral(" 2");
        client.airport.acceptConfig(profile, client.origin);
    }
    static std::string failureOf(const QrClient& client) {
        return client.flow.state().failure ? errorText(client.flow.state().failure).toStdString() : "none";
    }
    int sessions() { return service.control({{"report", true}}).at("state").at("sessions").size(); }

    int signedIn = 0;
};

TEST_F(QrLoginTest, SignsInOnceThePhoneHasConfirmed) {
    auto client = open();
    const QString code = client->flow.state().content;
    EXPECT_TRUE(code.startsWith(u"tolvenarx://confirm-desktop?"));
    EXPECT_EQ(client->flow.state().remainingSeconds, 180);
    pass(*client);
    EXPECT_EQ(client->flow.state().remainingSeconds, 178);

    // The same code is good after a restart.
    client = open();
    EXPECT_EQ(client->flow.state().content, code);
    pass(*client);
    EXPECT_EQ(failureOf(*client), "none");
    service.control({{"event", "confirm_qr"}});
    service.control({{"fault", "lost"}, {"for", "qr.status"}});
    pass(*client);
    EXPECT_EQ(signedIn, 0);
    pass(*client);
    EXPECT_EQ(signedIn, 1);
    EXPECT_TRUE(await(client->identity.readSessionToken()));
    EXPECT_EQ(client->devices.currentUserId(), client->session.accountId());
    EXPECT_EQ(sessions(), 1);
}

TEST_F(QrLoginTest, TakesACancelledLoginBack) {
    for (const bool isSessionStored : {false, true}) {
        const auto client = open();
        const auto cancel = [&] { client->flow.cancel(); };
        const Subscription watch = client->flow.observe([&](const QrLoginState& state) {
            if (state.isConfirming && !isSessionStored)
                cancel();
        });
        if (isSessionStored)
            client->whenSessionIsStored = cancel;
        service.control({{"event", "confirm_qr"}});
        clock.advance(2s);
        client->waitUntilQuiet();
        EXPECT_EQ(sessions(), 0);
        EXPECT_FALSE(await(client->identity.readSessionToken()));
    }
    EXPECT_EQ(signedIn, 0);
}

TEST_F(QrLoginTest, SaysThatTheAirportHasChanged) {
    const auto client = open();
    client->airport.setCurrentAirportId(QStringLiteral("AIRPORT_00000000000A"));
    pass(*client);
    EXPECT_EQ(failureOf(*client), "二维码所属设备、机场或登录代际已变化，请重新生成");
    client->airport.setCurrentAirportId({});
    client->flow.generate();
    client->waitUntilQuiet();
    EXPECT_FALSE(client->flow.state().content.isEmpty());
}

TEST_F(QrLoginTest, KeepsAnExpiredCodeOnDisplay) {
    const auto client = open();
    const QString code = client->flow.state().content;
    pass(*client, 180s);
    EXPECT_EQ(client->flow.state().content, code);
    EXPECT_EQ(client->flow.state().remainingSeconds, 0);
    EXPECT_EQ(client->flow.state().outcome, DesktopQrLoginStatusKind::expired);
    client->flow.generate();
    client->waitUntilQuiet();
    EXPECT_NE(client->flow.state().content, code);
}

TEST_F(QrLoginTest, RecoversFromARefusedKeyOncePerPanel) {
    const auto client = open();
    const QString code = client->flow.state().content;
    const auto refuseKey = [&](int code) {
        service.control({{"fault", "plain_error"}, {"code", code}, {"message", "x"}, {"for", "qr.status"}});
        pass(*client);
    };
    refuseKey(1001);
    EXPECT_EQ(failureOf(*client), "none");
    EXPECT_FALSE(client->flow.state().content.isEmpty());
    refuseKey(1005);
    EXPECT_EQ(failureOf(*client), "设备密钥已重新验证，请重新生成二维码");
}

TEST_F(QrLoginTest, GoesOnAskingAfterAFailure) {
    service.control({{"fault", "status"}, {"status", 503}, {"for", "qr.status"}});
    const auto client = open();
    EXPECT_EQ(failureOf(*client), "查询桌面登录状态失败，服务暂时不可用，请稍后重试");
    pass(*client);
    EXPECT_EQ(failureOf(*client), "none");

    const auto expectEnd = [&] {
        pass(*client);
        EXPECT_EQ(failureOf(*client), "二维码所属设备、机场或登录代际已变化，请重新生成");
    };
    client->generation.advance();
    expectEnd();
    client->flow.generate();
    client->waitUntilQuiet();
    replaceConfiguration(*client);
    pass(*client);
    EXPECT_EQ(failureOf(*client), "none");
    client->whenSessionIsStored = [&] { replaceConfiguration(*client); };
    service.control({{"event", "confirm_qr"}});
    pass(*client);
    EXPECT_EQ(signedIn, 1);
    EXPECT_EQ(sessions(), 1);
}

} // namespace vossik
