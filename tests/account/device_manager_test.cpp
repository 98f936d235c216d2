/*
 * Follows a device through registration, heartbeats, kicks and removal, and checks what remains in
 * memory and in storage after each outcome. Most tests set answers or failures in calls under the
 * name of an action, then move the virtual clock and count the requests that went out. What the
 * manager reports outwards gathers in told. Two further tests reach beyond the manager: one reads
 * the account overview, which shares its device list, and one runs a whole client against a live
 * service while one of its addresses dies.
 */
#include "account/account_overview.h"
#include "account/device_manager.h"

#include "api/api_http_client.h"
#include "api/api_reality_service.h"
#include "tests/account/account_bench.h"
#include "tests/account/live_client.h"
#include "tests/api/transport_document.h"

namespace vossik {

using namespace std::chrono_literals;

struct DeviceManagerTest : AccountBench {
    DeviceManagerTest() {
        // Kicks, limit messages and subscription versions go into one list, so comparing the whole
        // of told also shows that nothing else was reported.
        devices.kickedHook = [this](const QString& reason) { told += QStringLiteral("kicked ") + reason; };
        devices.deviceLimitHook = [this](const QString& message) {
            told += QStringLiteral("limit ") + message;
        };
    }
    RegistrationResult registerAs(const QString& user = QStringLiteral("7")) {
        const RegistrationResult result = await(devices.registerDevice(user));
        // The first heartbeat follows the registration on its own. Settling here lets it go out,
        // so that later counts start after it.
        settle();
        return result;
    }
    int beats() { return calls.count(QStringLiteral("device.heartbeat")); }
    // Heartbeats within this time.
    int beatsIn(std::chrono::milliseconds time) {
        // Taking the difference leaves out beats sent earlier, including those a test sent by
        // hand.
        const int before = beats();
        clock.advance(time);
        settle();
        return beats() - before;
    }

