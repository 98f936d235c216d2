// The whole service over the stand-in core, in virtual time, with the rooms around it played.
#pragma once

#include "base/async/task_life.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_command_runner.h"
#include "tests/support/seeded_random.h"
#include "tunnel/connect_diagnosis.h"
#include "tunnel/rust_core_service.h"

#include <QTcpServer>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vossik {

// The stand-in's calls on workers, each after a time that the test sets.
class SlowCore final : public RustFfiBindings {
public:
    SlowCore(CoreLibraryPlace place, CommandRunner& runner, Clock& clock, LogLine log)
        : RustFfiBindings(std::move(place), runner, std::move(log))
        , m_clock(clock) {}

    // By name of the core's function, in virtual time. An entry applies to calls that begin while
    // it is there; changing it does not touch those already asleep.
    std::map<std::string, std::chrono::milliseconds> delays;

    Task<NativeCallResult> callOnWorker(std::vector<const char*> names,
                                        std::optional<QString> argument = {}) override {
        if (const auto delay = delays.find(names.front()); delay != delays.end())
            co_await m_clock.sleep(delay->second);
        co_return co_await RustFfiBindings::callOnWorker(names, argument);
    }

    // The pointer is kept across the sleep but the text is not copied, so `function` must outlive
    // the call, as a literal does.
    Task<std::optional<Json>> readJsonOnWorker(const char* function,
                                               std::optional<QString> argument = {}) override {
        if (const auto delay = delays.find(function); delay != delays.end())
            co_await m_clock.sleep(delay->second);
        co_return co_await RustFfiBindings::readJsonOnWorker(function, argument);
    }

private:
    Clock& m_clock;
};

// The system's proxy: the user's own, or ours.
class PlayedSystem final : public SystemProxyControl {
public:
    // Empty while the system has the user's own setting.
    std::optional<int> ourPort;
    // Counts attempts, including those that fail or still wait for the obstacle.
    int applied = 0;
    int failures = 0;      // so many calls fail, half done
    bool isPartly = false; // some VPN entry takes no setting
    bool isUnreadable = false;
    std::optional<Task<>> obstacle; // before `enable` gets through
    int givenBack = 0;

    // The port is set before the failure is thrown, so a failed call leaves the system's proxy
    // ours and the service has to clean up. With `isPartly` the call also throws, although the
    // port stays set.
    Task<> enable(LocalPorts ports) override {
        ++applied;
        if (obstacle)
            co_await *obstacle;
        ourPort = ports.http;
        co_await fail("The registry is locked\n  by a policy");
        if (isPartly)
            throw ProxyPartlySet(QStringLiteral("some entries are as they were"));
    }
    // Fails before it changes anything, in contrast to `enable`: after an error the port is still
    // ours, and `givenBack` counts successes alone.
    Task<> disable(LocalPorts) override {
        co_await fail("Still locked");
        ourPort.reset(); // whatever port it was set to
        ++givenBack;
    }
    // Tells whether there was a setting of ours to remove; a second call in a row returns false.
    Task<bool> recover(LocalPorts) override {
        co_await fail("Still locked");
        co_return std::exchange(ourPort, std::nullopt).has_value();
    }
    QStringList takeLostEntries() override { return {}; }
    // Without our port the answer is a mismatch even when `isPartly` is set.
    Task<SystemProxyState> observe() override {
        if (isUnreadable)
            throw StateError(QStringLiteral("No answer"));
        co_return !ourPort ? SystemProxyState::mismatch
        : isPartly         ? SystemProxyState::unknown
                           : SystemProxyState::healthy;
    }

private:
    Task<> fail(const char* text) {
        // Gives up the turn even when no failure is due, so every change of the proxy is a point
        // at which other tasks can come between.
        co_await nextTurn();
        if (failures > 0) {
            // One failure is used up per call, whichever of the three methods makes it. With two
            // set, the third call succeeds.
            --failures;
            throw StateError(QString::fromUtf8(text));
        }
    }
};

