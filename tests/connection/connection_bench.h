// The connection as a screen has it, over the real core service and the stand-in core.
#pragma once

#include "connection/connection_controller.h"
#include "tests/tunnel/tunnel_bench.h"

namespace vossik {

// Answers the questions of the preflight from fields that a test sets, and writes down what would
// have been started with raised rights.
class PlayedTunPlatform final : public TunPlatform {
public:
    bool isArm = false;
    bool isAdmin = true;
    bool hasDriver = true;
    ElevatedRestartOutcome answer = ElevatedRestartOutcome::spawned;
    std::vector<std::pair<QString, QString>> started;
    bool isSuccessorWaiting = false;

    bool isArm64Host() override { return isArm; }
    bool isAdministrator() override { return isAdmin; }
    bool isWintunServiceRegistered() override { return hasDriver; }
    ElevatedRestartOutcome startElevated(const QString& program, const QString& arguments) override {
        started.emplace_back(program, arguments);
        // Set whatever the answer is, also for a cancelled start. A test can thus tell whether
        // stay() was called afterwards, which is what clears it.
        isSuccessorWaiting = true;
        return answer;
    }
    void stay() override { isSuccessorWaiting = false; }
};

// Keeps notices and questions as plain text in the order in which they came, and answers each
// question with the value of answer.
class PlayedView final : public ConnectionView {
public:
    QStringList notices;
    QStringList questions;
    bool answer = true;
    int reloads = 0;
    int accessRefreshes = 0;
    // Holds up whoever awaits refreshAccess() until a test completes it. Once completed it stays
    // so; a test that wants a new wait assigns a fresh one.
    Completer<> access; // the service has answered

    void showNotice(Notice, UiText text) override { notices += text.in(nullptr); }
    Task<bool> askToConfirm(Question question) override {
        questions += question.title.in(nullptr);
        co_return answer;
    }
    void reloadUserData() override { ++reloads; }
    Task<> refreshAccess() override {
        ++accessRefreshes;
        return access.task();
    }
};

// Joins the real controller, tunnel, sessions and automatic connect to surroundings that a test
// can slow down, break or change through plain fields. The controller is built in the body of the
// constructor, when the members it refers to exist.
class ConnectionBench : public TunnelBench {
protected:
    AccountBoundList accountBound;
    explicit ConnectionBench(const QString& programFolder = builtCoreFolder())
        : TunnelBench(programFolder) {
        controller = std::make_unique<ConnectionController>(ConnectionSurroundings{
            .accountBound = accountBound,
            .clock = clock,
            .settings = settings,
            .preferences = preferences,
            .airport = airport,
            .breadcrumbs = breadcrumbs,
            .log = log,
            .core = *service,
            .wishes = wishes,
            .tunnel = tunnel,
            .tunPreflight = preflight,
            .sessions = sessions,
            .autoConnect = autoConnect,
            .nodes = list,
            .routeMode = routeMode,
            .queryTrafficRates = [] { return TrafficRates{.upload = 1, .download = 2}; },
            .fetchNodes = [this] { return fetch(); },
            .refusedAccess = [this] { return refusedAccess; },
            .servicePause = [this] { return pause; },
            .report =
                [this](const std::exception_ptr& failure, const QString& scenario) {
                    // The failure is added before the size is read, so the first one gets trace-1
                    // and the newest ID equals the number of reports.
                    reported += scenario + QStringLiteral(": ") + errorText(failure);
                    return QStringLiteral("trace-%1").arg(reported.size());
                },
            .fetchPolicies = [this] { return fetchPolicies(); },
            .isWindowVisible = [this] { return visibility(isWindowVisible); },
            .showDesktopNotification =
                [this](const UiText& title, const UiText& text) {
                    return note(title.in(nullptr), text.in(nullptr));
                },
            .quit = [this] { return quit(); }});
        controller->setView(&view);
        // Selects a node from the beginning, so that a press of the button needs no list first.
        list.select(node());
    }

    // Runs before the members are destroyed: tasks that still sleep on the clock refer to them and
    // have to end while they exist.
    ~ConnectionBench() override { clock.advance(std::chrono::minutes(2)); } // ends what still waits

    static Task<bool> visibility(bool isVisible) { co_return isVisible; }
    Task<> note(QString title, QString text) {
        desktopNotes += title;
        desktopText = text;
        co_return;
    }
    Task<QList<ServerNode>> fetch() {
        // Failure and list are read after the sleep. A test can therefore change them while a
        // fetch is under way, and that fetch already ends with the new ones.
        co_await clock.sleep(fetchTime);
        if (fetchFailure)
            std::rethrow_exception(fetchFailure);
        co_return fetched;
    }

    Task<> fetchPolicies() {
        ++policyFetches;
        // A pause ends here only if the test has released it, as if the fetched policies no longer
        // contained it.
        if (isReleased)
            pause.reset();
        co_return;
    }

