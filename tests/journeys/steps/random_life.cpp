#include "tests/journeys/steps/random_life.h"

#include "engine/method_channel.h"
#include "tests/journeys/everything_stored.h"
#include "ui/common/dialogs.h"

#include <QLabel>
#include <QTcpSocket>
#include <iostream>

namespace vossik {

using namespace std::chrono_literals;

namespace {

struct Account {
    const char* email;
    const char* password;
    const char* word; // in all that he writes
};
constexpr Account accounts[] = {{"first@example.com", "pass word 1", "quokka"},
                                {"second@example.com", "other word 2", "narwhal"}};

Json valuesJson(const RegistryValues& values) {
    Json list = Json::array();
    for (int i = 0; i < 5; ++i)
        list.push_back(values[InternetSetting(i)].toJson());
    return list;
}

RegistryValues valuesOf(const Json& list) {
    RegistryValues values;
    for (int i = 0; i < 5; ++i)
        values[InternetSetting(i)] = RegistryValueState::fromJson(&list.at(std::size_t(i)));
    return values;
}

// Of a list nothing may be missing, and a number must not shrink.
bool isKept(const Json& fact, const Json& now) {
    if (fact.is_array())
        return std::ranges::all_of(
            fact, [&now](const Json& part) { return std::ranges::find(now, part) != now.end(); });
    return fact.is_number() ? now >= fact : now == fact;
}

} // namespace

RandomLife::RandomLife(const QString& folder, std::uint64_t seed, std::uint16_t port)
    : m_folder(folder)
    , m_seed(seed)
    , m_port(port)
    , m_random(seed)
    , m_service({.folder = path("service").toStdString(), .port = port}) {
    m_memory = QFile::exists(path("memory.json"))
                   ? parseJsonOrThrow(readFile(path("memory.json")))
                   : Json{{"time", unixSeconds(std::chrono::system_clock::now())}, {"account", ""}};
    // Whoever waits for news would hold up all that wait for the last answer.
    m_service.control(
        {{"fault", "status"}, {"for", "user.entitlement.watch"}, {"status", 503}, {"times", -1}});
    for (const Account& account : accounts)
        m_service.control(
            {{"event", "add_account"}, {"email", account.email}, {"password", account.password}});
}

void RandomLife::live(int firstStep, int lastStep) {
    setUnobservedFailureHandler([this](const std::exception_ptr& failure) {
        expect(false, QStringLiteral("nobody looked at a failure: ") + errorText(failure));
    });
    m_step = firstStep;
    m_random = SeededRandom(m_seed * 1'000'003 + std::uint64_t(m_step));
    try {
        start();
        for (; m_step <= lastStep; ++m_step) {
            m_random = SeededRandom(m_seed * 1'000'003 + std::uint64_t(m_step));
            takeStep();
            const FakeWindowManager& window = m_client->fakes.windowManager;
            if (window.calls.contains(QStringLiteral("close")) && !window.preventClose)
                finish();
            if (m_stepsUnderWay > 0)
                continue;
            check();
            if (m_step == lastStep || m_random.below(50) == 0)
                checkWayToNetwork();
        }
    } catch (const std::exception&) {
        expect(false, errorText(std::current_exception()));
    }
    m_disk->end(FrailDisk::End::killed);
}

void RandomLife::start() {
    tell(QStringLiteral("the client starts"));
    const QString home = path("client");
    FrailDisk::comeBack(home);
    QDir().mkpath(home);
    m_clock.setNow(
        std::chrono::system_clock::time_point(std::chrono::seconds(m_memory["time"].get<qint64>())));
    checkSecrets(m_service.control({{"report", true}}).at("state"));
    m_disk.emplace(home, m_random.below(1'000'000), [this](FrailDisk::End how) { saveRegistry(how); });
    m_client = std::make_unique<WholeClient>(home, m_clock, m_service);
    m_client->fakes.windowManager.ready.complete();
    FakeWindowsSettings& windows = m_client->windowsSettings;
    if (m_memory.contains("registry")) {
        windows.machine.values = valuesOf(m_memory["registry"]["values"]);
        windows.machine.imported = valuesOf(m_memory["registry"]["imported"]);
        windows.machine.network = WinInetConnectionConfig::fromJson(m_memory["registry"]["network"]);
    } else {
        windows.userSets({{}, 3, QStringLiteral("proxy.office:8080"), QStringLiteral("*.office"), {}});
        m_memory["network"] = windows.network().toJson();
    }
    windows.onDisk = windows.machine;
    m_tunChange = services().tunnel.coreService.observe([this](const ConnectionState& core) {
        if (core.isTunActive && !m_tunWatch)
            m_tunWatch.emplace(1);
    });
    for (const Incident& incident : m_incidents)
        if (incident.end)
            incident.end();
    if (m_random.below(3) == 0)
        meetIncident();
    m_client->start();
    QWidget* const window = m_client->view.root().window();
    window->resize(1000, 720);
    window->show();
    m_user.emplace(*window, m_random,
                   RandomUser::Mind{.think = [this](const QString& field) { return think(field); },
                                    .tell = [this](const QString& story) { tell(story); }});
    rest();
    checkFacts();
    if (services().storage.settings.current().localHttpPort == Settings().localHttpPort)
        await(services().storage.settings.setLocalProxyPorts(m_port + 1, m_port + 2)); // others test too
    check();
}

void RandomLife::takeStep() {
    endIncidents(m_step);
    const auto end =
        m_random.below(40) == 0
            ? std::optional(m_random.below(2) == 0 ? FrailDisk::End::killed : FrailDisk::End::withoutPower)
            : std::nullopt;
    const bool isSudden = m_random.below(2) == 0;
    if (end && !isSudden) {
        tell(QStringLiteral("the process ends at rest"));
        m_disk->end(*end);
    }
    // He does not always wait.
    const bool isHasty = !end && m_random.below(3) == 0;
    if (end || isHasty || m_stepsUnderWay > 0) {
        m_memory["under way"] = ++m_stepsUnderWay;
        remember();
    }
    if (end) {
        const int flush = 1 + int(m_random.below(10));
        tell(QStringLiteral("the process will end at flush %1").arg(flush));
        m_disk->endAtFlush(flush, *end);
    }
    const auto screen = m_client->startup->gate().state().screen;
    if (m_random.below(6) == 0)
        meetIncident();
    else if (screen == AuthGate::Screen::signIn && m_random.below(3) > 0)
        signIn();
    else
        m_user->act();
    // The window tells the client that the user wants to close it.
    FakeWindowManager& window = m_client->fakes.windowManager;
    if (window.preventClose && window.calls.removeAll(QStringLiteral("close")) > 0)
        window.events.emit(WindowEvent::Close);
    if (isHasty) {
        for (auto turns = m_random.below(50); turns > 0; --turns)
            QCoreApplication::processEvents();
        return;
    }
    rest();
    m_stepsUnderWay = 0;
    if (end)
        m_disk->end(*end);
}

void RandomLife::signIn() {
    const Account& account = accounts[m_random.below(4) == 0 ? 1 : 0];
    tell(QStringLiteral("signs in as ") + QString::fromUtf8(account.email));
    QWidget* const window = m_client->view.root().window();
    const std::pair<const char*, const char*> fields[] = {{"auth_email_field", account.email},
                                                          {"auth_password_field", account.password}};
    for (const auto& [name, text] : fields)
        if (const auto* field = window->findChild<QWidget*>(QString::fromLatin1(name));
            field && field->isVisible())
            field->findChild<QLineEdit*>()->setText(QString::fromUtf8(text));
    if (auto* const submit = window->findChild<QPushButton*>(QStringLiteral("auth_submit_button")))
        submit->click();
}

void RandomLife::finish() {
    tell(QStringLiteral("the client has ended"));
    expect(
        m_client->windowsSettings.network().isSameAs(WinInetConnectionConfig::fromJson(m_memory["network"])),
        QStringLiteral("the user has lost his network settings"));
    m_disk->end(FrailDisk::End::killed);
}

// What fits the field, and what does not.
QString RandomLife::think(const QString& field) {
    const Account* writer = std::ranges::find_if(
        accounts, [this](const Account& account) { return m_memory["account"] == account.email; });
    const QString word =
        writer == std::end(accounts) ? QStringLiteral("word") : QString::fromUtf8(writer->word);
    const auto oneOf = [this](std::initializer_list<QString> texts) {
        return texts.begin()[m_random.below(texts.size())];
    };
    if (m_random.below(5) == 0)
        return oneOf(
            {QString(), QStringLiteral(" "), word.repeated(200), QStringLiteral("'; DROP TABLE users; --"),
             QStringLiteral("../../") + word, QStringLiteral("🙂 %1 \u202E\u0000").arg(word),
             QStringLiteral("<b>%1</b>&amp;%%2").arg(word), QStringLiteral("-1"), QStringLiteral("99999")});
    if (field.contains(u"port"))
        return QString::number(m_port + 1 + int(m_random.below(6)));
    if (field.contains(u"dns"))
        return oneOf({QStringLiteral("1.1.1.1"), QStringLiteral("8.8.8.8"),
                      QStringLiteral("https://dns.example.com/dns-query")});
    if (field.contains(u"email"))
        return QString::fromUtf8(accounts[m_random.below(2)].email);
    if (field.contains(u"password"))
        return QString::fromUtf8(accounts[m_random.below(2)].password);
    if (field.contains(u"color"))
        return oneOf({QStringLiteral("#2266CC"), QStringLiteral("#ffffff"), QStringLiteral("#123")});
    if (field.contains(u"coupon"))
        return QStringLiteral("WELCOME");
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
    const auto truth = m_clock.now() - m_clockError;
    m_memory["time"] = unixSeconds(truth);
    m_service.control({{"clock_skew", unixSeconds(truth) - unixSeconds(std::chrono::system_clock::now())}});
}

bool RandomLife::isResting() const {
    const ConnectionState& core = services().tunnel.coreService.state();
    const bool isMoving = core.phase() == ConnectionPhase::connecting ||
                          (core.phase() == ConnectionPhase::disconnecting && !core.isCleanupStuck);
    // What a dialog covers may wait for it.
    const QWidget* area = m_client->view.root().window();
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

void RandomLife::rest() {
    constexpr int longest = 600;
    int halfSeconds = 0;
    do {
        setServiceClock();
        m_client->finishRequests();
        m_clock.advance(500ms);
    } while ((++halfSeconds < 3 || !isResting()) && halfSeconds < longest);
    m_client->finishRequests();
    const ConnectionState& core = services().tunnel.coreService.state();
    expect(halfSeconds < longest || core.isReconnecting,
           QStringLiteral("nothing comes to rest: screen %1, phase %2, clean-up %3, %4")
               .arg(int(m_client->startup->gate().state().screen))
               .arg(name(core.phase()))
               .arg(core.isCleanupPending)
               .arg(core.lastError.value_or(QString())));
}

// --- What happens around him ---

std::vector<RandomLife::Incident> RandomLife::faultsOfService() {
    std::vector<Incident> faults;
    const auto add = [this, &faults](const char* story, nlohmann::json fault, int times) {
        fault["times"] = times;
        faults.push_back({story, [this, fault] { m_service.control(fault); },
                          [this] {
                              m_service.control({{"clear_faults", true}});
                              m_service.control({{"fault", "status"},
                                                 {"for", "user.entitlement.watch"},
                                                 {"status", 503},
                                                 {"times", -1}});
                          }});
    };
    add("the service fails", {{"fault", "status"}, {"status", 502}}, -1);
    add("a login page stands before the service", {{"fault", "html"}}, 20);
    add("answers get lost", {{"fault", "lost"}}, 5);
    add("answers are changed on their way", {{"fault", "tampered"}}, 3);
    add("answers come twice", {{"fault", "replayed"}}, 3);
    add("answers are slow", {{"fault", "slow"}, {"ms", 100}}, 10);
    add("the service is too busy", {{"fault", "business"}, {"code", 5000}, {"message", "busy"}}, 4);
    return faults;
}

std::vector<RandomLife::Incident> RandomLife::incidents() {
    const auto tellService = [this](nlohmann::json event) {
        return [this, event] { m_service.control(event); };
    };
    const auto change = [&](nlohmann::json set) {
        return [this, set] {
            m_service.control({{"event", "change_account"}, {"email", accounts[0].email}, {"set", set}});
        };
    };
    const auto setNetwork = [this](ConnectivityKind kind) {
        return [this, kind] { m_client->fakes.connectivity.kinds.set({kind}); };
    };
    const auto scriptCore = [this](const char* text) {
        return [this, text] { writeFileDurably(path("core.json"), text); };
    };
    const auto shiftClock = [this](std::chrono::seconds error) {
        m_clock.setNow(m_clock.now() + error - std::exchange(m_clockError, error));
    };
    std::vector<Incident> all = faultsOfService();
    const std::vector<Incident> others{
        {"the disk is full", [this] { m_disk->setFull(true); }, [this] { m_disk->setFull(false); }},
        {"the clock is wrong",
         [this, shiftClock] {
             constexpr std::chrono::seconds errors[] = {-2h, 2h, 72h, -960h, 43'800h};
             shiftClock(errors[m_random.below(std::size(errors))]);
         },
         [shiftClock] { shiftClock(0s); }},
        {"the network is gone", setNetwork(ConnectivityKind::None), setNetwork(ConnectivityKind::Wifi)},
        {"another network", setNetwork(ConnectivityKind::Ethernet)},
        {"the core dies",
         [this] {
             if (!services().tunnel.coreService.state().isCoreReady)
                 return;
             await(services().core.bindings.callOnWorker({"vlk_end"}));
             services().tunnel.coreService.checkSoon();
         }},
        {"the core does not start",
         scriptCore(R"({"calls": {"vlk_begin": {"result": 3, "error": "out of order"}}})"), scriptCore("{}")},
        {"the core does not stop",
         scriptCore(R"({"calls": {"vlk_end": {"result": 3, "error": "out of order"}}})"), scriptCore("{}")},
        {"a node is down",
         tellService({{"event", "change_nodes"}, {"name", "🇭🇰 Hong Kong 01"}, {"set", {{"down", true}}}}),
         tellService({{"event", "change_nodes"}, {"name", "🇭🇰 Hong Kong 01"}, {"set", {{"down", false}}}})},
        {"the plan has expired", change({{"access", "expired"}, {"subscription_expired", true}}),
         change({{"access", "active"}, {"subscription_expired", false}})},
        {"the account is rich", change({{"balance", 100'000}})},
        {"the device is removed",
         [this] {
             m_memory["hasLeft"] = true;
             remember();
             m_service.control({{"event", "kick_device"}, {"email", accounts[m_random.below(2)].email}});
         }},
        {"the keys are too old", tellService({{"event", "expire_keys"}})},
        {"the service forgets the keys", tellService({{"event", "forget_keys"}})},
        {"the service stops its clients",
         tellService({{"event", "engage_kill_switch"}, {"scope", "airport"}}),
         tellService({{"event", "clear_kill_switch"}})},
        {"a newer version",
         tellService({{"event", "offer_update"}, {"version", "9.0.0"}, {"notes", "Better"}})},
        {"he pays in his browser",
         [this] {
             const nlohmann::json shop = m_service.control({{"report", true}}).at("state").at("shop");
             const std::string newest = shop.value("newest", "");
             if (!newest.empty() && shop.at("orders").at(newest).at("status") == 0)
                 m_service.control({{"event", "pay_order"}});
         }},
        {"he sets a proxy of his own",
         [this] {
             if (services().tunnel.coreService.state().phase() != ConnectionPhase::disconnected ||
                 services().tunnel.coreService.state().isHoldingTraffic)
                 return;
             FakeWindowsSettings& windows = m_client->windowsSettings;
             WinInetConnectionConfig wish{{},
                                          std::uint32_t(1 + 2 * m_random.below(8)),
                                          QStringLiteral("10.0.0.%1:3128").arg(m_random.below(250)),
                                          QStringLiteral("*.home"),
                                          {}};
             if (wish.flags & WinInetConnectionConfig::autoProxyUrl)
                 wish.autoUrl = QStringLiteral("http://pac.test/");
             windows.userSets(wish);
             windows.onDisk = windows.machine;
             m_memory["network"] = windows.network().toJson();
             remember();
         }},
        {"another program has the port",
         [this] {
             m_otherProgram.emplace();
             m_otherProgram->listen(QHostAddress::LocalHost,
                                    quint16(services().storage.settings.current().localHttpPort));
         },
         [this] { m_otherProgram.reset(); }},
        {"the computer sleeps",
         [this] {
             m_clock.setNow(m_clock.now() + 8h);
             setServiceClock();
             MethodChannel(m_client->engine.messenger(), "com.tolvenarx.app/desktop_power")
                 .invokeMethod("systemDidWake");
         }},
        {"the window is hidden",
         [this] { m_client->fakes.windowManager.lifecycleState.set(LifecycleState::Hidden); },
         [this] { m_client->fakes.windowManager.lifecycleState.set(LifecycleState::Resumed); }},
        {"the window gets another size",
         [this] {
             constexpr QSize sizes[] = {{800, 600}, {1000, 720}, {1280, 800}};
             m_client->view.root().window()->resize(sizes[m_random.below(3)]);
         }},
        {"he chooses a file",
         [this] {
             const QString file = path("rules.txt");
             writeFileDurably(file, think({}).toUtf8() + "\nDOMAIN,blocked.example.com,REJECT\n");
             m_client->fakes.fileSelection.path = m_random.below(3) > 0 ? file : path("missing");
         }},
        {"he quits by the tray",
         [this] {
             for (const TrayMenuItem& item : QList(m_client->fakes.tray.menu))
                 if (item.key == u"quit")
                     m_client->fakes.tray.menuClicks.emit(item.id);
         }},
        {"he logs off", [this] {
             if (!m_client->fakes.windowManager.beforeSessionEnds)
                 return;
             const Task<> ending = m_client->fakes.windowManager.beforeSessionEnds();
             runUntil([&ending] { return ending.isFinished(); });
             m_disk->end(FrailDisk::End::killed);
         }}};
    all.insert(all.end(), others.begin(), others.end());
    return all;
}

void RandomLife::meetIncident() {
    const std::size_t index = m_random.below(m_incidents.size());
    const Incident& incident = m_incidents[index];
    if (m_running.contains(index))
        return;
    tell(QString::fromUtf8(incident.story));
    if (incident.end)
        m_running[index] = m_step + 1 + int(m_random.below(8));
    incident.begin();
}

void RandomLife::endIncidents(int step) {
    std::erase_if(m_running, [&](const auto& running) {
        if (running.second > step)
            return false;
        tell(QStringLiteral("over: ") + QString::fromUtf8(m_incidents[running.first].story));
        m_incidents[running.first].end();
        return true;
    });
}

// --- What he relies on ---

void RandomLife::check() {
    if (isResting() && !services().tunnel.coreService.state().isCleanupPending) {
        checkScreen();
        checkNetwork();
    }
    checkAccount();
    checkService();
    // He is told when they may get lost.
    m_memory[services().storage.settings.hasUnsaved().value() ? "unsaved" : "facts"] = facts();
    if (!services().storage.settings.hasUnsaved().value())
        m_memory.erase("unsaved");
    m_memory["under way"] = 0;
    remember();
}

void RandomLife::checkScreen() {
    const ConnectionState& core = services().tunnel.coreService.state();
    const bool isConnected = core.phase() == ConnectionPhase::connected;
    expect(isConnected == (services().connection.controller.shown().status == ConnectionStatus::connected),
           QStringLiteral("the screen says something else than the core, which is ") + name(core.phase()));
    QWidget* const window = m_client->view.root().window();
    const auto* button = window->findChild<QWidget*>(QStringLiteral("home_connect_button"));
    if (!button || !button->isVisible())
        return;
    const AppLocalizations& strings = *appStringsOf(button);
    for (const QLabel* label : window->findChildren<QLabel*>())
        if (label->isVisible())
            expect(label->text() != (isConnected ? strings.statusDisconnected() : strings.statusConnected()),
                   QStringLiteral("the home page says \"%1\"").arg(label->text()));
}

void RandomLife::checkNetwork() {
    const ConnectionState& core = services().tunnel.coreService.state();
    const WinInetConnectionConfig now = m_client->windowsSettings.network();
    const QString found = QString::fromStdString(now.toJson().dump());
    if (!core.isRunning && !core.isHoldingTraffic)
        expect(now.isSameAs(WinInetConnectionConfig::fromJson(m_memory["network"])),
               QStringLiteral("the user has lost his network settings, and has ") + found);
    if (core.isRunning && core.tunnelMode == TunnelMode::systemProxy && !core.systemProxyError)
        expect(now.server.contains(QString::number(core.httpPort)),
               QStringLiteral("connected, but the system goes past it: ") + found);
    QTcpSocket program;
    program.connectToHost(QHostAddress::LocalHost, quint16(core.httpPort));
    const bool isListening = program.waitForConnected();
    expect(isListening == core.isRunning || m_otherProgram || core.httpPort == Settings().localHttpPort,
           isListening ? QStringLiteral("disconnected, but the core listens")
                       : QStringLiteral("connected, but the core does not listen"));
}

void RandomLife::checkAccount() {
    const AuthGate& gate = m_client->startup->gate();
    if (gate.state().screen == AuthGate::Screen::issue)
        return;
    expect(gate.isSignedIn() || m_memory["account"] == "" || m_memory.value("hasLeft", false),
           QStringLiteral("the login is lost"));
    if (!gate.isSignedIn()) {
        m_memory["account"] = "";
        m_memory["hasLeft"] = false;
        return;
    }
    const Json* const user = services().account.session.cachedUserInfo();
    if (!user || !user->contains("email"))
        return;
    const bool isNew = std::exchange(m_memory["account"], (*user)["email"]) != (*user)["email"];
    for (const Account& account : accounts)
        if (m_memory["account"] != account.email)
            checkOthersAreHidden(account.word, isNew);
}

void RandomLife::checkOthersAreHidden(const char* word, bool isNew) {
    for (const QWidget* widget : m_client->view.root().window()->findChildren<QWidget*>())
        for (const char* property : {"text", "plainText", "toolTip", "accessibleName"})
            expect(!widget->property(property).toString().contains(QLatin1StringView(word)),
                   QStringLiteral("something of another account is shown: ") +
                       widget->property(property).toString());
    if (!isNew)
        return;
    const QByteArray stored = everythingStored(services());
    const qsizetype place = stored.indexOf(word);
    expect(place < 0, QStringLiteral("something of another account is stored: ") +
                          QString::fromUtf8(stored.mid(std::max<qsizetype>(place - 80, 0), 160)));
}

// Nothing that has happened keeps him from connecting once all is well again.
void RandomLife::checkWayToNetwork() {
    tell(QStringLiteral("all is well again, and he wants to connect"));
    endIncidents(std::numeric_limits<int>::max());
    const AuthGate& gate = m_client->startup->gate();
    do
        rest();
    while (gate.state().screen == AuthGate::Screen::issue);
    if (!gate.isSignedIn()) {
        await(services().account.auth.login(QString::fromUtf8(accounts[0].email),
                                            QString::fromUtf8(accounts[0].password)));
        await(m_client->startup->gate().completeLogin());
        rest();
    }
    // Some nodes cannot serve a chain. Connecting says so then, and he turns it off.
    await(services().nodes.userSubscriptions.disableChain());
    const ConnectionState& core = services().tunnel.coreService.state();
    for (int tries = 0; tries < 3 && core.phase() != ConnectionPhase::connected; ++tries) {
        services().connection.controller.toggle().detach();
        rest();
    }
    expect(core.phase() == ConnectionPhase::connected,
           QStringLiteral("he cannot connect: ") +
               services().connection.controller.shown().text.in(m_client->view.root().window()));
    check();
}

void RandomLife::checkService() {
    for (const std::string& complaint : m_service.complaints())
        expect(false, QStringLiteral("the service complains: ") + QString::fromStdString(complaint));
    const nlohmann::json orders = m_service.control({{"report", true}}).at("state").at("shop").at("orders");
    std::map<std::string, int> unpaid;
    for (const auto& [id, order] : orders.items())
        if (order.at("status") == 0 &&
            ++unpaid[order.at("email").get<std::string>() + order.at("plan_id").dump()] > 1)
            expect(false, QStringLiteral("a plan was ordered twice: ") + QString::fromStdString(id));
}

void RandomLife::checkSecrets(const nlohmann::json& service) {
    QList<QByteArray> secrets;
    for (const Account& account : accounts)
        secrets += account.password;
    for (const char* kind : {"sessions", "credentials"})
        for (const auto& [secret, ignored] : service.at(kind).items())
            secrets += QByteArray::fromStdString(secret);
    for (QDirIterator files(path("client"), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
         files.hasNext();) {
        const QString file = files.next();
        const QByteArray content = readFile(file);
        for (const QByteArray& secret : secrets)
            expect(!content.contains(secret), QStringLiteral("a secret lies in the clear in ") + file);
    }
}

Json RandomLife::facts() const {
    const Settings& settings = services().storage.settings.current();
    Json facts{{"language", settings.language},
               {"theme", name(settings.themeMode)},
               {"colours", settings.themeColors.toJsonText()},
               {"connects at the start", settings.autoConnect},
               {"kill switch", settings.killSwitch},
               {"notifications", settings.notifications},
               {"route mode", name(settings.routeMode)},
               {"tunnel mode", name(settings.tunnelMode)},
               {"intranet names", settings.allowIntranetDns},
               {"strict UDP", settings.udpFailLoud.value_or(false)},
               {"name servers", settings.customDnsServers.join(u' ')},
               {"SOCKS", settings.enableSocksProxy},
               {"shared in the LAN", settings.lanProxyEnabled},
               {"ports", QStringLiteral("%1 %2").arg(settings.localHttpPort).arg(settings.localSocksPort)},
               {"favourites", settings.favoriteNodes},
               {"last node", settings.lastUsedNode},
               {"connections", settings.connectionHistory.size()}};
    facts["personal nodes"] = Json::array();
    for (const UserSubscription& subscription : services().nodes.userSubscriptions.subscriptions())
        facts["personal nodes"].push_back(subscription.url);
    if (!m_client->startup->gate().isSignedIn())
        return facts;
    facts["rules"] = Json::array();
    for (const RuleSnapshot& group : await(services().rules.subscriptions.enabledRules()))
        if (group.subscription.source == RuleSubscriptionSource::user_managed)
            for (const RuleTextList& rules :
                 {group.pack.directDomains, group.pack.blockDomains, group.pack.proxyDomains})
                for (const std::string_view rule : rules)
                    facts["rules"].push_back(group.subscription.name + u' ' +
                                             QString::fromUtf8(rule.data(), qsizetype(rule.size())));
    return facts;
}

// At the start: what was confirmed to him is still there. Each step that was under way may have changed one
// of them.
void RandomLife::checkFacts() {
    if (!m_memory.contains("facts") || m_client->startup->gate().state().screen == AuthGate::Screen::issue)
        return;
    const Json now = facts();
    const Json unsaved = m_memory.value("unsaved", Json::object());
    QStringList lost;
    for (const auto& [fact, value] : m_memory["facts"].items()) {
        if (now.contains(fact) && !isKept(value, now[fact]) && now[fact] != unsaved.value(fact, value))
            lost += QStringLiteral("%1 was %2 and is %3")
                        .arg(QString::fromStdString(fact), QString::fromStdString(value.dump()),
                             QString::fromStdString(now[fact].dump()));
    }
    expect(lost.size() <= m_memory.value("under way", 0), lost.join(QStringLiteral("; ")));
}

// --- His story ---

void RandomLife::tell(const QString& story) {
    if (story.contains(u"logout") || story.contains(u"device_remove")) {
        m_memory["hasLeft"] = true;
        remember();
    }
    std::cout << "step " << m_step << ": " << story.toStdString() << std::endl;
}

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
    writeFileDurably(path("memory.json"), jsonBytes(m_memory));
}

void RandomLife::saveRegistry(FrailDisk::End how) {
    FakeWindowsSettings& windows = m_client->windowsSettings;
    const FakeWindowsSettings::Machine left =
        how == FrailDisk::End::withoutPower && m_step % 2 == 0 ? windows.onDisk : windows.machine;
    Json memory = parseJsonOrThrow(readFile(path("memory.json")));
    memory["registry"] = {{"values", valuesJson(left.values)},
                          {"imported", valuesJson(left.imported)},
                          {"network", left.network.toJson()}};
    writeFileDurably(path("memory.json"), jsonBytes(memory));
}

} // namespace vossik
