#include "account/quick_login_link.h"
#include "base/files.h"
#include "tests/account/live_client.h"

#include <QDirIterator>
#include <gmock/gmock.h>

namespace vossik {

using namespace std::chrono_literals;

struct SignInTest : LiveTest {
    nlohmann::json state() { return service.control({{"report", true}}).at("state"); }
    int openSessions() {
        int count = 0;
        const nlohmann::json now = state();
        for (const auto& [token, session] : now.at("sessions").items())
            count += session.at("state") == "open";
        return count;
    }
    void lose(const char* action) { service.control({{"fault", "lost"}, {"for", action}}); }

    static Task<> signInFirst(LiveClient& client) {
        co_await client.airportService.ensureConfig();
        co_await client.devices.initialize();
        if (co_await client.identity.readSessionToken())
            co_await client.session.userInfo();
        else
            co_await client.auth.login(QStringLiteral("first@example.com"), QStringLiteral("pass word 1"));
        const RegistrationResult registration =
            co_await client.devices.registerDevice(client.session.accountId());
        EXPECT_TRUE(registration.isOk) << registration.message.toStdString();
    }
};

TEST_F(SignInTest, StaysSignedInUntilTheUserLeaves) {
    auto client = start();
    login(*client);
    const QString account = client->session.accountId();
    EXPECT_TRUE(client->session.capabilities().value("change_pwd", false));
    EXPECT_TRUE(await(client->devices.registerDevice(account)).isOk);
    await(client->session.userInfo());

    client = std::make_unique<LiveClient>(folder.path(), clock, service, trust);
    client->http.isOffline = true;
    EXPECT_TRUE(client->start());
    EXPECT_TRUE(await(client->identity.readSessionToken()));
    EXPECT_TRUE(client->session.isRecentlyValidated());

    client = start();
    EXPECT_EQ(textOf(member(await(client->session.userInfo()), "email")),
              QStringLiteral("first@example.com"));
    EXPECT_EQ(client->devices.currentUserId(), account);

    await(client->auth.logout());
    await(client->devices.unregister());
    EXPECT_FALSE(await(client->identity.readSessionToken()));
    EXPECT_EQ(openSessions(), 0);
    EXPECT_FALSE(client->session.isRecentlyValidated());
    login(*client, QStringLiteral("second@example.com"));
    EXPECT_NE(await(client->identity.readAccountOwner()), account);
}

// By a link and by the form, say.
TEST_F(SignInTest, OfTwoAtOnceTheFirstStands) {
    const auto client = start();
    const QString password = QStringLiteral("pass word 1");
    const Task<Json> first = client->auth.login(QStringLiteral("first@example.com"), password);
    const Task<Json> second = client->auth.login(QStringLiteral("second@example.com"), password);
    await(first);
    EXPECT_THROW(await(second), SessionGenerationChanged);
    EXPECT_EQ(await(client->identity.readAccountOwner()), client->session.accountId());
    EXPECT_EQ(openSessions(), 1);
}

TEST_F(SignInTest, LeavesNoSecretInTheClear) {
    const auto client = start();
    await(signInFirst(*client));
    QByteArray all = client->lines.join(u'\n').toUtf8();
    for (QDirIterator file(folder.path(), QDir::Files, QDirIterator::Subdirectories); file.hasNext();)
        all += readFile(file.next());
    ASSERT_GT(all.size(), 1000);

    std::vector<std::string> secrets = {"pass word 1"};
    const nlohmann::json known = state();
    for (const char* part : {"sessions", "credentials"})
        for (const auto& [secret, owner] : known.at(part).items())
            secrets.push_back(secret);
    for (const auto& [device, keys] : known.at("keys").items())
        for (const auto& [id, key] : keys.items())
            secrets.push_back(key.at("key"));
    EXPECT_GT(secrets.size(), 3);
    for (const std::string& secret : secrets)
        EXPECT_FALSE(all.contains(secret.c_str())) << secret;
}

TEST_F(SignInTest, OpensOneSessionHoweverOftenAnAnswerIsLost) {
    const auto client = start();
    const QString account = QStringLiteral("first@example.com");
    lose("auth.login");
    EXPECT_ANY_THROW(login(*client));
    login(*client);
    EXPECT_EQ(openSessions(), 1);

    await(client->auth.logout());
    lose("auth.login");
    EXPECT_ANY_THROW(login(*client));
    // Other input is another operation, and the service says what is wrong with it.
    try {
        await(client->auth.login(account, QStringLiteral("wrong")));
        ADD_FAILURE();
    } catch (const EncryptedHttpException& error) {
        EXPECT_EQ(error.code(), 2002);
    }
    login(*client);
}

TEST_F(SignInTest, TellsTheServiceLaterThatTheUserLeft) {
    const auto client = start();
    for (const bool isKeyExpired : {false, true}) {
        SCOPED_TRACE(isKeyExpired);
        login(*client);
        client->http.isOffline = true;
        const auto now = clock.now();
        if (isKeyExpired)
            clock.setNow(now + std::chrono::days(400));
        EXPECT_ANY_THROW(await(client->auth.logout()));
        clock.setNow(now);
        EXPECT_FALSE(await(client->identity.readSessionToken()));
        EXPECT_FALSE(await(client->identity.readSessionBundle())->refreshCredential);
        EXPECT_EQ(openSessions(), 1);

        client->http.isOffline = false;
        service.control({{"event", "forget_keys"}});
        login(*client, QStringLiteral("second@example.com"));
        EXPECT_EQ(openSessions(), 1);
        await(client->auth.logout());
    }
}

// Signing in is worth more than the end of a former session.
TEST_F(SignInTest, SignsInAlthoughTheFormerSessionCannotBeEnded) {
    const auto client = start();
    login(*client);
    service.control({{"fault", "status"}, {"status", 500}, {"for", "auth.logout"}, {"times", -1}});
    EXPECT_ANY_THROW(await(client->auth.logout()));
    EXPECT_ANY_THROW(login(*client)) << "it may pass";
    login(*client);
}

// The service repeats its answer to an operation that it has settled.
TEST_F(SignInTest, AsksAnewAfterARefusalThatIsSettled) {
    const auto client = start();
    service.control({{"fault", "business"}, {"code", 4290}, {"message", "later"}, {"for", "auth.login"}});
    EXPECT_THROW(login(*client), EncryptedHttpException);
    EXPECT_FALSE(await(client->records.readScopedIdentityEntry(IdentitySlot::authOperations,
                                                               await(client->identity.deviceScope()))));
}

TEST_F(SignInTest, GetsANewKeyWhenTheServiceForgotIt) {
    const auto client = start();
    await(client->identity.ensureIdentityKey());
    service.control({{"event", "forget_keys"}});
    login(*client);
    service.control({{"event", "forget_keys"}});
    EXPECT_TRUE(await(client->session.userInfo()).contains("email"));
}

TEST_F(SignInTest, SendsACodeWhateverIsLeftOfAFormerSignIn) {
    auto client = start();
    lose("auth.login");
    EXPECT_ANY_THROW(login(*client));
    service.control({{"event", "forget_keys"}});
    await(client->auth.sendVerifyCode(QStringLiteral("first@example.com")));
    EXPECT_EQ(state().at("mail_codes").size(), 1);

    // From another computer, where no key opens it
    await(client->preferences.write(QStringLiteral("secure_security_client_identity_key_bundle"),
                                    QStringLiteral("ENCv3:AAAA")));
    client.reset();
    client = start();
    await(client->auth.sendVerifyCode(QStringLiteral("second@example.com")));
    EXPECT_EQ(state().at("mail_codes").size(), 2);
}

TEST_F(SignInTest, GoesOnAfterBeingKilledAtAnyMoment) {
    const QString file = QStringLiteral("/preferences.json");
    std::vector<QByteArray> moments = {"{}"};
    {
        LiveClient client(folder.path(), clock, service, trust);
        const Task<> signingIn = signInFirst(client);
        runUntil([&] {
            if (QFile::exists(folder.path() + file))
                if (const QByteArray now = readFile(folder.path() + file); now != moments.back())
                    moments.push_back(now);
            return signingIn.isFinished();
        });
        await(signingIn);
    }
    EXPECT_GT(moments.size(), 15);
    struct NextStart {
        QTemporaryDir folder;
        std::unique_ptr<LiveClient> client;
        std::optional<Task<>> signingIn;
    };
    std::vector<NextStart> starts(moments.size());
    for (std::size_t i = 0; i < moments.size(); ++i) {
        writeFileDurably(starts[i].folder.path() + file, moments[i]);
        starts[i].client = std::make_unique<LiveClient>(starts[i].folder.path(), clock, service, trust);
        starts[i].signingIn = signInFirst(*starts[i].client);
    }
    for (NextStart& start : starts) {
        await(*start.signingIn);
        EXPECT_TRUE(await(start.client->identity.readSessionToken()));
    }
    EXPECT_EQ(state().at("accounts").at("first@example.com").at("devices").size(), 1);
}

TEST_F(SignInTest, TakesLinksOfThisAirportAlone) {
    const auto client = start();
    const std::string text = service.control({{"event", "login_link"}}).at("link");
    const QuickLoginLink link = *QuickLoginLink::parse(QString::fromStdString(text));
    EXPECT_THROW(await(client->auth.tokenLogin(link.token, QStringLiteral("AIRPORT_00000000000F"))),
                 StateError);
    const Json user = await(client->auth.tokenLogin(link.token, link.airportId));
    EXPECT_EQ(textOf(member(user, "email")), QStringLiteral("first@example.com"));
    EXPECT_FALSE(client->lines.join(u'\n').contains(link.token));
}

TEST(QuickLoginLink, ReadsWhatALinkAsksFor) {
    using Kind = QuickLoginKind;
    const struct {
        const char* link;
        std::optional<Kind> kind;
    } cases[] = {
        {"tolvenarx://login?airport=A&token=t&code=c", Kind::tokenLogin},
        {"TOLVENARX:///Login/?airport=A&token=t", Kind::tokenLogin},
        {"tolvenarx://confirm-desktop?airport=A&sid=s&name=My%20PC", Kind::desktopConfirm},
        {"https://login?airport=A&token=t", {}},
        {"tolvenarx://other?airport=A&token=t", {}},
    };
    for (const auto& c : cases) {
        const auto link = QuickLoginLink::parse(QString::fromUtf8(c.link));
        EXPECT_EQ(link ? std::optional(link->kind) : std::nullopt, c.kind) << c.link;
    }
    for (const char* broken : {"tolvenarx://login?airport=A", "tolvenarx://login?token=t&airport=%20",
                               "tolvenarx://confirm-desktop?airport=A&token=t"})
        EXPECT_THROW(QuickLoginLink::parse(QString::fromLatin1(broken)), FormatError) << broken;
}

} // namespace vossik
