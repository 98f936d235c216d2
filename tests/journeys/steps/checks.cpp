// What the user relies on.
#include "tests/journeys/everything_stored.h"
#include "tests/journeys/steps/random_life.h"
#include "tests/support/http_server.h"
#include "tunnel/lan_proxy_creds.h"
#include "ui/common/dialogs.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QLabel>
#include <QRegularExpression>
#include <QTcpSocket>
#include <arpa/inet.h>

namespace vossik {

using namespace std::chrono_literals;

// Of a list nothing may be missing, and a number must not shrink.
static bool isKept(const Json& fact, const Json& now) {
    // Order and additions do not matter: ["a", "b"] is kept in ["b", "c", "a"], but not in ["a",
    // "c"].
    if (fact.is_array())
        return std::ranges::all_of(
            fact, [&now](const Json& part) { return std::ranges::find(now, part) != now.end(); });
    // A history of 4 connections may become 5, not 3. Texts and switches have to be equal.
    return fact.is_number() ? now >= fact : now == fact;
}

// Compares the client with the service and with m_memory, then renews m_memory for the next time.
// The checks come first because several of them read what the last lines overwrite.
void RandomLife::check() {
    // Screen and system settings follow the core with a delay, so they are compared only when
    // nothing is on its way.
    if (isResting() && !services().tunnel.coreService.state().isCleanupPending) {
        checkScreen();
        checkNetwork();
    }
    checkListeners();
    // While nothing is wrong around him
    const ConnectionState& core = services().tunnel.coreService.state();
    // Session, node and route mode in one text: when any of them changes, the traffic may go
    // another way and has to be looked at again.
    const QString way = core.connectionSessionId + (core.activeNode ? core.activeNode->name() : QString()) +
                        name(core.effectiveRouteMode);
    // The order of the two conditions matters. While something is wrong the new way is not noted,
    // so it still counts as new, and is checked, once all is well.
    if (m_running.empty() && std::exchange(m_way, way) != way)
        checkTraffic();
    checkAccount();
    // Some 40 are usual.
    expect(QDir(QStringLiteral("/proc/self/fd")).entryList(QDir::AllEntries | QDir::System).size() < 200,
           QStringLiteral("too many files are open"));
    // Asked once, so that the three checks below judge the same moment.
    const nlohmann::json service = askService();
    checkPayments(service);
    checkTexts(service);
    checkService(service);
    // He is told when they may get lost.
    m_memory[services().storage.settings.hasUnsaved().value() ? "unsaved" : "facts"] = facts();
    // While something is unsaved, "facts" keeps the last state that was saved and "unsaved" the
    // newer one, and checkFacts() accepts either. Once all is saved the second would only excuse a
    // loss.
    if (!services().storage.settings.hasUnsaved().value())
        m_memory.erase("unsaved");
    // checkService() has just used the number of steps, so it may not be cleared earlier. From
    // here on the steps count anew.
    m_memory["under way"] = 0;
    remember();
}

// Holds the window and the tray against the state of the core. Parts that are not there or not
// visible are passed over, since he may be on another page.
void RandomLife::checkScreen() {
    const ConnectionState& core = services().tunnel.coreService.state();
    const bool isConnected = core.phase() == ConnectionPhase::connected;
    // Compared in both directions: a core that is still connecting may not be shown as connected,
    // nor a connected one as anything else.
    expect(isConnected ==
               (services().connection.controller.shown().status == ShellConnectionState::connected),
           QStringLiteral("the screen says something else than the core, which is ") + name(core.phase()));
    // The tray should offer only the way out of the present state: "connect" must be missing while
    // connected, "disconnect" otherwise.
    const auto offers = [&menu = m_client->fakes.tray.menu](QStringView key) {
        return std::ranges::any_of(menu, [key](const TrayMenuItem& item) { return item.key == key; });
    };
    // He also gets his own network back there, while a lost connection holds it.
    expect(!offers(isConnected ? u"connect" : u"disconnect") || core.isHoldingTraffic ||
               core.autoReconnectPending,
           QStringLiteral("the tray says something else than the core"));
    QWidget* const window = m_client->view.root().window();
    const auto* button = window->findChild<QWidget*>(QStringLiteral("home_connect_button"));
    if (!button || !button->isVisible())
        return;
    // The words in the language that this button has now, as he may have changed it.
    const AppLocalizations& strings = *appStringsOf(button);
    // Looks for the opposite word as the whole text of a label. "Disconnected" fails while
    // connected, a sentence that contains it does not.
    for (const QLabel* label : window->findChildren<QLabel*>())
        if (label->isVisible())
            expect(label->text() != (isConnected ? strings.statusDisconnected() : strings.statusConnected()),
                   QStringLiteral("the home page says \"%1\"").arg(label->text()));
    const auto* const route = window->findChild<QAbstractButton*>(QStringLiteral("home_selected_route"));
    if (!isConnected || !route || !route->isVisible())
        return;
    // A connection without an active node fails here too, before its name is asked for.
    expect(core.activeNode && route->text().contains(core.activeNode->name()),
           QStringLiteral("connected by %1, and the home page says \"%2\"")
               .arg(core.activeNode ? core.activeNode->name() : QString(), route->text()));
    const auto* const global = window->findChild<QAbstractButton*>(QStringLiteral("route_mode_global"));
    expect(!global || global->isChecked() == (core.effectiveRouteMode == RouteMode::global),
           QStringLiteral("the home page shows another route mode than ") + name(core.effectiveRouteMode));
}

// Each time he is told that he has paid, he has.
void RandomLife::checkPayments(const nlohmann::json& service) {
    const QWidget* const window = m_client->view.root().window();
    const QList<QLabel*> labels = window->findChildren<QLabel*>();
    const bool isTold = std::ranges::any_of(labels, [](const QLabel* label) {
        const AppLocalizations* const strings = appStringsOf(label);
        return label->isVisible() && strings &&
               (label->text().contains(strings->paymentSuccessful()) ||
                label->text() == strings->paymentSuccessfulPlanActive());
    });
    const nlohmann::json& shop = service.at("shop");
    const std::size_t payments = shop.at("payments").size();
    // exchange() stands first so that the flag is cleared on each call, even when the rest does
    // not apply. The question thus counts for one check, and for an order that the service still
    // has at status 0.
    const bool isUnpaid = std::exchange(m_isAskingForPayment, false) &&
                          shop.at("orders").contains(m_orderToPay) &&
                          shop.at("orders").at(m_orderToPay).at("status") == 0;
    // Counted per airport, since each has payments of its own.
    Json& known = m_memory["payments" + std::string(m_airport.id)];
    // Only when the message appears, not while it stays. m_isToldOfPayment is set here and goes
    // back below once the message is gone, so that the next one counts again.
    if (isTold && !std::exchange(m_isToldOfPayment, isTold)) {
        const std::size_t told = known.is_null() ? 0 : known.get<std::size_t>();
        expect(!isUnpaid && payments > told, QStringLiteral("he is told of a payment that he has not made"));
        // One more than before, not the number at the service: with 3 payments there and 1 told
        // of, this gives 2, and the next message still passes because 3 > 2.
        known = told + 1; // of some he hears only later
    }
    m_isToldOfPayment = isTold;
}

// What he reads makes sense and is no secret, nor is what the client prints.
void RandomLife::checkTexts(const nlohmann::json& service) {
    // Finds places that were never filled, such as "%1" or "{name}", empty values as whole words,
    // and names from the code such as "TimeoutError". The word "Error" alone passes, as it needs a
    // letter before it.
    static const QRegularExpression nonsense(
        QStringLiteral(R"(%[\dn]|\{\w*\}|\b(null|nan|undefined)\b|std::|\w(Error|Exception)\b)"));
    QStringList texts;
    // Goes through all widgets by property name, as many kinds have a text of their own. A
    // property that a widget lacks gives an empty text. Input fields are left out, because they
    // hold what he types.
    for (const QWidget* widget : m_client->view.root().window()->findChildren<QWidget*>())
        if (widget->isVisible())
            for (const char* property : {"text", "toolTip", "accessibleName"})
                if (!qobject_cast<const QLineEdit*>(widget))
                    texts += widget->property(property).toString();
    // The same text often stands in several properties. Once is enough, and the search for secrets
    // below gets shorter.
    texts.removeDuplicates();
    // What he has named himself may look like nonsense and is still right.
    for (const QString& text : texts)
        expect(!text.contains(nonsense) || isHis(text), QStringLiteral("he reads ") + text);
    {
        // Others may print at the same time, so the size and the lines have to be read under one
        // lock.
        const std::lock_guard lock(m_client->printing);
        // Takes the new lines only: with 120 read and 130 there, sliced(120) gives the last ten.
        // m_linesRead must therefore never be larger than what is there. These lines join after
        // the search for nonsense, so they are searched for secrets alone.
        texts += m_client->printed.sliced(std::exchange(m_linesRead, m_client->printed.size()));
    }
    const QByteArray all = texts.join(u'\n').toUtf8();
    for (const QByteArray& secret : secretsOf(service))
        expect(!all.contains(secret), QStringLiteral("a secret is shown or printed: ") +
                                          QString::fromUtf8(all.mid(all.indexOf(secret) - 80, 200)));
}

// Whether he has written it, whatever it says.
bool RandomLife::isHis(const QString& text) const {
    return std::ranges::any_of(m_airport.accounts, [&text](const Account& account) {
        return text.contains(QLatin1StringView(account.word));
    });
}

// Compares the proxy settings of the system with the core, then tries the port of the core itself.
// While the settings are locked the client cannot put them right, so nothing is asked of them.
void RandomLife::checkNetwork() {
    if (m_areWindowsSettingsLocked)
        return;
    const ConnectionState& core = services().tunnel.coreService.state();
    const WinInetConnectionConfig now = m_client->windowsSettings.network();
    const QString found = QString::fromStdString(now.toJson().dump());
    // Neither running nor holding, the client has no business in his network: it must be as it was
    // remembered, down to the last setting.
    if (!core.isRunning && !core.isHoldingTraffic)
        expect(now.sameAs(WinInetConnectionConfig::fromJson(m_memory["network"])),
               QStringLiteral("the user has lost his network settings, and has ") + found);
    // Only in the mode that uses the system's proxy, and not when the core itself reports that it
    // could not set it.
    if (core.isRunning && core.activeTunnelMode == TunnelMode::systemProxy && !core.systemProxyDegradedError)
        expect(leadsToClient(now) || isGoingOwnWay(),
               QStringLiteral("connected, but the system goes past it: ") + found);
    // Asks the port and not the state: a core may believe that it runs while nothing answers.
    QTcpSocket program;
    program.connectToHost(QHostAddress::LocalHost, quint16(core.httpPort));
    const bool isListening = program.waitForConnected();
    // A holding core has to listen as well. Another program may have taken the port, and a port
    // that is still the default one proves nothing here.
    expect(isListening == (core.isRunning || core.isHoldingTraffic) || m_otherProgram ||
               core.httpPort == Settings().localHttpPort,
           isListening ? QStringLiteral("disconnected, but the core listens")
                       : QStringLiteral("connected, but the core does not listen"));
}

bool RandomLife::leadsToClient(const WinInetConnectionConfig& network) const {
    // The address must be there and the proxy switched on, as Windows keeps the address when it is
    // switched off. The text may name several servers, so it is searched, not compared.
    return network.flags & WinInetConnectionConfig::proxy &&
           network.server.contains(
               QStringLiteral("127.0.0.1:%1").arg(services().tunnel.coreService.state().httpPort));
}

// He has set a proxy of his own while he was connected.
bool RandomLife::isGoingOwnWay() const {
    // Bound to the session in which he did it, so the excuse ends by itself with the next
    // connection.
    return m_sessionOfOwnProxy == services().tunnel.coreService.state().connectionSessionId;
}

// At every moment: nothing goes past a lost connection when he has forbidden it.
void RandomLife::checkHeldTraffic() {
    const ConnectionState& core = services().tunnel.coreService.state();
    const bool isKillSwitchOn = services().storage.settings.current().killSwitch;
    // The promise is noted while he is connected, since a lost connection no longer tells whether
    // it was guarded. It ends when he turns the kill switch off, when no reconnect is pending, or
    // when the settings are locked.
    if (core.phase() == ConnectionPhase::connected)
        m_isGuarded = isKillSwitchOn && core.activeTunnelMode != TunnelMode::proxyOnly;
    else if (!isKillSwitchOn || !core.autoReconnectPending || m_areWindowsSettingsLocked)
        m_isGuarded = false;
    // Trusts the core when it says that it holds the traffic, but also checks when it says nothing
    // and the noted promise still stands.
    const bool isHeld = core.isHoldingTraffic || (m_isGuarded && core.autoReconnectPending);
    if (!isHeld || m_areWindowsSettingsLocked || core.systemProxyDegradedError)
        return;
    const WinInetConnectionConfig now = m_client->windowsSettings.network();
    // Any port of this computer blocks, even one where nobody listens, because a program then gets
    // nowhere. The exception is the port of the other program, which might let the traffic out.
    const bool isBlocked =
        now.flags & WinInetConnectionConfig::proxy && now.server.contains(QStringLiteral("127.0.0.1:")) &&
        !(m_otherProgram && now.server.endsWith(QStringLiteral(":%1").arg(m_otherProgram->serverPort())));
    expect(isBlocked || isGoingOwnWay(),
           QStringLiteral("the connection is lost, and his traffic goes past the kill switch: ") +
               QString::fromStdString(now.toJson().dump()));
}

// Only what he shares is open to others in his network.
void RandomLife::checkListeners() {
    const ConnectionState& core = services().tunnel.coreService.state();
    const Settings& settings = services().storage.settings.current();
    if (settings.lanProxyEnabled)
        return;
    // The list covers all sockets of this network, not those of the process alone, so the ports
    // are compared below. The first line holds the headings.
    for (const QByteArray& line : readFile(QStringLiteral("/proc/self/net/tcp")).split('\n').sliced(1)) {
        const QByteArrayList fields = line.simplified().split(' ');
        constexpr const char* listening = "0A";
        // Also passes over the empty line at the end, which has no fields to index.
        if (fields.size() < 4 || fields[3] != listening)
            continue;
        // Address and port stand there in hexadecimal, as in "0100007F:1F90", which is port 8080.
        const QByteArrayList place = fields[1].split(':');
        const int port = place[1].toInt(nullptr, 16);
        const bool isLocal = (ntohl(place[0].toUInt(nullptr, 16)) >> 24) == 127;
        expect(isLocal || (port != core.httpPort && port != core.socksPort),
               QStringLiteral("others in the network can use port %1").arg(port));
    }
}

void RandomLife::checkAccount() {
    const AuthGate& gate = m_client->startup->gate();
    // On this screen it is not settled whether he is signed in, so nothing can be said about his
    // account.
    if (gate.state().screen == AuthGate::Screen::issue)
        return;
    // Being signed out is right only if he was so before, has left, or was about to. This has to
    // come before "wantsToLeave" is cleared below.
    expect(gate.isSignedIn() || m_memory["account"] == "" || m_memory.value("hasLeft", false) ||
               m_memory.value("wantsToLeave", false),
           QStringLiteral("the login is lost"));
    const QList<DialogBarrier*> dialogs = m_client->view.root().window()->findChildren<DialogBarrier*>();
    if (!gate.isLeaving() && std::ranges::none_of(dialogs, &QWidget::isVisible))
        m_memory["wantsToLeave"] = false; // he has left, or thought better of it
    if (!gate.isSignedIn()) {
        QGuiApplication::clipboard()->clear(); // what the next one pastes or imports is his own
        m_client->fakes.fileSelection.path.clear();
        // With this the next sign-in counts as a new account, even if it is the same one.
        m_memory["account"] = "";
        m_memory["hasLeft"] = false;
        return;
    }
    const Json* const user = services().account.session.cachedUserInfo();
    if (!user || !user->contains("email"))
        return;
    // exchange() gives the account of the last check while storing the present one, so isNew is
    // true just once after a change.
    const bool isNew = std::exchange(m_memory["account"], (*user)["email"]) != (*user)["email"];
    for (const Airport& airport : airports)
        for (const Account& account : airport.accounts)
            if (m_memory["account"] != account.email) // at another airport he may still be signed in
                checkOthersAreHidden(account.word, isNew && &airport == &m_airport);
}

void RandomLife::checkOthersAreHidden(const char* word, bool isNew) {
    // Hidden widgets are searched too, unlike in checkTexts(): what lies in one could be shown at
    // any moment.
    for (const QWidget* widget : m_client->view.root().window()->findChildren<QWidget*>())
        for (const char* property : {"text", "plainText", "toolTip", "accessibleName"})
            expect(!widget->property(property).toString().contains(QLatin1StringView(word)),
                   QStringLiteral("something of another account is shown: ") +
                       widget->property(property).toString());
    if (!isNew)
        return;
    const QByteArray stored = everythingStored(services());
    const qsizetype place = stored.indexOf(word);
    // Some 80 bytes on both sides, so that the message tells which entry it is. max() keeps the
    // start inside when the word lies near the beginning.
    QString around = QString::fromLatin1(stored.mid(std::max<qsizetype>(place - 80, 0), 160));
    // What is stored may be binary, and the message has to stay readable.
    std::ranges::replace_if(around, [](QChar letter) { return !letter.isPrint(); }, u'.');
    expect(place < 0, QStringLiteral("something of another account is stored: ") + around);
}

// Nothing that has happened keeps him from connecting once all is well again.
void RandomLife::checkWayToNetwork() {
    tell(QStringLiteral("all is well again, and he wants to connect"));
    // The largest number ends all incidents, however long they were still meant to last.
    endIncidents(std::numeric_limits<int>::max());
    const AuthGate& gate = m_client->startup->gate();
    // Waits at least once, and on until the client has found out whether he is signed in.
    do
        rest();
    while (gate.state().screen == AuthGate::Screen::issue);
    // Without a connection the checks below would only fail for the same reason.
    if (!connectForSure())
        return;
    buyWithoutAnswer();
    buyAgain();
    // Called directly, because check() skips the traffic when the way is the same as before.
    checkTraffic();
    check();
    checkAgreement();
    checkSecrets();
    if (!connectForSure()) // the news may have been that his session has ended
        return;
    checkSharing();
    checkLostConnection();
    if (services().policies.coreBundles.bundleRuntimeCapability()) // old cores cannot judge it
        checkWordOfService();
}

// False when he has to wait for a newer core.
bool RandomLife::connectForSure() {
    // Some nodes cannot serve a chain. Connecting says so then, and he turns it off.
    await(services().nodes.userSubscriptions.disableChain());
    const AuthGate& gate = m_client->startup->gate();
    const ConnectionState& core = services().tunnel.coreService.state();
    // Four tries, each from a state that is not connected. toggleConnection() would otherwise end
    // a connection that has just come up.
    for (int tries = 0; tries < 4 && core.phase() != ConnectionPhase::connected; ++tries) {
        if (tries == 3)
            waitForNews(); // such as that his session has ended
        // Asked in each round: a try or the news before the last one may have shown that his
        // session is over.
        if (!gate.isSignedIn())
            signInForSure();
        services().connection.controller.toggleConnection().detach();
        rest();
    }
    // A right answer and no failure, so it is told and not expected away.
    if (const std::optional<ServicePause> pause = services().policies.pause();
        pause && pause->needsCoreUpdate) {
        tell(QStringLiteral("he is told that it takes a newer core"));
        return false;
    }
    expect(core.phase() == ConnectionPhase::connected,
           QStringLiteral("he cannot connect: ") +
               services().connection.controller.shown().text.in(m_client->view.root().window()));
    return core.phase() == ConnectionPhase::connected;
}

// Others use it for as long as he lets them.
void RandomLife::checkSharing() {
    tell(QStringLiteral("he shares his connection for a moment"));
    SettingsService& settings = services().storage.settings;
    // Saved before sharing starts, so that the port never opens to others without a name and a
    // password.
    await(services().tunnel.coreService.lanProxyCreds().save(QStringLiteral("guest"),
                                                             QStringLiteral("guest_secret")));
    // The second round is the one that proves something: checkListeners() returns at once while
    // sharing is on, and looks at the ports after it has been turned off.
    for (const bool isShared : {true, false}) {
        await(settings.setLanProxyEnabled(isShared));
        // The running core keeps the listeners that it began with until it is started again.
        services().connection.controller.restartToApplyProxyPorts().detach();
        rest();
        checkListeners();
    }
}

// With his kill switch on he is held until the connection is back.
void RandomLife::checkLostConnection() {
    tell(QStringLiteral("he has a kill switch, and the core dies and starts again only later"));
    await(services().storage.settings.setKillSwitch(true));
    rest();
    // Written before the core is ended, so that already the first attempt to reconnect fails.
    writeFileDurably(path("core.json"), R"({"calls": {"vlk_begin": {"result": 3}}})");
    // Ends the core behind the back of the client, which still believes that it is connected until
    // the probe below.
    await(services().core.bindings.callOnWorker({"vlk_end"}));
    services().tunnel.coreService.requestExpeditedLivenessProbe();
    for (int halfSeconds = 0; halfSeconds < 20; ++halfSeconds)
        passTime();
    // Without the entry a begin succeeds again, and the client has to come back by itself: nobody
    // presses anything here.
    writeFileDurably(path("core.json"), "{}");
    rest();
    const ConnectionState& core = services().tunnel.coreService.state();
    expect(core.phase() == ConnectionPhase::connected,
           QStringLiteral("a lost connection does not come back, but is ") + name(core.phase()));
}

// Whom the service stops has no connection a quarter of an hour later, and gets none until it lets him.
void RandomLife::checkWordOfService() {
    tell(QStringLiteral("the service stops all its clients"));
    m_service.control({{"event", "engage_kill_switch"}});
    // The client is not told at once but has to ask, and this gives it the quarter of an hour in
    // which it must have done so.
    waitForNews();
    const ConnectionState& core = services().tunnel.coreService.state();
    expect(core.phase() == ConnectionPhase::disconnected,
           QStringLiteral("the service has stopped him, and his connection is ") + name(core.phase()));
    // He tries all the same. Staying disconnected has to be the doing of the client, not of his
    // patience.
    services().connection.controller.toggleConnection().detach();
    rest();
    expect(core.phase() == ConnectionPhase::disconnected,
           QStringLiteral("the service has stopped him, and he could connect"));
    tell(QStringLiteral("the service lets them"));
    m_service.control({{"event", "clear_kill_switch"}});
    waitForNews();
    // The result is not needed, as it raises the failure itself.
    connectForSure();
}

// A program that uses the system's proxy gets its page, and that by the node that he is told.
void RandomLife::checkTraffic() {
    const ConnectionState& core = services().tunnel.coreService.state();
    if (core.phase() != ConnectionPhase::connected || !core.activeNode)
        return;
    // Asked from the service, which knows the true address of each node, while the client knows
    // only what it was given.
    const nlohmann::json nodes = askService().at("nodes");
    const auto node = std::ranges::find(nodes, nlohmann::json(core.activeNode->name().toStdString()),
                                        [](const auto& known) { return known.at("name"); });
    if (node == nodes.end() || core.chainExitActive) // his own lead nowhere
        return;
    // Tells the visitor the address he comes from. The full stop marks the end of the page, for
    // the loop below and for the comparison.
    const HttpServer site([](QSslSocket& visitor, const QByteArray&) {
        visitor.write(HttpServer::answer("from " + visitor.peerAddress().toString().toLatin1() + '.'));
    });
    QTcpSocket program;
    program.connectToHost(QHostAddress::LocalHost, quint16(core.httpPort));
    // The whole address in the first line is how a program asks a proxy. It is written before the
    // connection stands, and the socket keeps it until then.
    program.write("GET http://localhost:" + QByteArray::number(site.serverPort()) +
                  "/ HTTP/1.1\r\nHost: localhost\r\n\r\n");
    QByteArray page;
    runUntil([&] {
        page += program.readAll();
        // A refused or broken connection ends the wait as well, and the comparison then shows how
        // far the page came.
        return page.endsWith('.') || program.state() == QAbstractSocket::UnconnectedState;
    });
    const std::string address = node->at("address");
    // The service has another way to most of them, at the address of the next one.
    const std::string otherWay =
        (std::next(node) == nodes.end() ? nodes.front() : *std::next(node)).at("address");
    const bool hasOtherWay = !node->at("link").get<std::string>().starts_with("morvane:");
    expect(page.endsWith("from " + QByteArray::fromStdString(address) + '.') ||
               (hasOtherWay && page.endsWith("from " + QByteArray::fromStdString(otherWay) + '.')),
           QStringLiteral("connected by %1 at %2, and a page says: ")
                   .arg(core.activeNode->name(), QString::fromStdString(address)) +
               QString::fromUtf8(page));
}

void RandomLife::signInForSure() {
    const std::string email = m_airport.accounts[0].email;
    // The password comes from the service and not from the list of accounts, as it may have been
    // changed on the way.
    await(services().account.auth.login(
        QString::fromStdString(email),
        QString::fromStdString(askService().at("accounts").at(email).at("password"))));
    await(m_client->startup->gate().completeLogin());
    rest();
}

// As long as it may take until client and service know all of each other.
void RandomLife::waitForNews() {
    // 90 steps of 10 seconds instead of one leap, so that timers can go off in between and their
    // requests be answered. The clock of the service is set in each step to go along.
    for (int seconds = 0; seconds < 900; seconds += 10) {
        setServiceClock();
        m_clock.advance(10s);
        m_client->finishRequests();
    }
    rest();
}

// The service has all that he has done, and he sees what the service has.
void RandomLife::checkAgreement() {
    waitForNews();
    const nlohmann::json service = askService();
    const Json* const user = services().account.session.cachedUserInfo();
    if (!m_client->startup->gate().isSignedIn() || !user)
        return;
    const nlohmann::json& account = service.at("accounts").at((*user)["email"].get<std::string>());
    // Compared as text, which also covers a figure that is null on both sides and names it in the
    // message.
    for (const char* figure : {"plan_id", "expired_at", "balance"})
        expect((*user)[figure].dump() == account.at(figure).dump(),
               QStringLiteral("the client has an old %1: %2, not %3")
                   .arg(QString::fromLatin1(figure), QString::fromStdString((*user)[figure].dump()),
                        QString::fromStdString(account.at(figure).dump())));
    // After the wait both excuses have run out: from now on missing rules or a lost login count as
    // failures again.
    m_memory["isRemovingRules"] = false;
    m_memory["hasLeft"] = false; // he would know by now
    std::map<std::string, std::size_t> groups;
    // An account without groups leaves the map empty, and then each group that the client could
    // have sent is reported.
    if (account.contains("rule_groups") && account["rule_groups"].is_object())
        for (const nlohmann::json& group : account["rule_groups"]["groups"])
            groups[group.at("id")] = group.at("entries").size();
    RuleSubscriptions& rules = services().rules.subscriptions;
    for (const RuleSubscription& group : rules.shown().subscriptions) {
        // The service cannot take such a group, so it has nothing to compare.
        if (rules.syncStateOf(group.id) == CreationSyncState::cloudUnsupported)
            continue;
        const auto known = groups.find(group.id.toStdString());
        // The group must have arrived, nothing may still wait to be sent, and the number of
        // entries must agree. The entries themselves are not compared.
        expect(known != groups.end() && rules.pendingEdits(group.id) == 0 &&
                   std::int64_t(known->second) == group.entryCount,
               QStringLiteral("the service does not have his rules of ") + group.name);
    }
}

void RandomLife::checkService(const nlohmann::json& service) {
    for (const std::string& complaint : m_service.complaints())
        expect(false, QStringLiteral("the service complains: ") + QString::fromStdString(complaint));
    // Each step is one wish at most.
    const auto expectOnce = [this](const char* what, std::size_t count) {
        Json& known = m_memory[what + std::string(m_airport.id)];
        const std::size_t before = known.is_null() ? 0 : known.get<std::size_t>();
        // At least one, so that a single step is allowed even if none was noted. With 4 orders
        // before and 2 steps under way, 6 are fine and a seventh was sent twice.
        const int steps = std::max(1, m_memory.value("under way", 0));
        expect(count <= before + std::size_t(steps), QStringLiteral("%1: %2, and one step before %3")
                                                         .arg(QString::fromLatin1(what))
                                                         .arg(count)
                                                         .arg(before));
        known = count;
    };
    const nlohmann::json& orders = service.at("shop").at("orders");
    // An order without an attempt was not made by this client and does not count against him.
    const auto isMadeHere = [](const nlohmann::json& order) { return order.at("attempt") != ""; };
    expectOnce("orders", std::size_t(std::ranges::count_if(orders, isMadeHere)));
    std::size_t messages = 0;
    for (const auto& [email, conversation] : service.at("conversations").items())
        messages += std::size_t(std::ranges::count(conversation.at("messages"), nlohmann::json("user"),
                                                   [](const auto& message) { return message.at("role"); }));
    expectOnce("messages", messages);
    std::set<std::string> open;                      // by account and plan
    for (const auto& [id, order] : orders.items()) { // the oldest first
        if (!isMadeHere(order))
            continue;
        const std::string wish = order.at("email").get<std::string>() + order.at("plan_id").dump();
        expect(!open.contains(wish),
               QStringLiteral("a plan was ordered again while an order of it was open: ") +
                   QString::fromStdString(id));
        // Noted after the question, so that an order does not meet itself. One that is no longer
        // at status 0 leaves the way free for the next of the same plan.
        if (order.at("status") == 0)
            open.insert(wish);
    }
}

// Neither on the disk nor in what the support gets to see.
void RandomLife::checkSecrets() {
    // Includes what the support would get, so it is more than the files. Binary data around a find
    // is shown as it is.
    const QByteArray readable = everythingReadable(services());
    for (const QByteArray& secret : secretsOf(askService())) {
        const qsizetype place = readable.indexOf(secret);
        expect(place < 0, QStringLiteral("a secret lies in the clear: ") +
                              QString::fromUtf8(readable.mid(std::max<qsizetype>(place - 80, 0), 200)));
    }
}

// Passwords come from the list of accounts. Of the three kinds at the service the key is the
// secret, and what is stored under it does not matter.
QList<QByteArray> RandomLife::secretsOf(const nlohmann::json& service) {
    QList<QByteArray> secrets;
    for (const Airport& airport : airports)
        for (const Account& account : airport.accounts)
            secrets += account.password;
    for (const char* kind : {"sessions", "credentials", "login_tokens"})
        for (const auto& [secret, ignored] : service.at(kind).items())
            secrets += QByteArray::fromStdString(secret);
    return secrets;
}

// What he would miss if it were gone, each under a name that serves in the message as well.
// Connections are only counted, so isKept() lets them grow.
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
    // Without an account there are no rules to ask for. The entry is then missing, not empty, and
    // checkFacts() passes over what is missing.
    if (!m_client->startup->gate().isSignedIn())
        return facts;
    try {
        Json rules = Json::array();
        // Only groups that he manages himself, as others change without him. The name of the group
        // is part of each entry, so a rule that lands in another group counts as lost.
        for (const EditableSnapshot& group : await(services().rules.subscriptions.enabledRules()))
            if (group.subscription.source == RuleSubscriptionSource::user_managed)
                for (const RuleTextList& list :
                     {group.pack.directDomains, group.pack.blockDomains, group.pack.proxyDomains})
                    for (const std::string_view rule : list)
                        rules.push_back(group.subscription.name + u' ' +
                                        QString::fromUtf8(rule.data(), qsizetype(rule.size())));
        // Stored only when the list is complete. If a group cannot be had, there is no entry at
        // all, where half a list would look like a loss.
        facts["rules"] = std::move(rules);
    } catch (const Error&) {
        // A list that blocks is new, and could not be fetched yet.
    }
    return facts;
}

