// Policy bundles from the service to the core and back, on the stand-in core, with the service's own rules in
// place of its server.
#pragma once

#include "bundles/bundle_fetcher.h"
#include "standins/service/policies.h"
#include "tests/core_bridge/bridge.h"
#include "tests/identity/fake_service_calls.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <gmock/gmock.h>

namespace vossik {

inline const QString fetchAction = QStringLiteral("user.bundle_runtime_fetch");
inline const QString airportId = QStringLiteral("AIRPORT_1");

// What one run of the client has of them. Another one on the same folder is the next start.
struct BundleClient {
    // The members are built in the order of their declaration: the core before the runtime that
    // uses it, and both before the fetcher. The two providers read `hasSessionKey` and
    // `disconnects` through `this` when they are called, so a test can change the key's presence
    // at any time.
    BundleClient(Bridge& bridge, ServiceCalls& calls, Clock& clock, RandomSource& random,
                 const QString& folder)
        : core(bridge.bindings, bridge.log())
        , preferences(folder + QStringLiteral("/preferences.json"), bridge.log())
        , runtime({.core = core,
                   .clock = clock,
                   .sessionKeyHexProvider = [this] { return sessionKey(hasSessionKey); },
                   .disconnectHandler = [this] { return countDisconnect(disconnects); },
                   .log = bridge.log()})
        , fetcher({.accountBound = accountBound,
                   .calls = calls,
                   .core = core,
                   .runtime = runtime,
                   .preferences = preferences,
                   .clock = clock,
                   .random = random,
                   .supportFolder = folder,
                   .buildChannel = QStringLiteral("direct"),
                   .log = bridge.log()})
        , changes(runtime.killSwitch().listen([this](const KillSwitchEvent& event) { events += event; })) {}
    // Lets pending work finish while the members that it uses still exist.
    ~BundleClient() { settle(); }

    void enter(const QString& account) { await(fetcher.enterAccount(account, airportId)); }
    void fetch() { await(fetcher.tickNow()); }
    // As each connect does it.
    bool mayConnect(const QString& node) {
        // The node is set before the replay, because a switch may hold for one node alone. The
        // suppression has a name so that it lasts until the return. A replay that did not succeed
        // counts as a refusal, even if no switch is engaged.
        runtime.updateClientIdentity({.nodeId = node});
        const auto suppression = runtime.suppressDisconnect();
        const bool isRecovered = await(fetcher.replayConfirmed());
        return isRecovered && !runtime.isKillSwitchEngaged();
    }

    int disconnects = 0;
    bool hasSessionKey = true;
    QList<KillSwitchEvent> events;
    AccountBoundList accountBound;
    CoreBundles core;
    PreferencesStore preferences;
    BundleRuntimeService runtime;
    BundleFetcher fetcher;
    Subscription changes;

private:
    // A coroutine, so the error arises inside the task, as it would with a real provider.
    static Task<QString> sessionKey(bool isKnown) {
        if (!isKnown)
            throw StateError(QStringLiteral("no key"));
        co_return QStringLiteral("00ff");
    }
    static Task<> countDisconnect(int& count) {
        ++count;
        co_return;
    }
};

// A test sets what the service publishes, or scripts an answer, and then lets the client fetch.
// The answer is made in `onRequest`, when the request is already in `calls.sent`, since
// `answerOfService` reads it from there. The core's state outlasts a client, so `restart` alone
// does not make it forget a switch.
struct BundleTest : testing::Test {
    BundleTest() {
        bridge.load();
        forgetSwitches();
        calls.onRequest = [this](const QString&) {
            if (isAway)
                throw RhttpNetworkException(QStringLiteral("POST"), {}, {}, true, QStringLiteral("away"));
            calls.answers[fetchAction] = scripted ? *scripted : answerOfService();
        };
        restart();
    }
    void TearDown() override {
        // The client goes first, so that nothing of its pending work can engage a switch after the
        // clearing.
        client.reset();
        forgetSwitches();
    }

    // Answers this in place of what the service would.
    void answer(Json data) { scripted = std::move(data); }
    Json answerOfService() const {
        // The way through text turns the client's JSON type into the one that the service's rules
        // take.
        const auto request = nlohmann::json::parse(jsonText(lastRequest()).toStdString());
        const standin::PolicyClient asking{airportId.toStdString(), account.toStdString()};
        return parseJsonOrThrow(
            QByteArray::fromStdString(standin::answerBundles(published, request, asking).dump()));
    }
    void restart() {
        // The old client must be gone before the new one opens the same folder. Assigning alone
        // would build the new one first.
        client.reset();
        client = std::make_unique<BundleClient>(bridge, calls, clock, random, folder.path());
    }
    void signIn(const QString& name) {
        // `answerOfService` asks in the name of this account, so it must change before the client
        // enters.
        account = name;
        client->enter(name);
    }
    // The id is the same for each scope, and it is the one that `forgetSwitches` clears.
    void engage(const char* scope = "global", const QString& value = {}) {
        standin::engageKillSwitch(published, {{"switch_id", "stop"},
                                              {"scope", scope},
                                              {"scope_value", value.toStdString()},
                                              {"reason_code", 503},
                                              {"user_message", {{"en", "Back at noon"}}}});
    }
    void publish(const char* kind, const char* bundle,
                 const nlohmann::json& payload = {{"schema_version", 1}}) {
        standin::publishBundle(published, kind, bundle, payload);
    }
    // As a core that was started anew.
    void forgetSwitches() {
        // A clear needs the sequence as well as the id, and which number the switch had is not
        // recorded here, so each number given out so far is tried. Before anything is published
        // there is none to try.
        for (int sequence = 1; sequence <= lastSequence(); ++sequence)
            bridge.bindings.functions().vlk_bundle_clear_remote_kill_switch("stop", sequence);
    }
    int lastSequence() const { return published.value("sequence", 0); }
    // Gives an empty path when there is no journal, and also when there are several, so a test can
    // compare with `QString()` for absence.
    QString journalFile() const {
        const QDir journals(folder.path() + QStringLiteral("/bundle_runtime_confirmed"));
        const QStringList files = journals.entryList(QDir::Files);
        return files.size() == 1 ? journals.filePath(files.first()) : QString();
    }
    const Json& lastRequest() const { return calls.sent.back().second; }

    QTemporaryDir folder;
    FakeClock clock;
    SeededRandom random{7};
    Bridge bridge;
    FakeServiceCalls calls;
    nlohmann::json published = nlohmann::json::object();
    bool isAway = false;
    std::optional<Json> scripted;
    QString account = QStringLiteral("user-a");
    // Declared last and so destroyed first, because it holds references to the members above.
    std::unique_ptr<BundleClient> client;
};

} // namespace vossik