class PlayedRules final : public ConnectionRules {
public:
    std::exception_ptr failure;
    std::optional<RoutingRulesPack> pack;
    QList<UserRuleGroup> groups;    // of the user
    std::optional<Task<>> obstacle; // before they are there
    Task<std::optional<RoutingRulesPack>> load() override { co_return pack; }
    // The failure is looked at after the wait, so a test can still set it while the service is
    // waiting for the groups.
    Task<QList<UserRuleGroup>> userGroups() override {
        if (obstacle)
            co_await *obstacle;
        if (failure)
            std::rethrow_exception(failure);
        co_return groups;
    }
};

class PlayedNodes final : public NodeRoutes {
public:
    bool hasPool = false;
    std::optional<QString> betterEntry;
    std::optional<bool> hasChainExit = false;
    std::optional<ServerNode> exit; // of a chain
    std::exception_ptr chainFailure;
    std::optional<QString> kestrilConfig;
    // When empty, the node is connected to as it is.
    std::function<Task<ServerNode>(ServerNode)> toEntry;
    // Filled by the bench with the service's own `openForLatencyBatch`, so the played nodes act on
    // the real tunnel list.
    std::function<Task<std::shared_ptr<const void>>(QStringList)> openTunnel; // to probe an entry
    Task<ServerNode> rewriteForConnect(ServerNode node) override {
        co_return toEntry ? co_await toEntry(node) : node;
    }
    Task<bool> isEntryPoolMapped(ServerNode) override { co_return hasPool; }
    void noteHealthy(const ServerNode&, const ServerNode&) override {}
    // Plays a probe of the better entry. The handle from `openTunnel` is dropped at the end of its
    // statement, so the closing is already under way when the entry is returned.
    Task<std::optional<QString>> failBack(ServerNode) override {
        if (betterEntry) {
            co_await openTunnel({*betterEntry});
            co_await afterOthers(); // it is being closed again
        }
        // The entry is offered once; later calls find nothing until a test sets it again.
        co_return std::exchange(betterEntry, {});
    }
    std::optional<QString> entrySelection() override { return kestrilConfig; }
    Task<std::optional<ServerNode>> chainExit(OutboundChainCapabilities) override {
        // The failure goes before `exit`, so with both set the call throws.
        if (chainFailure)
            std::rethrow_exception(chainFailure);
        co_return exit;
    }
    std::optional<bool> isChainExitActive() const override { return hasChainExit; }
};

class PlayedHosts final : public ServiceHosts {
public:
    QHash<QString, QStringList> addresses{{QStringLiteral("api.example"), {QStringLiteral("203.0.113.1")}}};
    int resolved = 0;
    Stream<QString> changes;

    QStringList builtInUrls() const override { return {QStringLiteral("https://api.example/v1")}; }
    std::vector<Manager> managers() const override { return {{QStringLiteral("MiddlewareManager"), {}, {}}}; }
    Task<QStringList> entryHosts() override { co_return QStringList(); }
    QStringList knownEntryHosts() const override { return {}; }
    // Every attempt is counted, also a failed one and those that come through `lookUp`. A name
    // that is missing throws, while one with an empty list is an answer without addresses.
    Task<QStringList> resolve(QString host) override {
        ++resolved;
        if (!addresses.contains(host))
            throw SystemError(QStringLiteral("no such host"));
        co_return addresses[host];
    }
    Task<QStringList> lookUp(QString host) override { return resolve(host); }
    // A test changes `addresses` first and then emits on `changes`; the map alone tells nobody.
    Subscription observe(std::function<void(const QString&)> observer) override {
        return changes.listen(observer);
    }
};

class PlayedService final : public ServiceCalls {
public:
    std::vector<std::pair<QString, Json>> requests;
    // Keeps the request for the test and answers with an empty object, without asking the callback
    // that judges answers.
    Task<Json> request(QString action, Json parameters, AcceptAnswer) override {
        requests.emplace_back(action, parameters);
        co_return Json::object();
    }
};

class PlayedKillSwitch final : public ServiceKillSwitch {
public:
    bool isOn = false;
    bool canRecover = true;
    std::optional<Task<>> obstacle; // before it has recovered
    QString node;                   // for which the core judges the service's policies
    // Keeps the name alone, which is enough to see that a change of node was passed on.
    void identify(const ServerNode& target, QString) override { node = target.name(); }
    std::shared_ptr<const void> holdBack() override { return {}; }
    // The result is read after the obstacle, so it can still be changed during the wait.
    Task<bool> recover() override {
        if (obstacle)
            co_await *obstacle;
        co_return canRecover;
    }
    bool isEngaged() const override { return isOn; }
    std::optional<QString> reason() const override { return QStringLiteral("Wartung"); }
};

