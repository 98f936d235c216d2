// What happens around the user while he uses the client.
#include "engine/method_channel.h"
#include "tests/journeys/steps/random_life.h"

#include <QDirIterator>
#include <QImage>

namespace vossik {

using namespace std::chrono_literals;

RandomLife::Incidents RandomLife::faultsOfService() {
    const nlohmann::json noNews{
        {"fault", "status"}, {"for", "user.entitlement.watch"}, {"status", 503}, {"times", -1}};
    Incidents faults;
    // The fault and noNews are captured by value, since the incidents run long after this function
    // has returned. Every fault gets the same end, which names no fault of its own: when one
    // incident ends, the faults of others still under way are cleared with it.
    const auto add = [this, &faults, noNews](const char* story, nlohmann::json fault, int times) {
        fault["times"] = times;
        faults.push_back({story, [this, fault] { m_service.control(fault); },
                          [this, noNews] {
                              m_service.control({{"clear_faults", true}});
                              // Whoever waits for news would hold up all that wait for the last answer.
                              m_service.control(noNews);
                          }});
    };
    add("the service fails", {{"fault", "status"}, {"status", 502}}, -1);
    add("a login page stands before the service", {{"fault", "html"}}, 20);
    add("answers get lost", {{"fault", "lost"}}, 5);
    add("answers are changed on their way", {{"fault", "tampered"}}, 3);
    add("answers come twice", {{"fault", "replayed"}}, 3);
    add("answers are slow", {{"fault", "slow"}, {"ms", 100}}, 10);
    add("the service is too busy", {{"fault", "business"}, {"code", 5000}, {"message", "busy"}}, 4);
    add("the service refuses in clear", {{"fault", "plain_error"}, {"code", 2002}, {"message", "no"}}, 4);
    add("the service sends elsewhere", {{"fault", "status"}, {"status", 302}}, 4);
    add("the service never answers", {{"fault", "slow"}, {"ms", 3'600'000}}, -1);
    // The reference holds because nothing is added to the list after it. Both functions are copied
    // into their wrappers before they are replaced, so the wrappers call the former ones and not
    // themselves.
    Incident& silence = faults.back();
    silence.begin = [this, begin = silence.begin] {
        begin();
        m_isServiceSilent = true;
    };
    // The faults are cleared first, so that new requests get answers while the old ones still
    // hang. Then the test's clock moves on by half a second at a time until no connection is lent
    // any more. Only after that does the service stop counting as silent.
    silence.end = [this, end = silence.end] {
        end();
        for (; services().road.connections.isLending(); awaitAnswers())
            m_clock.advance(500ms); // until they are given up
        m_isServiceSilent = false;
    };
    return faults;
}

// Turns a table of events into incidents: one event to begin with and, where the state can be
// taken back, one to end with. A row without a second event has no end and leaves its effect in
// place.
RandomLife::Incidents RandomLife::wordsOfService() {
    struct Word {
        const char* story;
        nlohmann::json begin;
        nlohmann::json end = {};
    };
    // Wraps the changed fields only: a balance of 0 becomes {"event": "change_account", "set":
    // {"balance": 0}}. Whose account it is gets added by say below.
    const auto account = [](nlohmann::json set) {
        return nlohmann::json{{"event", "change_account"}, {"set", set}};
    };
    const auto node = [](bool isDown) {
        return nlohmann::json{
            {"event", "change_nodes"}, {"name", "🇭🇰 Hong Kong 01"}, {"set", {{"down", isDown}}}};
    };
    const std::vector<Word> words{
        {"a node is down", node(true), node(false)},
        {"the plan has expired", account({{"access", "expired"}, {"subscription_expired", true}}),
         account({{"access", "active"}, {"subscription_expired", false}})},
        {"the traffic is used up", account({{"access", "over_quota"}, {"quota_exceeded", true}}),
         account({{"access", "active"}, {"quota_exceeded", false}})},
        {"the account is banned", account({{"access", "banned"}}), account({{"access", "active"}})},
        {"the account is rich", account({{"balance", 100'000}})},
        {"the account is poor", account({{"balance", 0}})},
        {"the device is removed", {{"event", "kick_device"}}},
        {"the device is one too many", account({{"device_limit", 0}}), account({{"device_limit", 3}})},
        {"the keys are too old", {{"event", "expire_keys"}}},
        {"the service forgets the keys", {{"event", "forget_keys"}}},
        {"the service stops its clients",
         {{"event", "engage_kill_switch"}, {"scope", "airport"}},
         {{"event", "clear_kill_switch"}}},
        {"the service stops the user",
         {{"event", "engage_kill_switch"}, {"scope", "user"}, {"user_message", "Call us"}},
         {{"event", "clear_kill_switch"}}},
        {"a newer version", {{"event", "offer_update"}, {"version", "9.0.0"}, {"notes", "Better"}}},
        {"the support answers", {{"event", "answer_as_support"}, {"say", {"Hello", "It is mended"}}}},
        {"the support ends the conversation", {{"event", "answer_as_support"}, {"status", "resolved"}}},
        {"orders are paid at once",
         {{"event", "change_shop"}, {"set", {{"pays_at_once", true}}}},
         {{"event", "change_shop"}, {"set", {{"pays_at_once", false}}}}},
        {"a list of rules changes",
         {{"event", "change_rule_source"},
          {"url", "https://rules.example/ads.list"},
          {"text", "new.example.com\n"}}},
        {"the log may not be read any more", {{"event", "revoke_debug_token"}}},
    };
    Incidents all;
    for (const Word& word : words) {
        // A missing event becomes an empty function, by which meetIncident sees that there is
        // nothing to end. All others get the address of the first account, also those that are not
        // about an account.
        const auto say = [this](nlohmann::json event) -> std::function<void()> {
            if (event.is_null())
                return {};
            event["email"] = m_airport.accounts[0].email;
            return [this, event] { m_service.control(event); };
        };
        all.push_back({word.story, say(word.begin), say(word.end)});
    }
    const auto setNodes = [this](nlohmann::json nodes) {
        m_service.control({{"event", "change_nodes"}, {"nodes", nodes}});
    };
    // The usual nodes are asked for only once and then kept as text. Asked again while most are
    // withdrawn, the service would give the short list, and that would pass for the usual one.
    if (!m_memory.contains("nodes"))
        m_memory["nodes"] = askService().at("nodes").dump();
    const nlohmann::json usual = nlohmann::json::parse(m_memory["nodes"].get<std::string>());
    // Leaves the second and the eighth node, so the service must have at least eight. The end
    // sends the whole usual list, which also takes back passwords that were changed in the
    // meantime.
    all.push_back({"most nodes are withdrawn",
                   [setNodes, usual] { setNodes(nlohmann::json::array({usual[1], usual[7]})); },
                   [setNodes, usual] { setNodes(usual); }});
    all.push_back({"his nodes get new passwords", [this, setNodes] {
                       // Starts from the present nodes and not from the usual ones, so nodes that
                       // are withdrawn just now stay withdrawn. All changed links share one
                       // password.
                       nlohmann::json nodes = askService().at("nodes");
                       const std::string password = std::to_string(m_random.below(1'000'000));
                       for (nlohmann::json& node : nodes) {
                           std::string link = node.at("link");
                           if (const std::size_t end = link.find("@{server}"), begin = link.find("//");
                               end != std::string::npos && !link.starts_with("ss:") &&
                               !link.starts_with("vless:") && !link.starts_with("tuic:"))
                               node["link"] = link.replace(begin + 2, end - begin - 2, password);
                       }
                       setNodes(nodes);
                   }});
    return all;
}

RandomLife::Incidents RandomLife::troublesOfComputer() {
    const auto setNetwork = [this](ConnectivityKind kind) {
        return [this, kind] { m_client->fakes.connectivity.kinds.set({kind}); };
    };
    // Moves the clock by the difference to the error it already has, so errors do not add up and
    // the time that has passed meanwhile is kept. At 10:00 an error of 2h gives 12:00; a following
    // -2h moves it by -4h to 8:00, and 0s brings back 10:00.
    const auto shiftClock = [this](std::chrono::seconds error) {
        m_clock.setNow(m_clock.now() + error - std::exchange(m_clockError, error));
    };
    return {{"another address brings a new configuration",
             [this] {
                 AirportConfig& airport = services().road.airport;
                 if (!airport.serviceOrigin())
                     return;
                 // Works on a copy whose name is longer by a dot, so that the profile differs from
                 // the current one each time while its origin stays the same.
                 AirportProfile profile = *airport.current();
                 profile.airportName += u'.';
                 airport.acceptConfig(profile, *airport.serviceOrigin());
             }},
            {"the disk is full", [this] { m_disk->setFull(true); }, [this] { m_disk->setFull(false); }},
            {"the clock is wrong",
             [this, shiftClock] {
                 // From 40 days in the past (960 hours) to five years in the future (43'800 hours
                 // are 1825 days).
                 constexpr std::chrono::seconds errors[] = {-2h, 2h, 72h, -960h, 43'800h};
                 shiftClock(errors[m_random.below(std::size(errors))]);
             },
             [shiftClock] { shiftClock(0s); }},
            {"the network is gone", setNetwork(ConnectivityKind::None), setNetwork(ConnectivityKind::Wifi)},
            {"another network", setNetwork(ConnectivityKind::Ethernet)},
            {"the core dies",
             [this] {
                 // Without a ready core there is nothing to kill, and the incident passes without
                 // effect.
                 if (!services().tunnel.coreService.state().isCoreReady)
                     return;
                 // Awaited, so that the core has ended by the time the probe is requested and the
                 // client can find it dead.
                 await(services().core.bindings.callOnWorker({"vlk_end"}));
                 services().tunnel.coreService.requestExpeditedLivenessProbe();
             }},
            {"the core dies, and does not start again",
             [this] {
                 if (!services().tunnel.coreService.state().isCoreReady)
                     return;
                 // Written before the core ends, so that a restart which follows at once already
                 // meets the failing vlk_begin.
                 writeFileDurably(path("core.json"), R"({"calls": {"vlk_begin": {"result": 3}}})");
                 await(services().core.bindings.callOnWorker({"vlk_end"}));
                 services().tunnel.coreService.requestExpeditedLivenessProbe();
             },
             [this] { writeFileDurably(path("core.json"), "{}"); }},
            {"the nodes keep silent",
             [this] {
                 // Several incidents write this one file, and each replaces it whole: the last to
                 // begin decides what the core does, and the first to end empties the script for
                 // all of them.
                 writeFileDurably(path("core.json"),
                                  R"({"calls": {"vlk_ping_ex": {"result": {"ok": false, "error": "timed out",
                                      "failure_kind": "timeout", "failure_stage": "timeout"}}}})");
             },
             [this] { writeFileDurably(path("core.json"), "{}"); }},
            {"the core does what it wants", [this] { scriptCore(); },
             [this] { writeFileDurably(path("core.json"), "{}"); }},
            {"Windows refuses to change its settings", [this] { m_areWindowsSettingsLocked = true; },
             [this] { m_areWindowsSettingsLocked = false; }},
            {"another program has the port",
             [this] {
                 // Takes the port that the settings name at this moment. If they change later, the
                 // other program stays on the former port until the incident is over.
                 m_otherProgram.emplace();
                 m_otherProgram->listen(QHostAddress::LocalHost,
                                        quint16(services().storage.settings.current().localHttpPort));
             },
             [this] { m_otherProgram.reset(); }},
            {"the computer sleeps",
             [this] {
                 // Unlike a wrong clock, these eight hours really pass: m_clockError is left
                 // alone, so no later correction takes them back. The client hears of waking only
                 // after the clock and setServiceClock are done.
                 m_clock.setNow(m_clock.now() + 8h);
                 setServiceClock();
                 MethodChannel(m_client->engine.messenger(), "com.tolvenarx.app/desktop_power")
                     .invokeMethod("systemDidWake");
             }},
            {"the window is hidden",
             [this] { m_client->fakes.windowManager.lifecycleState.set(LifecycleState::Hidden); },
             [this] { m_client->fakes.windowManager.lifecycleState.set(LifecycleState::Resumed); }},
            {"the window gets another size", [this] {
                 constexpr QSize sizes[] = {{800, 600}, {1000, 720}, {1280, 800}};
                 m_client->view.root().window()->resize(sizes[m_random.below(3)]);
             }}};
}

// Its caller detaches the task, so nobody is there to receive an error; that is why everything is
// caught here. Without a grant the debug mode is not touched.
static Task<> openLog(DebugAccess& access) {
    try {
        if (const std::optional<DebugAccessGrant> grant =
                co_await access.verifyDebugCode(QStringLiteral("123456")))
            co_await access.enableDebugMode(*grant);
    } catch (const std::exception&) {
        // Nobody is signed in, or the service cannot be asked.
    }
}

// What he does with his account on another device, which this one is to learn.
RandomLife::Incidents RandomLife::deedsOnPhone() {
    // Acts for the account that m_memory names, or for the first one of the airport while it names
    // none.
    const auto act = [this](const char* action, const nlohmann::json& parameters) {
        const std::string user = m_memory.value("account", "");
        m_service.control({{"act", action},
                           {"with", parameters},
                           {"email", user.empty() ? m_airport.accounts[0].email : user}});
    };
    // Picks one of the account's rule groups at random and hands it to the change. Nothing happens
    // when no account is remembered, when it has no rule groups or when their list is empty.
    const auto changeRules = [this](const std::function<void(const nlohmann::json& group)>& change) {
        const nlohmann::json accounts = askService().at("accounts");
        const auto account = accounts.find(m_memory.value("account", ""));
        if (account == accounts.end() || !account->contains("rule_groups") ||
            !account->at("rule_groups").is_object())
            return;
        const nlohmann::json& groups = account->at("rule_groups").at("groups");
        if (groups.empty())
            return;
        // Remembered before the change is sent, so that the note exists however the client reacts.
        // It is set for all changes of rules, since writing a rule may remove another one too.
        m_memory["isRemovingRules"] = true;
        remember();
        change(groups.at(m_random.below(groups.size())));
    };
    return {{"he orders a plan on his phone",
             [this, act] { act("plan.order", {{"pid", 1 + m_random.below(2)}, {"period", "month_price"}}); }},
            {"he cancels an order on his phone",
             [this, act] { act("order.cancel", {{"oid", askService().at("shop").value("newest", "")}}); }},
            {"he writes rules on his phone",
             [this, act, changeRules] {
                 changeRules([this, act](const nlohmann::json& group) {
                     const nlohmann::json& entries = group.at("entries");
                     // At most one existing entry is removed in the same operation that adds the
                     // new one; an empty group only gains. The step serves as the operation's id,
                     // so deeds of different steps do not share one.
                     nlohmann::json former = nlohmann::json::array();
                     if (!entries.empty())
                         former.push_back(entries.at(m_random.below(entries.size())).at("host"));
                     const std::string host = think({}).toStdString() + ".phone.example.com";
                     act("user.update_rule_entries", {{"id", group.at("id")},
                                                      {"operation_id", std::to_string(m_step)},
                                                      {"remove", former},
                                                      {"add", {{{"host", host}, {"action", "proxy"}}}}});
                 });
             }},
            {"he switches rules on his phone",
             [act, changeRules] {
                 changeRules([act](const nlohmann::json& group) {
                     // Sends the opposite of the state just read: a group that is enabled gets
                     // false.
                     act("user.update_rule_subscription",
                         {{"id", group.at("id")}, {"enabled", !group.at("enabled").get<bool>()}});
                 });
             }},
            {"he deletes rules on his phone",
             [act, changeRules] {
                 changeRules([act](const nlohmann::json& group) {
                     act("user.remove_rule_subscription", {{"id", group.at("id")}});
                 });
             }},
            {"he gives himself a new password on his phone", [this] {
                 const char* const email = m_airport.accounts[0].email;
                 // Noted before the password changes and the device is removed, because this
                 // client is about to lose its session through no deed of its own.
                 m_memory["hasLeft"] = true;
                 remember();
                 m_service.control({{"event", "change_account"},
                                    {"email", email},
                                    {"set", {{"password", "pass word " + std::to_string(m_step)}}}});
                 m_service.control({{"event", "kick_device"}, {"email", email}});
             }}};
}

// None of these has an end, so meetIncident does not keep them as running, and the same deed can
// come again at the very next step.
RandomLife::Incidents RandomLife::deedsOutsideWindow() {
    return {{"he pays in his browser", [this] { pay(askService().at("shop").value("newest", "")); }},
            {"he confirms the code on his phone",
             [this] {
                 // Without a code that was shown there is nothing to confirm. The second account
                 // confirms it, while the other deeds here that name an account take the first.
                 if (askService().contains("last_code"))
                     m_service.control({{"event", "confirm_qr"}, {"email", m_airport.accounts[1].email}});
             }},
            {"he opens a link that signs in", [this] { openLoginLink(); }},
            {"he signs in on his phone",
             [this] {
                 const char* const email = m_airport.accounts[0].email;
                 // The devices are read first and sent back as a whole with the phone among them,
                 // so those already signed in stay on the list.
                 nlohmann::json devices = askService().at("accounts").at(email).at("devices");
                 devices["phone"] = {{"device_name", "Phone"},
                                     {"device_type", "android"},
                                     {"client_version", "2.0.0"},
                                     {"last_active", 0}};
                 m_service.control(
                     {{"event", "change_account"}, {"email", email}, {"set", {{"devices", devices}}}});
             }},
            {"he opens the client's log, as the support has told him",
             [this] { openLog(services().reports.debugAccess).detach(); }},
            {"he sets a proxy of his own", [this] { setOwnProxy(); }},
            {"he chooses a file", [this] { chooseFile(); }},
            {"he uses the tray", [this] { useTray(); }},
            {"he installs the client of another airport", [this] { installAnotherClient(); }},
            {"he logs off", [this] {
                 // A client that has not set this function yet cannot be asked to finish, so the
                 // session goes on.
                 if (!m_client->fakes.windowManager.beforeSessionEnds)
                     return;
                 const Task<> ending = m_client->fakes.windowManager.beforeSessionEnds();
                 // The client may finish its work before the process goes. The end is a kill and
                 // not a power cut, so all it has written by then stays on disk. Nothing after the
                 // end would run, as it does not return.
                 runUntil([&ending] { return ending.isFinished(); });
                 m_disk->end(FrailDisk::End::killed);
             }}};
}

// One of its functions fails, takes its time or tells nonsense.
void RandomLife::scriptCore() {
    // vlk_begin and vlk_end stand here twice, so each is drawn 2 times out of 15 and the others
    // once.
    constexpr const char* functions[] = {"vlk_setup",
                                         "vlk_begin",
                                         "vlk_begin",
                                         "vlk_end",
                                         "vlk_end",
                                         "vlk_state",
                                         "vlk_runtime_status",
                                         "vlk_ping_ex",
                                         "vlk_reload_routing",
                                         "vlk_swap_outbound",
                                         "vlk_bundle_status",
                                         "vlk_bundle_load_many",
                                         "vlk_query_pending_flows",
                                         "vlk_cored_start",
                                         "vlk_transactional_egress_switch"};
    constexpr const char* faults[] = {R"({"result": 3, "error": "out of order"})", R"({"delay_ms": 200})",
                                      R"({"result": -1})"};
    // Gives, for example, {"calls": {"vlk_end": {"delay_ms": 200}}}. Both places are filled by one
    // call of arg, so nothing in the first text can be taken for a place of the second.
    const QString script = QStringLiteral(R"({"calls": {"%1": %2}})")
                               .arg(QString::fromLatin1(functions[m_random.below(std::size(functions))]),
                                    QString::fromLatin1(faults[m_random.below(std::size(faults))]));
    tell(script);
    writeFileDurably(path("core.json"), script.toUtf8());
}

void RandomLife::openLoginLink() {
    const nlohmann::json made =
        m_service.control({{"event", "login_link"}, {"email", m_airport.accounts[m_random.below(2)].email}});
    QString link = QString::fromStdString(made.at("link"));
    // One link in four is rewritten: "login?token=abc" becomes
    // "confirm-desktop?name=laptop&sid=abc". The token itself is kept.
    if (m_random.below(4) == 0) // to let another computer sign in
        link.replace(QLatin1StringView("login?"), QLatin1StringView("confirm-desktop?name=laptop&"))
            .replace(QLatin1StringView("token="), QLatin1StringView("sid="));
    m_client->fakes.deepLinks.link = link; // for a client that starts with it
    m_client->fakes.deepLinks.links.emit(link);
}

void RandomLife::setOwnProxy() {
    // Only between the steps, so that his change does not fall into the middle of something the
    // client is doing.
    if (!isResting() || m_stepsUnderWay > 0)
        return;
    FakeWindowsSettings& windows = m_client->windowsSettings;
    // The flags are an odd number from 1 to 15: the lowest bit is always set, and the three above
    // it come in any mix. A draw of 5 gives 11, which is 1 + 2 + 8. The server and the exceptions
    // are filled in even when their flag is not set.
    WinInetConnectionConfig wish{{},
                                 std::uint32_t(1 + 2 * m_random.below(8)),
                                 QStringLiteral("10.0.0.%1:3128").arg(m_random.below(250)),
                                 QStringLiteral("*.home"),
                                 {}};
    if (wish.flags & WinInetConnectionConfig::autoProxyUrl)
        wish.autoUrl = QStringLiteral("http://pac.test/");
    windows.userSets(wish);
    // Copied after userSets, so that what is on disk and what m_memory gets below both follow from
    // his new settings.
    windows.onDisk = windows.machine;
    m_memory["network"] = windows.network().toJson();
    // An earlier session is forgotten first; a new one is noted only if the core runs or holds the
    // traffic at the moment he changes the proxy.
    m_sessionOfOwnProxy.reset();
    const ConnectionState& core = services().tunnel.coreService.state();
    if (core.isRunning || core.isHoldingTraffic)
        m_sessionOfOwnProxy = core.connectionSessionId;
    remember();
}

// Only lays things ready: the files, a picture in the clipboard and the path that the next file
// selection gives. Rules and picture each come up twice in five, and once in five the path leads
// to no file.
void RandomLife::chooseFile() {
    const QString rules = path("rules.txt");
    const QString picture = path("picture.png");
    writeFileDurably(rules, think({}).toUtf8() + "\nDOMAIN,blocked.example.com,REJECT\n");
    QImage(40, 30, QImage::Format_RGB32).save(picture);
    m_client->fakes.clipboard.png = readFile(picture);
    const QString files[] = {rules, rules, picture, picture, path("missing")};
    m_client->fakes.fileSelection.path = files[m_random.below(std::size(files))];
}

void RandomLife::useTray() {
    QList<TrayMenuItem> menu = m_client->fakes.tray.menu;
    // Works on a copy, so the client's own menu keeps its entries without a key. They are left out
    // because the story tells the choice by its key.
    menu.removeIf([](const TrayMenuItem& item) { return item.key.isEmpty(); });
    if (menu.isEmpty())
        return;
    const TrayMenuItem item = menu[qsizetype(m_random.below(std::size_t(menu.size())))];
    tell(QStringLiteral("chooses \"%1\" there").arg(item.key));
    m_client->fakes.tray.menuClicks.emit(item.id);
}

void RandomLife::installAnotherClient() {
    const int next = int(m_random.below(std::size(airports)));
    // Drawing his present airport means that he installs nothing. Otherwise the client must have
    // started and be at rest, as its storage is written to and its process ended below.
    if (!m_client->startup || !isResting() || m_stepsUnderWay > 0 || &airports[next] == &m_airport)
        return;
    try {
        await(services().storage.secureStorage.write(storedNames::runtimeAirportId,
                                                     QString::fromLatin1(airports[next].id)));
    } catch (const Error&) {
        return; // the disk is full
    }
    // Reached only when the new id is stored, so m_memory and the client's storage name the same
    // airport at the next start.
    m_memory["airport"] = next;
    m_memory["hasLeft"] = true;
    // What was known about the former account says nothing about one at another airport, so later
    // checks must not expect it.
    for (const char* ofAccount : {"favourites", "last node", "connections", "rules"})
        m_memory["facts"].erase(ofAccount);
    // Must come before the end, which does not return.
    remember();
    m_disk->end(FrailDisk::End::killed);
}

// Of the client, which does not run.
void RandomLife::damageFile() {
    QStringList files;
    for (QDirIterator all(path("client"), QDir::Files, QDirIterator::Subdirectories); all.hasNext();)
        files += all.next();
    // The order in which a folder lists its files is not fixed; sorted, the same random number
    // picks the same file in every run.
    files.sort();
    if (files.isEmpty())
        return;
    const QString file = files[qsizetype(m_random.below(std::size_t(files.size())))];
    const QByteArray content = readFile(file);
    // All three contents are made before one is chosen, so the random bytes are drawn whichever
    // way it goes. Half of 101 bytes is 50, and the garbage is 100 bytes long whatever the file's
    // size was.
    const QByteArray damaged[] = {{}, content.first(content.size() / 2), m_random.bytes(100)};
    const std::size_t way = m_random.below(std::size(damaged));
    constexpr const char* ways[] = {"empty", "cut off", "garbage"};
    tell(QStringLiteral("%1 is %2").arg(QFileInfo(file).fileName(), QString::fromLatin1(ways[way])));
    writeFileDurably(file, damaged[way]);
    m_memory["hasLostPreferences"] = file.endsWith(u"/shared_preferences.json");
    // A damaged file of rules can cost the client some of them, so missing rules are to be
    // expected, as after a deletion on the phone.
    if (file.contains(u"/rule_sub_"))
        m_memory["isRemovingRules"] = true;
}

// Builds the program's folder anew out of links and returns its path. The former folder goes
// first, because QFile::link does not replace an existing name; removing it takes away the links
// and not the files they lead to.
QString RandomLife::installedProgram() {
    const QString installed = QFileInfo(QStringLiteral(VLKCORE_full)).path();
    const QString program = path("program");
    const QString data = program + QStringLiteral("/data/vlk-rt/");
    QDir(program).removeRecursively();
    QDir().mkpath(data);
    for (const QString& file : {QStringLiteral("rs.bin"), QStringLiteral("rd.bin")})
        QFile::link(installed + u'/' + file, data + file);
    // The oldest cannot check what a newer service answers.
    constexpr const char* cores[] = {VLKCORE_full,
                                     VLKCORE_full,
                                     VLKCORE_careless_swap,
                                     VLKCORE_without_clearing,
                                     VLKCORE_partial_bundles,
                                     VLKCORE_older_tun_name,
                                     VLKCORE_required};
    // The negation counts as 1 for an airport that is not legacy, so it draws from the first six
    // and never gets the last core. A legacy one draws from all seven. The oldest core must
    // therefore stay at the end of the list.
    const QString core = QString::fromLatin1(cores[m_random.below(std::size(cores) - !m_airport.isLegacy)]);
    tell(QStringLiteral("its core is ") + QFileInfo(core).dir().dirName());
    QFile::link(core, data + QStringLiteral("vlkcore.dll"));
    return program;
}

// --- When ---

void RandomLife::meetIncident() {
    // Compared with the stories letter by letter: a story that is reworded in its table but not
    // here falls back to the usual chance.
    constexpr std::string_view serious[] = {"answers get lost", "the service never answers",
                                            "the disk is full", "the network is gone",
                                            "the core dies",    "the core dies, and does not start again",
                                            "a node is down",   "the nodes keep silent"};
    // Holds each index as often as it should weigh, five times for a serious incident and once for
    // another. Of three incidents with the second one serious it is 0, 1, 1, 1, 1, 1, 2, which
    // gives that one 5 chances in 7.
    std::vector<std::size_t> chances;
    for (std::size_t i = 0; i < m_incidents.size(); ++i)
        chances.insert(chances.end(), std::ranges::count(serious, m_incidents[i].story) > 0 ? 5 : 1, i);
    const std::size_t index = chances[m_random.below(chances.size())];
    const Incident& incident = m_incidents[index];
    // An incident that still runs is not begun a second time; this meeting then passes without
    // any.
    if (m_running.contains(index))
        return;
    tell(QString::fromUtf8(incident.story));
    // Set to end one to eight steps from now: met at step 10, it is over at some step from 11 to
    // 18. Incidents without an end are not noted.
    if (incident.end)
        m_running[index] = m_step + 1 + int(m_random.below(8));
    incident.begin();
}

void RandomLife::endIncidents(int step) {
    // Ends everything that is due by the given step, so a large enough number ends all that run.
    // The entry is removed only after its end has run, which therefore must not begin or remove
    // incidents itself: m_running is being walked through.
    std::erase_if(m_running, [&](const auto& running) {
        if (running.second > step)
            return false;
        tell(QStringLiteral("over: ") + QString::fromUtf8(m_incidents[running.first].story));
        m_incidents[running.first].end();
        return true;
    });
}

} // namespace vossik