    Task<bool> quit() {
        // Nothing really quits. hasEnded keeps whether the disconnect before it succeeded, and the
        // caller is told the same.
        hasEnded = co_await service->disconnect();
        co_return hasEnded;
    }

    Task<> readyRules() {
        // Counted before the wait, so a connect that is given up while it waits for the rules is
        // counted too.
        ++rulesAsked;
        co_await clock.sleep(rulesTime);
        if (rulesFailure)
            std::rethrow_exception(rulesFailure);
    }

    Task<> startClient() {
        // The ticket comes first, as the run is measured against it. A test that lets the user act
        // between the two makes both calls itself.
        autoConnect.issueTicket();
        return autoConnect.runStartupAutoConnect();
    }

    using TunnelBench::finish;
    void finish(Task<> task) {
        // Time goes on in steps of 25 ms, so that work which begins another wait gets its turn
        // between them. 20,000 steps are 500 s; the await afterwards takes the result or throws
        // the failure.
        for (int steps = 0; !task.isFinished() && steps < 20'000; ++steps)
            clock.advance(std::chrono::milliseconds(25));
        await(std::move(task));
    }
    const ShownConnection& shown() const { return controller->shown(); }
    QString text(const char* locale = "en") const {
        return shown().text.in(lookupStringsForLocale(Locale::fromName(QString::fromUtf8(locale))));
    }
    // In each language that the messages are written in.
    void expectReason(QString (AppLocalizations::*message)() const, const char* code) const {
        for (const char* locale : {"en", "zh", "zh_TW", "ar"}) {
            const AppLocalizations& strings =
                lookupStringsForLocale(Locale::fromName(QString::fromUtf8(locale)));
            // Compares the beginning only, because a line with a trace ID may follow.
            EXPECT_TRUE(text(locale).startsWith((strings.*message)() + u' ' +
                                                strings.diagnosticCode(QString::fromUtf8(code))))
                << text(locale).toStdString();
        }
    }
    // "failed: timeout" for each event of a session, oldest first.
    QStringList outcomes() const {
        QStringList texts;
        for (const ClientEvent& event : events)
            texts += wireText(event.type).section(u'_', 2) + QStringLiteral(": ") +
                     textOf(member(event.data, "outcome")).value_or(QString());
        return texts;
    }

    PlayedTunPlatform platform;
    PlayedView view;
    std::vector<ClientEvent> events;
    QStringList reported;
    QStringList desktopNotes; // their titles
    QString desktopText;      // of the last one
    std::optional<SubscriptionAccessReason> refusedAccess;
    std::optional<ServicePause> pause;
    bool isWindowVisible = true;
    bool hasEnded = false;
    int policyFetches = 0;
    bool isReleased = false; // the service no longer pauses its clients
    QList<ServerNode> fetched{node(), node("Bergen")};
    std::chrono::milliseconds fetchTime{};
    std::exception_ptr fetchFailure;
    std::chrono::milliseconds rulesTime{};
    int rulesAsked = 0;
    std::exception_ptr rulesFailure;
    Task<bool> isPaused() { co_return pause.has_value(); }

    NodeList list;
    EffectiveRouteMode routeMode{{.settings = settings,
                                  .clock = clock,
                                  .probeTunRules = [this] { return service->tunRuleRoutingSupported(); },
                                  .log = log}};
    // One argument carries a secret and one a blank: tests check that the first stays out of the
    // log and the second is put in quotes.
    WindowsTunPreflight preflight{
        {.platform = platform,
         .commands = runner,
         .clock = clock,
         .program = folder.filePath(QStringLiteral("vossik.exe")),
         .arguments = {QStringLiteral("--token=secret-of-anna"), QStringLiteral("a b")},
         .tunnelMode = [this] { return settings.current().tunnelMode; },
         .log = log}};
    ConnectionSessions sessions{{.clock = clock,
                                 .random = random,
                                 .send = [this](ClientEvent event) { events.push_back(std::move(event)); },
                                 .recentFlows = [](auto) { return Json::array(); },
                                 .sendFlows = [] {}}};
    // Refers to preflight above it, and autoConnect below refers to this and to sessions, so the
    // order of these members follows their use.
    Tunnel tunnel{{.core = *service,
                   .preflight = preflight,
                   .settings = settings,
                   .random = random,
                   .log = log,
                   .ensureRulesReady = [this] { return readyRules(); },
                   .newestOf = [this](const ServerNode& node) { return list.newestOf(node); }}};
    AutoConnect autoConnect{{.clock = clock,
                             .settings = settings,
                             .wishes = wishes,
                             .tunnel = tunnel,
                             .sessions = sessions,
                             .fetchNodes = [this] { return fetch(); },
                             .isPausedByService = [this] { return isPaused(); },
                             .isOnline = [this] { return isOnline; },
                             .print = log}};
    // Declared last and so destroyed first, before what it holds references to.
    std::unique_ptr<ConnectionController> controller;
};

} // namespace vossik