// At the start: what was confirmed to him is still there. Each step that was under way may have changed one
// of them.
void RandomLife::checkFacts() {
    if (!m_memory.contains("facts") || m_client->startup->gate().state().screen == AuthGate::Screen::issue)
        return;
    // Read and cleared in one go, so the excuse serves one start. The client must say so in what
    // it prints, and as the login may be gone too, "hasLeft" excuses that.
    if (std::exchange(m_memory["hasLostPreferences"], false) == true) {
        expect(m_client->hasPrinted("[PrefsRecovery]"),
               QStringLiteral("the client does not say that it has lost the settings"));
        m_memory["hasLeft"] = true;
        return;
    }
    const Json now = facts();
    const Json unsaved = m_memory.value("unsaved", Json::object());
    // What he has used goes with a sign-out or with another account, also when the process ended in between.
    const bool hasAccountChanged =
        m_client->startup->gate().isSignedIn() == (m_memory.value("account", "") == "");
    QStringList lost;
    // Goes through what was remembered, so facts that are new since then are not asked about.
    for (const auto& [fact, value] : m_memory["facts"].items()) {
        if (fact == "rules" && m_memory.value("isRemovingRules", false))
            continue;
        if (hasAccountChanged && (fact == "favourites" || fact == "last node" || fact == "connections"))
            continue;
        if (fact == "last node" && now[fact] != "")
            continue; // the one of the last connection comes back
        // A change is fine if it is the value that was not yet saved. Without such a value the
        // remembered one takes its place, and any difference counts.
        if (now.contains(fact) && !isKept(value, now[fact]) && now[fact] != unsaved.value(fact, value))
            lost += QStringLiteral("%1 was %2 and is %3")
                        .arg(QString::fromStdString(fact), QString::fromStdString(value.dump()),
                             QString::fromStdString(now[fact].dump()));
    }
    // With nothing under way the list has to be empty. With 2 steps interrupted, 2 facts may
    // differ, whichever they are.
    expect(lost.size() <= m_memory.value("under way", 0), lost.join(QStringLiteral("; ")));
}

} // namespace vossik