class PlayedReports final : public ConnectionReports {
public:
    QStringList told; // "<kind>: <message>"
    // Filled by stops, crashes and recovery events but not by `coreFailure`, so an index here need
    // not fit the same index in `told`.
    std::vector<Json> details;
    QList<ConnectFailure> failures;

    void coreFailure(QString type, QString message) override {
        told += type + QStringLiteral(": ") + message;
    }
    void unexpectedStop(QString message, Json facts) override {
        told += QStringLiteral("core_unexpected_stop: ") + message;
        details.push_back(std::move(facts));
    }
    void crash(QString type, QString message, QString, Json facts) override {
        told += type + QStringLiteral(": ") + message;
        details.push_back(std::move(facts));
    }
    // Does nothing by default, so it can be called without a check. It runs after the failure was
    // added, and a test may look at `failures` from within it.
    std::function<void(const ConnectFailure&)> noteFailure = [](const ConnectFailure&) {};
    void connectFailure(ConnectFailure failure) override {
        failures += failure;
        noteFailure(failure);
    }
    void recoveryEvent(QString event, QString message, Json facts) override {
        told += event + QStringLiteral(": ") + message;
        details.push_back(std::move(facts));
    }
    // Uses the real description, so that tests see the message a user would get.
    QString describeStartFailure(std::optional<QString> coreError, QString fallback,
                                 std::optional<Json> runtimeStatus) override {
        return describeCoreStartFailure(coreError, fallback, runtimeStatus);
    }
    // Matches the beginning of an entry: the kind alone counts all messages of that kind, and a
    // longer text narrows it down.
    auto count(const char* start) const {
        return std::ranges::count_if(
            told, [start](const QString& text) { return text.startsWith(QString::fromUtf8(start)); });
    }
};

// The members are built in the order of their declaration and destroyed in reverse. Many take
// references to earlier ones, so moving a line can hand out an object that does not exist yet.
class TunnelBench : public testing::Test {
protected:
    // Where the client was installed: by default where the stand-in core was built.
    explicit TunnelBench(const QString& programFolder = builtCoreFolder(), const QString& supportFolder = {});
    static QString builtCoreFolder();
    ~TunnelBench() override;

    static ServerNode node(const char* name = "Oslo", const char* server = "127.0.0.1");
    // Each call adds a new wish to connect, so a request should be made at the moment it is used
    // and not kept in store.
    ConnectRequest request(const char* name = "Oslo") {
        return {.node = node(name),
                .connectionSessionId = QStringLiteral("session-1"),
                .wish = wishes.add(ConnectOrigin::client)};
    }

