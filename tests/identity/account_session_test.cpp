/*
 * Checks what a session remembers of the signed-in account and when it lets go of it. The fixture
 * joins the session to a fake service, a fake clock and a real preferences file, so a test sets an
 * answer, starts requests, moves the time and looks at what is still held. A counter of
 * generations ties the parts together: a reset raises it, and work begun under the former number
 * is refused. The later tests cover the neighbours of the session: how an account is named, how
 * the device identifier lasts and what is told of the machine.
 */
#include "identity/account_session.h"

#include "foundation/failures.h"
#include "identity/account_identifier.h"
#include "identity/device_fingerprint.h"
#include "tests/identity/fake_key_service.h"
#include "tests/identity/fake_service_calls.h"
#include "tests/identity/test_installation.h"

#include <gmock/gmock.h>

namespace vossik {

using namespace std::chrono_literals;

// The session is declared last because it is built from the members above it, and so it is also
// destroyed before them. Preferences must be open before a test uses them, and pending work is
// settled while the members still exist.
struct AccountSessionTest : testing::Test {
    void SetUp() override { await(preferences.open()); }
    void TearDown() override { settle(); }

    QTemporaryDir folder;
    FakeClock clock;
    PreferencesStore preferences{folder.path() + QStringLiteral("/p.json"), [](const QString&) {}};
    SessionGeneration generation;
    FakeServiceCalls calls;
    int endedSteps = 0;
    AccountSession session{generation, calls, preferences, clock, [this] { ++endedSteps; }};
};

TEST_F(AccountSessionTest, SharesOneRequestAndKeepsTheAnswer) {
    calls.answers[QStringLiteral("user.info")] = {
        {"u", {{"id", 7}, {"email", "a@b.test"}, {"expired_at", 5}}}};
    // 99 differs from the generation of a new session, so the comparison below fails if the
    // observer is not called.
    std::uint64_t told = 99;
    const Subscription watch = session.observeUserInfo([&](std::uint64_t heard) { told = heard; });
    // Begun but not yet awaited, so the next call meets a request under way. Both get the answer,
    // and one call is sent.
    const Task<Json> another = session.userInfo();
    EXPECT_EQ(textOf(member(await(session.userInfo()), "email")), QStringLiteral("a@b.test"));
    EXPECT_EQ(textOf(member(await(another), "email")), QStringLiteral("a@b.test"));
    EXPECT_EQ(calls.sent.size(), 1);
    EXPECT_EQ(session.accountId(), QStringLiteral("7"));
    EXPECT_EQ(told, session.currentGeneration());

    // The answer grows stale after ten minutes, but the account it named stays known.
    clock.advance(600s);
    EXPECT_FALSE(session.cachedUserInfo());
    EXPECT_EQ(session.accountId(), QStringLiteral("7"));

    // The flat form, in which "u" counts traffic.
    calls.answers[QStringLiteral("user.info")] = {{"id", 8}, {"u", 1024}};
    // Here "u" is a number and not the user object, so the whole answer has to come back, not its
    // "u" member.
    EXPECT_EQ(await(session.userInfo()), calls.answers[QStringLiteral("user.info")]);
}

TEST_F(AccountSessionTest, ForgetsTheAccountThatGoes) {
    // This request is still open when the generation changes below. Its answer belongs to the
    // account that left, so awaiting it throws and nothing of it is cached.
    const Task<Json> late = session.userInfo();
    session.keep(QStringLiteral("user.sub"), {{"token", "t"}}, 300s);
    EXPECT_EQ(session.resetSessionGeneration(), 1);
    EXPECT_EQ(endedSteps, 1);
    EXPECT_FALSE(session.kept(QStringLiteral("user.sub")));
    EXPECT_THROW(await(late), SessionGenerationChanged);
    EXPECT_FALSE(session.cachedUserInfo());
    EXPECT_EQ(session.readLastValidated().trust, OfflineTrustState::absent);

    // The reset moved the generation from 0 to 1. An adoption that still carries 0 began before it
    // and is turned down.
    EXPECT_FALSE(session.adoptAccount(QStringLiteral("9"), 0));
    EXPECT_TRUE(session.adoptAccount(QStringLiteral("9"), 1));
}

TEST_F(AccountSessionTest, NamesTheAccountAsItsSignInDid) {
    const auto ask = [this] {
        await(session.userInfo());
        return session.accountId();
    };
    // The answer stays the same for the whole test and holds neither "7" nor "8", so those can
    // come from the adoptions alone. Without an adoption, the uuid names the account.
    calls.answers[QStringLiteral("user.info")] = {{"u", {{"uuid", "u-7"}, {"email", "a@b.test"}}}};
    EXPECT_EQ(ask(), QStringLiteral("u-7"));
    EXPECT_TRUE(session.adoptAccount(QStringLiteral("7"), session.currentGeneration()));
    EXPECT_EQ(ask(), QStringLiteral("7"));
    EXPECT_TRUE(session.adoptAccount(QStringLiteral("8"), session.currentGeneration()));
    EXPECT_EQ(ask(), QStringLiteral("8"));
}

TEST_F(AccountSessionTest, TrustsASessionForThreeDays) {
    await(session.noteValidation());
    // The limit is inclusive: exactly 72 hours still count, and one second more does not.
    clock.advance(72h);
    EXPECT_TRUE(session.isRecentlyValidated());
    clock.advance(1s);
    EXPECT_EQ(session.readLastValidated().trust, OfflineTrustState::expired);
    // The clock now stands almost 28 hours before the validation (72 h + 1 s - 100 h). A
    // validation that lies in the future gives no trust either, so turning the clock back does not
    // prolong a session.
    clock.setNow(clock.now() - 100h);
    EXPECT_EQ(session.readLastValidated().trust, OfflineTrustState::expired);
    // A value of the wrong type and a number beyond any usable time are told apart from an expired
    // validation.
    for (const Json& damaged : {Json("x"), Json(std::numeric_limits<std::int64_t>::max())}) {
        await(preferences.write(QStringLiteral("auth_last_validated_at"), damaged));
        EXPECT_EQ(session.readLastValidated().trust, OfflineTrustState::unreadable);
    }
}

// Candidates are tried in turn, and an unusable one is passed over: in the second case 0 and
// "None" name nobody, and " 5 " is trimmed to "5". Fractions and text with a line break are passed
// over as well. An identifier may have 512 characters; with 513 it is dropped, which leaves an
// empty result here.
TEST(AccountIdentifier, TakesTheFirstThatNamesAnAccount) {
    const struct {
        Json user;
        const char* id;
    } cases[] = {
        {{{"id", 12}, {"email", "a@b.test"}}, "12"},
        {{{"id", 0}, {"v2b_user_id", "None"}, {"uid", " 5 "}}, "5"},
        {{{"id", 1.5}, {"uuid", "a\nb"}, {"email", "a@b.test"}}, "a@b.test"},
        {{{"id", std::string(513, 'x')}}, ""},
        {{{"id", std::string(512, 'x')}}, nullptr},
        {Json(3), ""},
    };
    // A null id stands for the text of 512 characters, which is built here instead of in the
    // table.
    for (const auto& c : cases)
        EXPECT_EQ(accountIdOf(c.user).toStdString(), c.id ? c.id : std::string(512, 'x'));
    // The scope is taken from the trimmed identifier, so stray spaces do not split one account
    // into two.
    EXPECT_EQ(accountScopeOf(u" 12 "), accountScopeOf(u"12"));
    EXPECT_EQ(accountScopeOf(u"12").size(), 64);
}

TEST(InstallationIdentifier, OutlivesTheClientAndIsCleaned) {
    QTemporaryDir folder;
    FakeClock clock;
    FakeKeyService service(clock);
    const auto client = std::make_unique<TestInstallation>(folder.path(), clock, service);
    const QString made = await(client->device.get());
    EXPECT_EQ(made.size(), 64);
    // The line break imitates a damaged record. The next installation must recognise the same
    // identifier and also write the cleaned form back, which the last read shows.
    await(client->storage.write(storedNames::deviceId, made + u'\n'));
    TestInstallation next(folder.path(), clock, service, 2);
    EXPECT_EQ(await(next.device.get()), made);
    EXPECT_EQ(await(next.storage.read(storedNames::deviceId)), made);

    for (const QStringView uuid :
         {u"03000200-0400-0500-0006-000700080009", u"00020003-0004-0005-0006-000700080009",
          u"ffffffff-ffff-ffff-ffff-ffffffffffff", u"00000000000000000000000000000000"})
        EXPECT_TRUE(isPlaceholderHardwareUuid(uuid));
    // Empty or too short text is no placeholder, even if it consists of zeros.
    EXPECT_FALSE(isPlaceholderHardwareUuid(u"") || isPlaceholderHardwareUuid(u"0000"));
}

TEST(DeviceFingerprint, TellsWhatIsKnownOfTheMachine) {
    const auto machine = [] { return TestInstallation::machine(QStringLiteral("DESK")); };
    const auto windows = []() -> Task<MachineFacts> {
        co_return MachineFacts{.hostName = QStringLiteral("DESK"),
                               .operatingSystemVersion =
                                   QStringLiteral("\"Windows 10 Pro\" 10.0 (Build 22631)")};
    };
    // The platform reads this list through a reference, so the assignment further down changes
    // what the same device reports.
    std::vector<NetworkKind> kinds = {NetworkKind::ethernet, NetworkKind::vpn};
    const DeviceFingerprint::Platform platform = {[] { return QStringLiteral("id"); },
                                                  [] { return QSize(800, 600); }, [&] { return kinds; }};
    DeviceFingerprint device(windows, platform, [](const QString&) {});
    // The build number decides, not the product name: 22631 belongs to Windows 11 although the
    // text says Windows 10.
    EXPECT_EQ(await(device.getDeviceName()), QStringLiteral("Windows 11 DESK"));
    const Json members = await(device.fingerprintMembers());
    EXPECT_EQ(textOf(member(members, "device_os_version")), QStringLiteral("Windows 11 Pro Build 22631"));
    EXPECT_EQ(textOf(member(members, "screen_resolution")), QStringLiteral("800x600"));
    EXPECT_EQ(textOf(member(members, "device_hardware_id")), await(device.machineIds()).machineIdHash);
    // With both kinds present, the VPN is named before the ethernet below it.
    EXPECT_EQ(device.networkMembers(), Json({{"network_type", "vpn"}}));
    kinds = {};
    EXPECT_EQ(device.networkMembers(), Json({{"network_type", "none"}}));

    QStringList log;
    DeviceFingerprint silent(machine,
                             {[]() -> QString { throw StateError(QStringLiteral("x")); },
                              [] { return QSize(); }, [&] { return kinds; }},
                             [&](const QString& line) { log += line; });
    // A failing hardware source costs one member and a log line, not the whole fingerprint.
    EXPECT_FALSE(await(silent.fingerprintMembers()).contains("device_hardware_id"));
    EXPECT_EQ(log.first(), QStringLiteral("[DeviceFingerprint] Failed to get hardware ID: x"));
    EXPECT_EQ(await(silent.getDeviceName()), QStringLiteral("DESK"));
}

} // namespace vossik