    const QString heartbeat = QStringLiteral("device.heartbeat");
    const QString registration = QStringLiteral("device.register");
    DeviceManager devices{{.calls = calls,
                           .storage = client.storage,
                           .installation = client.device,
                           .fingerprint = fingerprint,
                           .clock = clock,
                           .random = client.random,
                           .notifySubscriptionVersion = [this](const QString& version) { told += version; },
                           .log = logLine,
                           .print = logLine}};
    QStringList told;
};

TEST_F(DeviceManagerTest, BeatsAsOftenAsTheServiceAsks) {
    // The cases run in this order on one manager, so each starts from the period of the one
    // before. 5 is raised to 30 s and 3600 lowered to 300 s, while null, 0 and -1 come out with
    // the same period as the case before them.
    const struct {
        Json next;
        std::chrono::seconds period;
    } cases[] = {{5, 30s}, {3600, 300s}, {nullptr, 300s}, {60, 60s}, {0, 60s}, {-1, 60s}};
    EXPECT_TRUE(registerAs().isOk);
    EXPECT_EQ(beats(), 1);
    for (const auto& c : cases) {
        calls.answers[heartbeat] = {{"next_heartbeat", c.next}, {"subscription_version", "v"}};
        // The new period applies from this beat on and replaces the timer already running.
        // Otherwise the change from 30 s to 300 s would show an early beat.
        await(devices.sendHeartbeat());
        // Nothing one second before the end and one beat in the last second pin the period down to
        // the second.
        EXPECT_EQ(beatsIn(c.period - 1s), 0) << c.next;
        EXPECT_EQ(beatsIn(1s), 1) << c.next;
    }
    EXPECT_TRUE(told.contains(QStringLiteral("v")));
}

TEST_F(DeviceManagerTest, BacksOffWhileTheServiceFails) {
    registerAs();
    calls.failures[heartbeat] = std::make_exception_ptr(StateError(QStringLiteral("x")));
    // Two failures in a row, sent by hand, double the period from 300 s to 600 s.
    await(devices.sendHeartbeat());
    await(devices.sendHeartbeat());
    EXPECT_TRUE(log.contains(QStringLiteral("[DeviceManager] Heartbeat backoff: 300s → 600s (failures=2)")));
    // At the usual 300 s there would be four beats in this time, so three at most shows that the
    // longer period is in use.
    EXPECT_LE(beatsIn(1200s), 3);
    EXPECT_TRUE(devices.isRegistered());
}

TEST_F(DeviceManagerTest, TakesOnlyTheServicesOwnWordForAKick) {
    registerAs();
    // The code 3002 comes in two ways. Thrown as a plain EncryptedHttpException it leaves the
    // device registered, and through calls.refuse further down it ends the registration.
    calls.failures[heartbeat] =
        std::make_exception_ptr(EncryptedHttpException(3002, QStringLiteral("forged")));
    await(devices.sendHeartbeat());
    EXPECT_TRUE(devices.isRegistered());

    // 3003 means that the service does not know the device. The manager registers again by itself,
    // which makes the second registration request.
    calls.refuse(heartbeat, 3003);
    EXPECT_TRUE(await(devices.sendHeartbeat()).isNotFound);
    EXPECT_TRUE(devices.isRegistered());
    EXPECT_EQ(calls.count(registration), 2);

    calls.refuse(heartbeat, 3002, QStringLiteral("elsewhere"));
    EXPECT_TRUE(await(devices.sendHeartbeat()).isKicked);
    settle();
    // A kick reaches the hook once with the service's reason, clears the user and the registration
    // from memory and storage, and stops the heartbeat for good.
    EXPECT_EQ(told, QStringList(QStringLiteral("kicked elsewhere")));
    EXPECT_FALSE(devices.currentUserId());
    EXPECT_FALSE(await(client.storage.read(storedNames::userId)));
    EXPECT_FALSE(await(client.storage.read(storedNames::deviceRegisteredAt)));
    EXPECT_EQ(beatsIn(1h), 0);
}

TEST_F(DeviceManagerTest, AsksOnceWhenThereAreTooManyDevices) {
    calls.refuse(registration, 3001, QStringLiteral("three at most"));
    EXPECT_EQ(registerAs().failure, DeviceRegisterError::limitExceeded);
    // Being over the limit is final for this attempt: there is one request and no retry.
    EXPECT_EQ(calls.count(registration), 1);
    EXPECT_EQ(registerAs().failure, DeviceRegisterError::limitExceeded);
    // The second attempt fails in the same way, but the user is not told a second time.
    EXPECT_EQ(told, QStringList(QStringLiteral("limit three at most")));
}

TEST_F(DeviceManagerTest, FindsARegistrationWhoseAnswerWasLost) {
    calls.failures[registration] = std::make_exception_ptr(StateError(QStringLiteral("lost")));
    // The list names this very device, which proves that the registration arrived although its
    // answer did not. The manager then counts it as done without sending it again.
    calls.answers[QStringLiteral("device.list")] = {
        {"devices", {{{"device_id", await(devices.getDeviceId())}}}}};
    EXPECT_TRUE(registerAs().isOk);
    EXPECT_EQ(calls.count(registration), 1);
    EXPECT_TRUE(await(client.storage.read(storedNames::deviceRegisteredAt)));
}

TEST_F(DeviceManagerTest, GivesUpForAUserWhoIsGone) {
    calls.failures[registration] = std::make_exception_ptr(StateError(QStringLiteral("x")));
    // The first attempt fails and is left waiting to try again when the user changes to 8.
    const Task<RegistrationResult> first = devices.registerDevice(QStringLiteral("7"));
    settle();
    calls.failures.clear();
    EXPECT_TRUE(registerAs(QStringLiteral("8")).isOk);
    // This wakes the waiting attempt for user 7. It must notice the change and give up, leaving
    // user 8 in storage.
    clock.advance(10s);
    EXPECT_EQ(await(first).message, QStringLiteral("会话已变化，设备注册已取消"));
    EXPECT_EQ(await(client.storage.read(storedNames::userId)), QStringLiteral("8"));

    // Sign-ins that overtake each other: the disk ends with the last user.
    bool isWanted = true;
    // isWanted turns false after the call, so setUserId can return false only if it asks the
    // predicate later than that. Neither 9 nor the earlier 8 may then remain in storage.
    const Task<bool> second = devices.setUserId(QStringLiteral("9"), [&] { return isWanted; });
    isWanted = false;
    EXPECT_FALSE(await(second));
    EXPECT_FALSE(await(client.storage.read(storedNames::userId)));
}

TEST_F(DeviceManagerTest, ForgetsThisDeviceWhenItRemovesItself) {
    const QString removal = QStringLiteral("device.remove");
    const QString own = await(devices.getDeviceId());
    EXPECT_FALSE(await(devices.removeDevice(own)).isOk) << "nobody is signed in";
    registerAs();
    // Removing another device leaves this one registered.
    EXPECT_TRUE(await(devices.removeDevice(QStringLiteral("other"))).isOk);
    EXPECT_TRUE(devices.isRegistered());
    // A refusal changes nothing on this side: its message is passed on and the device stays
    // registered.
    calls.refuse(removal, 4001, QStringLiteral("not now"));
    EXPECT_EQ(await(devices.removeDevice(own)).message, QStringLiteral("not now"));
    EXPECT_TRUE(devices.isRegistered());

    // Clearing failures also lifts what calls.refuse has set, so the same removal now succeeds and
    // takes the local registration with it.
    calls.failures.clear();
    EXPECT_TRUE(await(devices.removeDevice(own)).isOk);
    EXPECT_FALSE(devices.isRegistered());
    EXPECT_FALSE(await(client.storage.containsKey(storedNames::deviceRegisteredAt)));
    EXPECT_EQ(beatsIn(600s), 0);
}

TEST_F(DeviceManagerTest, FindsARemovalWhoseAnswerWasLost) {
    registerAs();
    // It is open whether the removal took effect, so the device list decides: "gone" is no longer
    // in it and counts as removed, "kept" still is and does not.
    calls.failures[QStringLiteral("device.remove")] = std::make_exception_ptr(HttpOutcomeUnknown());
    calls.answers[QStringLiteral("device.list")] = {{"devices", {{{"device_id", "kept"}}}}};
    EXPECT_TRUE(await(devices.removeDevice(QStringLiteral("gone"))).isOk);
    EXPECT_FALSE(await(devices.removeDevice(QStringLiteral("kept"))).isOk);
}

TEST_F(DeviceManagerTest, TakesThePlaceOfARemovedDevice) {
    calls.refuse(registration, 3001, QStringLiteral("full"));
    EXPECT_FALSE(registerAs().isOk);
    calls.failures.clear();
    // The removal makes room, and the registration refused before is carried out without another
    // call of registerDevice.
    EXPECT_TRUE(await(devices.removeDevice(QStringLiteral("other"))).isOk);
    EXPECT_TRUE(devices.isRegistered());
}

TEST_F(DeviceManagerTest, TellsTheAccountsPageWhatIsNotFresh) {
    registerAs();
    calls.sent.clear();
    const QString user = QStringLiteral("user.info");
    calls.answers[user] = {{"email", "a@example.com"}, {"balance", 1250}, {"total", 5}};
    // The third device does not say whether it is online and counts as offline, which leaves one
    // online. The balance comes in hundredths, so 1250 is shown as 12.5.
    calls.answers[QStringLiteral("device.list")] = {
        {"max_devices", 5}, {"devices", {{{"is_online", true}}, {{"is_online", false}}, Json::object()}}};
    AccountOverview overview(
        session, [this] { return devices.fetchDeviceListShared(); }, client.session, client.airport);
    await(overview.load());
    EXPECT_EQ(overview.figures()->balance, 12.5);
    EXPECT_EQ(overview.devices()->onlineDevices(), 1);
    // Figures stay fresh for 300 s: after 299 s the load sends no request, and at 301 s it asks
    // again.
    clock.advance(299s);
    await(overview.load());
    EXPECT_EQ(calls.count(user), 1);
    clock.advance(2s);
    const Task<> late = overview.load();
    EXPECT_EQ(calls.count(user), 2);
    // The session changes while the second load is on its way. The load must fail, and the old
    // figures and devices must go too, since they belong to the former session.
    session.resetSessionGeneration();
    EXPECT_THROW(await(late), SessionGenerationChanged);
    EXPECT_FALSE(overview.figures());
    EXPECT_FALSE(overview.devices());

    // Without a word from the service, 0 and 999 mean no limit and 998 is still one. An explicit
    // false wins over the number, so 0 is then a real limit.
    for (const auto& [maximum, isUnlimited, hasNoLimit] : {std::tuple(5, std::optional<bool>(), false),
                                                           {998, {}, false},
                                                           {999, {}, true},
                                                           {0, {}, true},
                                                           {0, false, false}})
        EXPECT_EQ((DeviceListResult{.maxDevices = maximum, .isUnlimited = isUnlimited}.hasNoLimit()),
                  hasNoLimit)
            << maximum;
}

// Carries no request, and never says so.
struct SilentCore final : CoreApiTransport {
    Task<bool> verify(Json) override { co_return true; }
    Task<std::optional<Answer>> request(Json, QByteArray) override { return silence.task(); }
    // Nothing completes this, so a request over the core never ends by itself, and whoever waits
    // for it needs a time limit of its own.
    Completer<std::optional<Answer>> silence;
};

// The service behind two addresses, of which the first may die.
struct TwoAddresses final : HttpClient {
    // In the initialisers, service(inner) sets the member, while std::move(service) takes the
    // parameter of the same name.
    TwoAddresses(HttpClient& inner, Clock& clock, QString service)
        : service(inner)
        , clock(clock)
        , origin(std::move(service)) {}
    Task<HttpResponse> send(HttpRequest request) override {
        // A dead address does not fail at once but uses up the whole time limit of the request, in
        // virtual time.
        if (isFirstDead && originOf(request.url) == first) {
            co_await clock.sleep(request.timeLimit);
            throw TimeoutError(QStringLiteral("nothing came"));
        }
        // Both addresses lead to the same live service. Just the path of the URL is carried over.
        request.url = QUrl(origin + request.url.path());
        co_return co_await service.send(std::move(request));
    }