    // Lets virtual time pass until the task has ended.
    template <class T>
    T finish(Task<T> task) {
        for (int steps = 0; !task.isFinished() && steps < 20'000; ++steps)
            clock.advance(std::chrono::milliseconds(25));
        return await(std::move(task));
    }
    bool connect(const char* name = "Oslo") {
        return finish(service->connect(request(name))).targetActivated;
    }

    Task<std::optional<EgressScope>> readScope() { co_return scope; }
    Task<QList<ServerNode>> readKnownNodes() { co_return knownNodes; }
    // Looks for the same name, as the address may have changed. A node that is not known comes
    // back unchanged.
    ServerNode findNewest(const ServerNode& former) const {
        const auto found = std::ranges::find(knownNodes, former.name(), &ServerNode::name);
        return found == knownNodes.end() ? former : *found;
    }
    // `silentServers` goes before `liveness`, so single nodes can be dead while the others answer.
    // Every probe counts, whatever its outcome.
    Task<ProbeOutcome> probe(ServerNode target) {
        ++probes;
        co_return silentServers.contains(target.server()) ? dead : liveness;
    }

    void use(TunnelMode mode) { ASSERT_TRUE(await(settings.setTunnelMode(mode))); }
    // Scripts the stand-in's faults.
    void control(const Json& script) const;
    int calls(const char* function) const;
    // Finds the text anywhere in a line, in contrast to `PlayedReports::count`.
    bool hasLine(const char* part) const { return !lines.filter(QString::fromUtf8(part)).isEmpty(); }
    // Counts lines and not occurrences: a line that holds the text twice counts once.
    qsizetype count(const char* part) const { return lines.filter(QString::fromUtf8(part)).size(); }
    bool isListening(int port) const;
    // No error becomes an empty string, so a test can compare without a check.
    QString lastError() const { return service->state().lastErrorMessage.value_or(QString()); }

    const TaskLife life;
    QTemporaryDir folder;
    // Stands after `folder`, whose path it takes by default, and before the stores that put their
    // files into it.
    const QString home; // the client's own folder
    QStringList lines;
    QStringList journalled;
    // Writes into `lines`, which is therefore declared before it and outlives it.
    const LogLine log = [this](const QString& line) { lines += line; };
    const JournalLine journal = [this](const QString& category, const QString& message) {
        journalled += category + QStringLiteral(": ") + message;
    };
    FakeClock clock;
    // Another seed tells other stories of the random lives: VOSSIK_TEST_SEED=7.
    SeededRandom random{std::uint64_t(std::max(1, qEnvironmentVariableIntValue("VOSSIK_TEST_SEED")))};
    FakeCommandRunner runner;
    PreferencesStore preferences{home + QStringLiteral("/p.json"), log};
    SettingsService settings{preferences, clock, log, log};
    SecureStorageService secureStorage;
    AirportConfig airport;
    SessionGeneration session;
    ConnectionEpoch epoch;
    ConnectWishes wishes{epoch};
    Breadcrumbs breadcrumbs{clock};
    CoreLibraryPlace place;
    SlowCore core;
    // Read each time the capabilities are handed on, so a test can set or clear it at any moment.
    std::exception_ptr capabilityFailure; // of who makes use of what the core says
    CoreCapabilities capabilities{core, log, [this](const Json&) {
                                      if (capabilityFailure)
                                          std::rethrow_exception(capabilityFailure);
                                  }};
    CoreTraffic traffic{core, clock, log};
    SystemClock realClock; // the core's daemon answers in real time
    CoredClient cored{core, capabilities, realClock, log};
    CoredTrafficRate outboundRates{cored, [] { return QString(); }, log};
    ProxyConfig proxyConfig{{.clock = clock,
                             .log = [](const QString&) {},
                             .print = [](const QString&) {},
                             .customDnsServers = [] { return QStringList(); },
                             .airportDnsServers = [] { return QStringList(); }}};
    PlayedSystem system;
    PlayedRules rules;
    PlayedNodes nodes;
    QList<ServerNode> knownNodes;
    std::optional<EgressScope> scope =
        deriveEgressScope(QStringLiteral("account"), QStringLiteral("airport"), QStringLiteral("device"));
    PlayedHosts hosts;
    PlayedService api;
    // Empty until the service begins to wait for faults, so a test has to connect in TUN mode
    // before calling it.
    std::function<void()> tellTunFault;
    Completer<> faultsEnd;
    // 1 MiB in bytes, far below the limit of 3 GiB, so that memory plays no part unless a test
    // raises it.
    std::int64_t memory = 1 << 20;
    PlayedKillSwitch killSwitch;
    bool isOnline = true;
    const ProbeOutcome alive{.success = true, .inconclusive = false};
    const ProbeOutcome dead{
        .inconclusive = false, .reason = QStringLiteral("transport_failed"), .stage = QStringLiteral("dial")};
    // A copy of `alive`, which has to be declared first. Assigning `dead` makes every node fail
    // from the next probe on.
    ProbeOutcome liveness = alive;
    QStringList silentServers; // nodes at these addresses never answer
    int probes = 0;
    PlayedReports reports;
    // Both ports are 0 until the constructor body has found free ones.
    int httpPort = 0;
    int socksPort = 0;
    // Declared last and so destroyed first, while everything it refers to still exists. It is a
    // pointer because it can only be created once the settings are loaded.
    std::unique_ptr<RustCoreService> service;
};

} // namespace vossik
