/*
 * Drives a whole client through a random but repeatable life against a controllable service, and
 * prints a fault for what does not hold. live() starts the client from what memory.json kept of
 * earlier lives; then a step may bring an incident, a sign-in, an act of the user or the end of
 * the process. rest() moves the client's own clock in half seconds until nothing is busy, and
 * live() skips its checks while hasty steps are still under way. m_memory carries facts to the
 * next start through remember(), and saveRegistry() adds the Windows settings to the same file.
 */
#include "tests/journeys/steps/random_life.h"

#include "base/error_as.h"
#include "foundation/refusals.h"
#include "ui/common/dialogs.h"
#include "ui/common/feedback_toast.h"

#include <QDeadlineTimer>
#include <iostream>

namespace vossik {

using namespace std::chrono_literals;

namespace {

// The list has no names, only positions: entry i belongs to InternetSetting(i). valuesOf() reads
// the same five positions back, so both loops must change together.
Json valuesJson(const RegistryValues& values) {
    Json list = Json::array();
    for (int i = 0; i < 5; ++i)
        list.push_back(values[InternetSetting(i)].toJson());
    return list;
}

// A list with fewer than five entries makes at() throw instead of leaving settings unset.
RegistryValues valuesOf(const Json& list) {
    RegistryValues values;
    for (int i = 0; i < 5; ++i)
        values[InternetSetting(i)] = RegistryValueState::fromJson(&list.at(std::size_t(i)));
    return values;
}

// Without the file, life begins at the present time with no account. A file that cannot be parsed
// throws and is not replaced by this beginning.
Json rememberedIn(const QString& file) {
    return QFile::exists(file)
               ? parseJsonOrThrow(readFile(file))
               : Json{{"time", unixSeconds(std::chrono::system_clock::now())}, {"account", ""}};
}

} // namespace

// The index into this table is kept in memory.json as "airport", so the order of the entries must
// stay. Account ids run on from one airport to the next, 1 to 6, and each account has a word of
// its own that think() types into fields.
constexpr RandomLife::Airport RandomLife::airports[] = {
    {"",
     false,
     {{1, "first@example.com", "pass word 1", "quokka"},
      {2, "second@example.com", "other word 2", "narwhal"}}},
    {"AIRPORT_00000000000B",
     false,
     {{3, "third@example.com", "pass word 3", "axolotl"},
      {4, "fourth@example.com", "other word 4", "pangolin"}}},
    {"AIRPORT_00000000000C",
     true,
     {{5, "fifth@example.com", "pass word 5", "wombat"},
      {6, "sixth@example.com", "other word 6", "ocelot"}}}};

// The members build on each other: the folder gives the path of the memory, the memory picks the
// airport, and the airport sets up the service. They must be declared in that order, because C++
// initialises by declaration and not by this list. An "airport" in the memory has to be 0, 1 or 2.
RandomLife::RandomLife(const QString& folder, std::uint64_t seed, std::uint16_t port)
    : m_folder(folder)
    , m_seed(seed)
    , m_port(port)
    , m_random(seed)
    , m_memory(rememberedIn(path("memory.json")))
    , m_airport(airports[m_memory.value("airport", 0)])
    , m_service({.folder = path("service").toStdString() + m_airport.id,
                 .port = port,
                 .airport = m_airport.id,
                 .isLegacy = m_airport.isLegacy}) {
    for (auto some :
         {faultsOfService(), wordsOfService(), troublesOfComputer(), deedsOnPhone(), deedsOutsideWindow()})
        m_incidents.insert(m_incidents.end(), some.begin(), some.end());
    for (const Account& account : m_airport.accounts)
        m_service.control({{"event", "add_account"},
                           {"email", account.email},
                           {"password", account.password},
                           {"set", {{"id", account.id}}}});
    // By this name he finds out through which node he goes. They are all near, so that he waits for none.
    nlohmann::json rules = askService().at("rules").at("proxy_domains");
    nlohmann::json nodes = askService().at("nodes");
    // If the rule is already there, this set-up was done before. Neither the rules nor the delays
    // of the nodes are sent again.
    if (std::ranges::find(rules, nlohmann::json("full:localhost")) != rules.end())
        return;
    rules.push_back("full:localhost");
    m_service.control({{"event", "change_rules"}, {"set", {{"proxy_domains", rules}}}});
    for (nlohmann::json& node : nodes)
        node["delay_ms"] = 1;
    m_service.control({{"event", "change_nodes"}, {"nodes", nodes}});
}

// Plays the steps from firstStep to lastStep, both included, and then quits in the orderly way.
// Exceptions derived from std::exception end the story early and are printed as a fault, not
// passed on to the caller.
void RandomLife::live(int firstStep, int lastStep) {
    setUnobservedFailureHandler([this](const std::exception_ptr& failure) {
        expect(false, QStringLiteral("nobody looked at a failure: ") + errorText(failure));
    });
    m_step = firstStep;
    // start() draws from the sequence of the first step. With seed 2 and step 7 the generator gets
    // 2 * 1000003 + 7 = 2000013.
    m_random = SeededRandom(m_seed * 1'000'003 + std::uint64_t(m_step));
    try {
        start();
        for (; m_step <= lastStep; ++m_step) {
            // A new generator for each step makes its draws independent of how many were made
            // before. So a life that begins at step 40 draws the same numbers in step 40 as one
            // that came there from step 1.
            m_random = SeededRandom(m_seed * 1'000'003 + std::uint64_t(m_step));
            takeStep();
            const FakeWindowManager& window = m_client->fakes.windowManager;
            // A close call counts as the end only when the window no longer prevents it. While it
            // does, takeStep() turns the call into a Close event for the client.
            if (window.calls.contains(QStringLiteral("close")) && !window.preventClose)
                finish();
            // After hasty steps the client is still in the middle of something, so its state
            // cannot be judged yet. The checks wait for a step that comes to rest and sets the
            // counter back to 0.
            if (m_stepsUnderWay > 0)
                continue;
            check();
            if (m_step == lastStep || m_random.below(50) == 0)
                checkWayToNetwork();
        }
        quit();
        finish();
    } catch (const std::exception&) {
        expect(false, errorText(std::current_exception()));
    }
    m_disk->end(FrailDisk::End::killed);
}

// Builds the client on what the last life left on disk and in the memory, in this order: files,
// clock, Windows settings, client, window, user. The settings must be in place before the client
// starts, because it would otherwise meet an empty machine.
void RandomLife::start() {
    tell(QStringLiteral("the client starts"));
    // One start in six gets a quiet time. Begun at step 10, it lasts until step 50, and takeStep()
    // draws no end in steps 10 to 49.
    m_quietUntil = m_random.below(6) == 0 ? m_step + 40 : 0;
    const QString home = path("client");
    FrailDisk::comeBack(home);
    QDir().mkpath(home);
    // Some starts do not get far.
    const bool isCutShort = m_memory.contains("facts") && m_random.below(4) == 0;
    // Files are damaged only in a start that is allowed to run through, so the two troubles do not
    // mix.
    if (!isCutShort && m_random.below(5) == 0)
        damageFile();
    m_clock.setNow(
        std::chrono::system_clock::time_point(std::chrono::seconds(m_memory["time"].get<qint64>())));
    // The callback stores the Windows settings together with the way the process ended, because
    // that decides which state of them survives.
    m_disk.emplace(home, m_random.below(1'000'000), [this](FrailDisk::End how) { saveRegistry(how); });
    const QString furtherAddress = QStringLiteral("https://localhost:%1").arg(m_port);
    m_client = std::make_unique<WholeClient>(home, m_clock, m_service, QStringList(furtherAddress),
                                             installedProgram());
    m_client->fakes.windowManager.ready.complete();
    FakeWindowsSettings& windows = m_client->windowsSettings;
    if (m_memory.contains("registry")) {
        windows.machine.values = valuesOf(m_memory["registry"]["values"]);
        windows.machine.imported = valuesOf(m_memory["registry"]["imported"]);
        windows.machine.network = WinInetConnectionConfig::fromJson(m_memory["registry"]["network"]);
    } else {
        // The first life has no registry yet, so the user gets a proxy of his own. It is
        // remembered as "network", and finish() expects to find it again when the client has gone.
        windows.userSets({{}, 3, QStringLiteral("proxy.office:8080"), QStringLiteral("*.office"), {}});
        m_memory["network"] = windows.network().toJson();
    }
    // After a start, memory and disk of the machine agree. They may part again later, and
    // saveRegistry() chooses between them.
    windows.onDisk = windows.machine;
    // Only calls that set or write are refused, so reading still works while the settings are
    // locked. The flag is looked at in each call, so an incident can lock and unlock them while
    // the client runs.
    windows.onCall = [this](const QString& call) {
        if (m_areWindowsSettingsLocked && (call.startsWith(u"set ") || call.startsWith(u"write ")))
            throw WindowsWinInetException(QStringLiteral("locked"));
    };
    m_tunChange = services().tunnel.coreService.observe([this](const ConnectionState& core) {
        // The watch is created once, when the tunnel first becomes active; later changes of state
        // leave it as it is.
        if (core.isTunActive && !m_tunWatch)
            m_tunWatch.emplace(1);
    });
    // What has an end is ended before the client starts, so that a start begins without old
    // troubles. A new one may be met right after.
    for (const Incident& incident : m_incidents)
        if (incident.end)
            incident.end();
    if (m_random.below(3) == 0)
        meetIncident();
    // The same end is used twice in a start that is cut short: at a chosen flush, or after rest()
    // if the start made too few flushes to get there.
    const FrailDisk::End end = someEnd();
    if (isCutShort)
        endSoon(end);
    m_client->start();
    QWidget* const window = m_client->view.root().window();
    window->resize(1000, 720);
    window->show();
    RandomUser::Presses presses;
    // In a first life this entry is null, which has no items, and the user begins without any
    // presses.
    const Json& known = m_memory["presses"];
    for (const auto& [name, count] : known.items())
        presses[QString::fromStdString(name)] = count;
    m_user.emplace(*window, m_random,
                   RandomUser::Mind{.think = [this](const QString& field) { return think(field); },
                                    .tell = [this](const QString& story) { tell(story); },
                                    .wait =
                                        [this] {
                                            // False tells the user that nobody waited. A hasty
                                            // step must not rest here, or its work would be
                                            // finished before the next step begins.
                                            if (m_isHasty)
                                                return false;
                                            rest();
                                            lookIntoBrowser();
                                            return true;
                                        }},
                   presses);
    rest();
    if (isCutShort)
        m_disk->end(end);
    checkFacts();
    keepPortsFree();
    buyAgain();
    check();
}

// Others test on this computer too.
void RandomLife::keepPortsFree() {
    // The ports are moved only while the default is set, so a port the user chose stays. With
    // m_port 9000 the client gets 9001 and 9002, beside the service. takeStep() asks again each
    // time, since the settings may have gone back to their defaults.
    SettingsService& settings = services().storage.settings;
    if (settings.current().localHttpPort == Settings().localHttpPort)
        await(settings.setLocalProxyPorts(m_port + 1, m_port + 2));
}

// Decides first whether and how the process ends in this step, then lets something happen, then
// waits or hurries on. What the next start must know is written before anything that may end the
// process.
void RandomLife::takeStep() {
    endIncidents(m_step);
    keepPortsFree();
    const auto end =
        m_step >= m_quietUntil && m_random.below(12) == 0 ? std::optional(someEnd()) : std::nullopt;
    // A sudden end comes at some flush in the middle of the step. One that is not sudden comes
    // before the step does anything else, either through the tray menu or by ending the process at
    // rest.
    const bool isSudden = m_random.below(2) == 0;
    if (end && !isSudden && m_stepsUnderWay == 0)
        changeWhatHeKeeps();
    if (end && !isSudden && m_random.below(2) == 0)
        return quit();
    if (end && !isSudden) {
        tell(QStringLiteral("the process ends at rest"));
        m_disk->end(*end);
    }
    // He does not always wait.
    m_isHasty = !end && m_random.below(3) == 0;
    if (end || m_isHasty || m_stepsUnderWay > 0) {
        // Hasty steps 4 and 5 followed by a patient step 6 count 1, 2, 3; then rest() returns and
        // the counter is 0 again. The patient step counts too, because the work of the others is
        // still open when it begins.
        m_memory["under way"] = ++m_stepsUnderWay;
        remember();
    }
    // This has to come after remember(), whose news would be lost if the process ended first.
    if (end)
        endSoon(*end);
    const auto screen = m_client->startup->gate().state().screen;
    if (m_random.below(6) == 0)
        meetIncident();
    else if (screen == AuthGate::Screen::signIn && m_random.below(3) > 0)
        signIn();
    else {
        if (m_client->fakes.fileSelection.path.isEmpty())
            chooseFile();
        m_user->act();
    }
    // The window tells the client that the user wants to close it.
    FakeWindowManager& window = m_client->fakes.windowManager;
    // The calls are taken out because this close was held back. Left in the list, they would look
    // like a real close to live() as soon as preventClose is lifted.
    if (window.preventClose && window.calls.removeAll(QStringLiteral("close")) > 0)
        window.events.emit(WindowEvent::Close);
    if (m_isHasty) {
        // Between 0 and 49 turns of the event loop let the work begin but not necessarily end.
        for (auto turns = m_random.below(50); turns > 0; --turns)
            QCoreApplication::processEvents();
        return;
    }
    rest();
    m_stepsUnderWay = 0;
    // The chosen flush may not have come during the step, so the process ends here at the latest.
    if (end)
        m_disk->end(*end);
    lookIntoBrowser();
}

FrailDisk::End RandomLife::someEnd() {
    return m_random.below(2) == 0 ? FrailDisk::End::killed : FrailDisk::End::withoutPower;
}

void RandomLife::endSoon(FrailDisk::End how) {
    // The flush is one of 1 to 10; the process ends earlier or later in its writing, depending on
    // the draw.
    const int flush = 1 + int(m_random.below(10));
    tell(QStringLiteral("the process will end at flush %1").arg(flush));
    m_disk->endAtFlush(flush, how);
}

// This computer alone has it when the client ends: the service's answers do not come.
void RandomLife::changeWhatHeKeeps() {
    if (!m_client->startup->gate().isSignedIn() || !isResting())
        return;
    tell(
        QStringLiteral("he buys a plan, turns switches and writes a rule, and hears nothing of the service"));
    buyWithoutAnswer();
    m_service.control({{"fault", "status"}, {"status", 502}, {"times", -1}});
    SettingsService& settings = services().storage.settings;
    // This is a copy, so each switch is turned against its state before the first change. A
    // udpFailLoud that was never set counts as off and is turned on.
    const Settings former = settings.current();
    await(settings.setAutoConnect(!former.autoConnect));
    await(settings.setKillSwitch(!former.killSwitch));
    await(settings.setNotifications(!former.notifications));
    await(settings.setAllowIntranetDns(!former.allowIntranetDns));
    await(settings.setUdpFailLoud(!former.udpFailLoud.value_or(false)));
    await(settings.setSocksProxyEnabled(!former.enableSocksProxy));
    RuleSubscriptions& rules = services().rules.subscriptions;
    // The number of the step makes the rule a new one: step 12 adds step12.example.com.
    const RuleEntry rule{QStringLiteral("step%1.example.com").arg(m_step), RuleAction::proxy};
    const RuleSubscriptionList groups = rules.shown().subscriptions;
    const auto own = std::ranges::find_if(groups, &RuleSubscription::isEditable);
    try {
        // Without a group that can be edited, the import creates one to hold the rule. A refusal
        // in either case is only told and is no fault.
        if (own == groups.end())
            await(rules.importRuleFile(QStringLiteral("his"), RuleAction::proxy, {rule}));
        else
            await(rules.mutateLocalEntries(own->id, {.add = {rule}}));
    } catch (const Error& error) {
        tell(QStringLiteral("he is told: ") + error.text());
    }
    rest();
    check();
}

PlanPurchase RandomLife::buy(int plan) {
    const Task<PlanPurchase> purchase = services().commerce.purchases.buy(
        {.planId = plan, .period = QStringLiteral("month_price"), .price = 30.5});
    // The purchase needs answers and a moving clock, so time is passed here by hand until the task
    // is done. await() then only hands over its result.
    while (!purchase.isFinished())
        passTime();
    return await(purchase);
}

void RandomLife::buyWithoutAnswer() {
    const int plan = 1 + int(m_random.below(2));
    // The plan is kept with its account, so that buyAgain() can repeat the order in a later start
    // and only for the same user.
    m_memory["bought"] = {{"plan", plan}, {"account", m_memory["account"]}};
    m_service.control({{"fault", "lost"}, {"for", "plan.order"}, {"times", 2}});
    buy(plan);
}

// He does not know whether his order has arrived. It must stay one, and he can pay it.
void RandomLife::buyAgain() {
    // The exchange empties the entry, so an order is repeated at most once, even if the conditions
    // below stop it.
    const Json bought = std::exchange(m_memory["bought"], Json());
    if (bought.is_null() || !m_client->startup->gate().isSignedIn() ||
        bought["account"] != m_memory["account"])
        return;
    tell(QStringLiteral("he buys the plan again"));
    const PlanPurchase purchase = buy(bought["plan"]);
    // A failure is accepted when its outcome is uncertain, when an incident is running, when he is
    // no longer signed in, or when the refusal itself ends the session. Any other failure is a
    // fault.
    const auto* refusal = errorAs<EncryptedHttpException>(purchase.failure);
    // A device that was removed from elsewhere may not have heard of it yet.
    expect(!purchase.failure || isUncertainOutcome(purchase.failure) || !m_running.empty() ||
               !m_client->startup->gate().isSignedIn() || (refusal && endsSession(*refusal)),
           QStringLiteral("he cannot buy it: ") + errorText(purchase.failure));
    pay(askService().at("shop").value("newest", ""));
}

// What the client has opened there.
void RandomLife::lookIntoBrowser() {
    // The list is emptied as it is read, so each page is seen once. The last part of the path is
    // the order: /gateway/abc means order abc. Half of the orders are paid now, and the last one
    // seen stays in m_orderToPay.
    for (const QUrl& page : std::exchange(m_client->fakes.urlLauncher.opened, {}))
        if (page.path().startsWith(u"/gateway/")) {
            m_orderToPay = page.fileName().toStdString();
            if (m_random.below(2) == 0)
                pay(m_orderToPay);
        }
}

// Asks the service for the present state first. An unknown order, or one whose status is no longer
// 0, is left alone, so paying twice changes nothing.
void RandomLife::pay(const std::string& order) {
    const nlohmann::json orders = askService().at("shop").at("orders");
    if (!orders.contains(order) || orders.at(order).at("status") != 0)
        return;
    tell(QStringLiteral("he pays the order ") + QString::fromStdString(order));
    m_service.control({{"event", "pay_order"}, {"oid", order}});
}

void RandomLife::signIn() {
    // The comparison serves as the index: false, three times in four, takes the first account and
    // true the second.
    const std::string email = m_airport.accounts[m_random.below(4) == 0].email;
    const std::string password =
        askService().at("accounts").at(email).at("password"); // he may have changed it
    tell(QStringLiteral("signs in as ") + QString::fromStdString(email));
    QWidget* const window = m_client->view.root().window();
    const std::pair<const char*, std::string> fields[] = {{"auth_email_field", email},
                                                          {"auth_password_field", password}};
    // Fields that are missing or hidden are passed over, since the screen may have changed since
    // it was looked at.
    for (const auto& [name, text] : fields)
        if (const auto* field = window->findChild<QWidget*>(QString::fromLatin1(name));
            field && field->isVisible())
            field->findChild<QLineEdit*>()->setText(QString::fromStdString(text));
    if (auto* const submit = window->findChild<QPushButton*>(QStringLiteral("auth_submit_button")))
        submit->click();
}

void RandomLife::quit() {
    tell(QStringLiteral("he quits"));
    m_stepsUnderWay = 0;
    // The loop runs over a copy, because the client may build its menu anew while it handles the
    // click.
    for (const TrayMenuItem& item : QList(m_client->fakes.tray.menu))
        if (item.key == u"quit")
            m_client->fakes.tray.menuClicks.emit(item.id);
    rest();
}

// Holds the client to its promise at the end: the window may close and the network is again as
// remembered. While the settings are locked the client cannot put them back, so the second is not
// asked then.
void RandomLife::finish() {
    const FakeWindowManager& window = m_client->fakes.windowManager;
    expect(window.calls.contains(QStringLiteral("close")) && !window.preventClose,
           QStringLiteral("he cannot quit the client"));
    tell(QStringLiteral("the client has ended"));
    expect(m_areWindowsSettingsLocked || m_client->windowsSettings.network().sameAs(
                                             WinInetConnectionConfig::fromJson(m_memory["network"])),
           QStringLiteral("the user has lost his network settings"));
    m_disk->end(FrailDisk::End::killed);
}

// What fits the field, and what does not.
QString RandomLife::think(const QString& field) {
    // The word belongs to the account that the memory names, which lets a text be traced to its
    // writer. Without such an account it is plain "word".
    const Account* writer = std::ranges::find_if(
        m_airport.accounts, [this](const Account& account) { return m_memory["account"] == account.email; });
    const QString word =
        writer == std::end(m_airport.accounts) ? QStringLiteral("word") : QString::fromUtf8(writer->word);
    const auto oneOf = [this](std::initializer_list<QString> texts) {
        return texts.begin()[m_random.below(texts.size())];
    };
    // One text in five does not fit: empty, overlong, or full of signs that mean something to
    // databases, paths, formats or markup. The word quokka repeated 200 times has 1200 letters.
    if (m_random.below(5) == 0)
        return oneOf(
            {QString(), QStringLiteral(" "), word.repeated(200), QStringLiteral("'; DROP TABLE users; --"),
             QStringLiteral("../../") + word, QStringLiteral("🙂 %1 \u202E\u0000").arg(word),
             QStringLiteral("<b>%1</b>&amp;%%2").arg(word), QStringLiteral("-1"), QStringLiteral("99999")});
    // The first match wins, so the order of these tests matters. A field lan_password gets the
    // word with _secret, because lan_ is asked before assword, which itself leaves out the first
    // letter to match both cases.
    if (field.contains(u"port"))
        return QString::number(m_port + 1 + int(m_random.below(6)));
    if (field.contains(u"dns"))
        return oneOf({QStringLiteral("1.1.1.1"), QStringLiteral("8.8.8.8"),
                      QStringLiteral("https://dns.example.com/dns-query")});
    if (field.contains(u"email"))
        return QString::fromUtf8(m_airport.accounts[m_random.below(2)].email);
    if (field.startsWith(u"lan_"))
        return word + QStringLiteral("_secret");
    if (field.contains(u"assword"))
        return QString::fromUtf8(m_airport.accounts[m_random.below(2)].password);
    if (field.contains(u"debug_access"))
        return QStringLiteral("123456");
    if (field.contains(u"code")) {
        const nlohmann::json codes = askService().at("mail_codes");
        return codes.empty() ? word : QString::fromStdString(codes.front());
    }
    if (field.contains(u"color"))
        return oneOf({QStringLiteral("#2266CC"), QStringLiteral("#ffffff"), QStringLiteral("#123")});
    if (field.contains(u"coupon"))
        return QStringLiteral("WELCOME");
    if (field.contains(u"rule_subscription"))
        return oneOf({QStringLiteral("https://rules.example/ads.list"),
                      QStringLiteral("https://rules.example/streaming.list"),
                      QStringLiteral("https://rules.example/none.list"), word});
    // These belong to the computer: every account has them.
    if (field.contains(u"link") || field.contains(u"url"))
        return oneOf({QStringLiteral("trojan://demo@127.0.0.12:%1?sni=x#mine").arg(m_port),
                      QStringLiteral("https://127.0.0.1:%1/sub/mine").arg(m_port)});
    return oneOf({word + QStringLiteral(".example.com"), word, QStringLiteral("127.0.0.3"),
                  QStringLiteral("It fails ") + word});
}

// --- Time ---

// The service's clock is right, whatever the user's says.
void RandomLife::setServiceClock() {
    // The client's clock minus its error is the true time. If it shows 1000 with an error of 300,
    // the truth is 700; with the computer at 650 the service is set 50 seconds ahead. The memory
    // keeps the truth, so the next start begins with a right clock.
    const auto truth = m_clock.now() - m_clockError;
    m_memory["time"] = unixSeconds(truth);
    m_service.control({{"clock_skew", unixSeconds(truth) - unixSeconds(std::chrono::system_clock::now())}});
}

void RandomLife::awaitAnswers() {
    // A silent service would never finish the requests. Then only 5 real milliseconds are given
    // for the questions to arrive, and the answers are not waited for.
    if (!m_isServiceSilent)
        return m_client->finishRequests();
    const QDeadlineTimer arrival(5); // of the questions
    runUntil([&arrival] { return arrival.hasExpired(); });
    settle();
}

// Tells whether nothing is on its way: no check of the sign-in, no leaving, no change of the
// connection and no visible busy button. A clean-up that is stuck counts as rest, or the wait
// would last to its limit.
bool RandomLife::isResting() const {
    if (!m_client->startup)
        return true;
    const ConnectionState& core = services().tunnel.coreService.state();
    const bool isMoving = core.phase() == ConnectionPhase::connecting ||
                          (core.phase() == ConnectionPhase::disconnecting && !core.isCleanupStuck);
    // What a dialog covers may wait for it.
    const QWidget* area = m_client->view.root().window();
    // The children are listed once from the window, so changing area inside the loop does not
    // disturb it. The last visible dialog found becomes the only place where buttons are looked
    // at.
    for (const auto* dialog : area->findChildren<DialogBarrier*>())
        if (dialog->isVisible())
            area = dialog;
    const auto buttons = area->findChildren<TappableSurface*>();
    return m_client->startup->gate().state().screen != AuthGate::Screen::checking &&
           !m_client->startup->gate().isLeaving() && !isMoving &&
           (core.isCleanupStuck || !services().connection.controller.shown().isBusy) &&
           std::ranges::none_of(buttons,
                                [](auto* button) { return button->isVisible() && button->isBusy(); });
}

// The service gets the time before the answers are awaited, and only then does the clock move on.
// So both sides agree on the time while they talk.
void RandomLife::passTime() {
    setServiceClock();
    awaitAnswers();
    m_clock.advance(500ms);
    checkHeldTraffic();
}

void RandomLife::rest() {
    // Counted in half seconds, this is 300 seconds of the client's clock. At least three turns are
    // passed even if all looks quiet, and after 20, or 10 seconds, a lost connection is given up
    // while an incident is running.
    constexpr int longest = 600;
    const ConnectionState& core = services().tunnel.coreService.state();
    int halfSeconds = 0;
    // A lost connection may not come back while something is wrong, and he does not wait for it.
    const auto isHopeless = [&] {
        return halfSeconds >= 20 && core.autoReconnectPending && !m_running.empty();
    };
    do
        passTime();
    while ((++halfSeconds < 3 || !isResting()) && halfSeconds < longest && !isHopeless());
    // The last advance of the clock may have sent new questions, so their answers are fetched
    // without moving time again.
    awaitAnswers();
    // Notices would go in real time, and the story would be another one each time.
    for (const auto* notice : m_client->view.root().window()->findChildren<FeedbackToast*>())
        for (QTimer* end : notice->findChildren<QTimer*>())
            end->stop();
    expect(halfSeconds < longest || core.autoReconnectPending,
           QStringLiteral("nothing comes to rest: screen %1, phase %2, clean-up %3, %4")
               .arg(int(m_client->startup->gate().state().screen))
               .arg(name(core.phase()))
               .arg(core.isCleanupPending)
               .arg(core.lastErrorMessage.value_or(QString())));
}

// --- His story ---

void RandomLife::tell(const QString& story) {
    const auto isWay = [&story](const char* way) { return story.contains(QLatin1StringView(way)); };
    const bool wantsToLeave = isWay("logout");
    if (wantsToLeave || isWay("device_remove") || isWay("the device is")) {
        // A logout goes before the other two: a story that has both sets only "wantsToLeave". It
        // is written at once, because the process may end before the answer comes.
        m_memory[wantsToLeave ? "wantsToLeave" : "hasLeft"] = true;
        remember();
    }
    if (isWay("payment_verify"))
        m_isAskingForPayment = true; // of the order that he was to pay last
    if (isWay("rule_delete") || isWay("rule_detail_delete") || isWay("rule_switch"))
        m_memory["isRemovingRules"] = true; // the answer may come with a later start
    std::cout << "step " << m_step << ": " << story.toStdString() << std::endl;
}

// Prints the fault and lets the story go on. The last 20 lines of the client's log follow, or
// fewer if there are fewer; without a client there is only the fault.
void RandomLife::expect(bool holds, const QString& fault) {
    if (holds)
        return;
    std::cout << "FAULT " << m_step << ": " << fault.toStdString() << std::endl;
    if (!m_client)
        return;
    const std::lock_guard lock(m_client->printing);
    const QStringList& log = m_client->printed;
    for (const QString& line : log.last(std::min<qsizetype>(log.size(), 20)))
        std::cout << "    " << line.toStdString() << std::endl;
}

void RandomLife::remember() {
    // Before the user exists, the counts read from the file stay as they are.
    if (m_user)
        for (const auto& [name, count] : m_user->presses().asKeyValueRange())
            m_memory["presses"][name.toStdString()] = count;
    writeFileDurably(path("memory.json"), jsonBytes(m_memory));
}

void RandomLife::saveRegistry(FrailDisk::End how) {
    FakeWindowsSettings& windows = m_client->windowsSettings;
    // A loss of power in an even step leaves only what was on disk; in an odd step, or when the
    // process was merely killed, the present state survives. So step 8 without power takes onDisk
    // and step 9 takes machine.
    const FakeWindowsSettings::Machine left =
        how == FrailDisk::End::withoutPower && m_step % 2 == 0 ? windows.onDisk : windows.machine;
    // The file is read again instead of writing m_memory, so only the registry changes. What
    // remember() has not written by now is lost with the process.
    Json memory = parseJsonOrThrow(readFile(path("memory.json")));
    memory["registry"] = {{"values", valuesJson(left.values)},
                          {"imported", valuesJson(left.imported)},
                          {"network", left.network.toJson()}};
    writeFileDurably(path("memory.json"), jsonBytes(memory));
}

} // namespace vossik