    static inline const QString first = QStringLiteral("https://first.example");
    static inline const QString second = QStringLiteral("https://second.example");
    WatchedHttp service;
    Clock& clock;
    const QString origin;
    bool isFirstDead = false;
};

TEST_F(LiveTest, BeatsOnWhenAnAddressDiesAndTheCoresWayIsSilent) {
    LiveClient client(folder.path(), clock, TwoAddresses::first, trust, QStringList(TwoAddresses::second));
    TwoAddresses addresses(client.direct, clock, QString::fromStdString(service.origin()));
    SilentCore core;
    ApiRealityService reality(
        builtInTransport(transportPayload(client.airport.effectiveAirportId(),
                                          {TwoAddresses::first, TwoAddresses::second})),
        client.airport.effectiveAirportId(), core,
        [](QString, std::chrono::milliseconds) {
            return ServiceClient::addressesOf(QStringLiteral("1.1.1.1"));
        },
        addresses, client.storage, clock, client.random);
    ApiHttpClient http(reality, addresses, clock);
    // This is how the client learns of the dead address: the HTTP layer reports it, and the
    // airport service can then move on to the second one.
    const Subscription unreachable =
        http.listenForUnreachable([&](const QUrl& url) { client.airportService.noteUnreachable(url); });
    // http is built from parts of the client, so the client can be given it only afterwards.
    client.http.detour = &http;

    // Not while an answer of the service is on its way.
    const auto begin = clock.steady();
    // The service answers in real time while the client's clock is virtual. Time therefore moves
    // by a second only when no request is underway, or time limits would run out on answers that
    // are merely slow. If settling has started a new request, the loop goes round again without
    // moving the clock.
    const auto passTime = [&](const std::function<bool()>& isOver) {
        while (!isOver()) {
            settle();
            runUntil([&] { return addresses.service.underway == 0; });
            settle();
            if (addresses.service.underway > 0)
                continue;
            clock.advance(1s);
            // The service's own clock has to keep up with the virtual one. After 120 virtual
            // seconds, for example, it is told a skew of 120.
            if (const auto passed = (clock.steady() - begin) / 1s; passed % 60 == 0)
                service.control({{"clock_skew", passed}});
        }
    };
    const auto finish = [&](auto task) {
        passTime([&] { return task.isFinished(); });
        return await(task);
    };
    ASSERT_FALSE(finish(client.airportService.ensureConfig()));
    finish(client.devices.initialize());
    finish(client.auth.login(QStringLiteral("first@example.com"), QStringLiteral("pass word 1")));
    ASSERT_TRUE(finish(client.devices.registerDevice(QStringLiteral("1"))).isOk);

    addresses.isFirstDead = true;
    const int before = requests("device.heartbeat");
    const auto hour = clock.steady() + 1h;
    passTime([&] { return clock.steady() >= hour; });
    // With at most 300 s between beats, an hour holds about 12. Asking for 10 leaves room for the
    // time lost on the dead address.
    EXPECT_GE(requests("device.heartbeat") - before, 10) << client.lines.join(u'\n').toStdString();
    EXPECT_EQ(client.airport.serviceOrigin(), TwoAddresses::second);
}

} // namespace vossik
