/*
 * Checks that policies and kill switches survive failed fetches, restarts, sign-outs, a lost
 * journal and a core that has forgotten them. A test publishes something or scripts an answer,
 * lets the client fetch, and then looks at the next request, the runtime or the journal. Two
 * memories are lost separately: `restart` makes a new client while the core and the folder stay,
 * and `forgetSwitches` clears the core while the folder stays. What remains after both must have
 * come from the disk or the service. `isStopped` asks the runtime as it is, while `mayConnect`
 * first names a node and replays the journal.
 */
#include "tests/bundles/bundle_bench.h"

#include "tests/support/refused_file.h"
#include "tests/support/rounds.h"

#include <QProcess>
#include <iostream>

namespace vossik {

using namespace std::chrono_literals;

struct BundleFetcherTest : BundleTest {
    BundleFetcherTest() { signIn(account); }

    static Json envelope(const char* kind, int sequence, const QString& id) {
        return {{"bundle_id", id},
                {"payload_kind", kind},
                {"sequence", sequence},
                {"payload", {{"persona_id", id}}}};
    }
    // By default the service's own word on the global scope. The tests below show that a release
    // needs both the authority and the right scope.
    static Json killSwitch(bool isEngaged, const char* scope = "global") {
        return {{"authoritative", true}, {"engaged", isEngaged}, {"evaluated_scopes", Json::array({scope})}};
    }
    bool isStopped() const { return client->runtime.isKillSwitchEngaged(); }
};

TEST_F(BundleFetcherTest, BringsToTheCoreWhatTheServicePublishes) {
    publish("flow_persona", "quiet", {{"persona_id", "quiet"}});
    client->fetch();
    // Compared as text, so the order of the keys is checked along with the values.
    EXPECT_EQ(
        jsonText(lastRequest()),
        QStringLiteral(
            R"({"since_seq":0,"payload_kinds":["flow_persona","kill_switch","packet_template",)"
            R"("protocol_template","scenario_policy"],"since_sequence":{"flow_persona":0,"kill_switch":0,)"
            R"("packet_template":0,"protocol_template":0,"scenario_policy":0},"build_channel":"direct",)"
            R"("bundle_runtime":{"kernel_version":"2.18.1+standin","payload_kinds":{)"
            R"("flow_persona":{"min_version":1,"max_version":1},"kill_switch":{"min_version":1,"max_version":1},)"
            R"("packet_template":{"min_version":1,"max_version":1},)"
            R"("protocol_template":{"min_version":1,"max_version":1},)"
            R"("scenario_policy":{"min_version":1,"max_version":1}}}})"));
    ASSERT_EQ(client->runtime.status().value().flowPersonas->size(), 1);
    EXPECT_EQ(client->runtime.status().value().flowPersonas->first().id, QStringLiteral("quiet"));

    // The next start asks only for what the journal does not hold.
    restart();
    signIn(account);
    client->fetch();
    // The one published bundle has sequence 1 and was confirmed in the journal. No packet template
    // ever came, so that kind still starts from 0.
    EXPECT_EQ(lastRequest()["since_sequence"]["flow_persona"], 1);
    EXPECT_EQ(lastRequest()["since_sequence"]["packet_template"], 0);
}

TEST_F(BundleFetcherTest, AsksAgainFromWhereTheCoreRefused) {
    // The core takes the first envelope and refuses the second, so of 5, 6 and 7 the last is not
    // even tried, hence two calls. The next request starts from 5, although the answer had named
    // 7. Packet templates had no envelope that could fail, so there the 7 is taken over.
    bridge.control({{"calls", {{"vlk_bundle_activate", {{"results", {0, -1}}}}}}});
    answer(
        {{"envelopes",
          {envelope("flow_persona", 5, QStringLiteral("a")), envelope("flow_persona", 6, QStringLiteral("b")),
           envelope("flow_persona", 7, QStringLiteral("c"))}},
         {"next_since_sequence", {{"flow_persona", 7}, {"packet_template", 7}}}});
    client->fetch();
    EXPECT_EQ(bridge.calls("vlk_bundle_activate"), 2);
    client->fetch();
    EXPECT_EQ(lastRequest()["since_sequence"]["flow_persona"], 5);
    EXPECT_EQ(lastRequest()["since_sequence"]["packet_template"], 7);
}

TEST_F(BundleFetcherTest, RetriesAfterFailuresEverMoreSeldom) {
    isAway = true;
    // Each of the two ceilings is logged just once in seven failures, so the wait does not stay at
    // 240 s but grows, and 3600 s is reached only once.
    for (int i = 0; i < 7; ++i)
        client->fetch();
    EXPECT_EQ(bridge.count("consecutive=3): "), 1);
    EXPECT_EQ(bridge.count("ceiling=240s"), 1);
    EXPECT_EQ(bridge.count("ceiling=3600s"), 1);
    isAway = false;
    client->fetcher.retryNow();
    settle();
    // Counts the requests that the passing of this time sets off. Without `settle` the work that
    // the clock has woken would not have been sent yet.
    const auto questionsIn = [this](std::chrono::seconds time) {
        const std::size_t before = calls.sent.size();
        clock.advance(time);
        settle();
        return calls.sent.size() - before;
    };
    // A success ends the growing waits: the next question comes after 300 s, no sooner.
    EXPECT_EQ(questionsIn(299s), 0);
    EXPECT_EQ(questionsIn(1s), 1);
    // Also when the core refuses what comes with the first answer after a failure.
    bridge.answer("vlk_bundle_load_many", -1);
    publish("flow_persona", "quiet");
    isAway = true;
    client->fetch();
    isAway = false;
    // An hour is the highest ceiling seen above, so the retry has come by then, whatever shorter
    // wait was chosen. How many questions fall into that hour is left open; the next line checks
    // that the pace is 300 s again.
    EXPECT_GT(questionsIn(3600s), 0);
    EXPECT_EQ(questionsIn(300s), 1);
}

TEST_F(BundleFetcherTest, KeepsTheSwitchOverRestartsAndSignOuts) {
    engage();
    client->fetch();
    EXPECT_TRUE(isStopped());
    // With the service away, only what the client has kept itself can bring the switch back.
    isAway = true;
    const struct {
        const char* what;
        std::function<void()> happens;
    } cases[] = {{"a restart", [this] { restart(); }},
                 {"a sign-out", [this] { await(client->fetcher.leaveAccount()); }},
                 {"both", [this] {
                      await(client->fetcher.leaveAccount());
                      restart();
                  }}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        c.happens();
        forgetSwitches();
        // Proves that the switch is really gone from the core and the runtime before the sign-in,
        // which must then restore it from the folder.
        EXPECT_FALSE(isStopped());
        signIn(account);
        EXPECT_TRUE(isStopped());
        EXPECT_FALSE(client->mayConnect(QStringLiteral("a:1")));
    }
    isAway = false;
    standin::clearKillSwitch(published);
    client->fetch();
    EXPECT_TRUE(client->mayConnect(QStringLiteral("a:1")));
    // The loop has shown that a sign-out keeps a switch that still holds. Once it is cleared, a
    // sign-out leaves no journal behind.
    await(client->fetcher.leaveAccount());
    EXPECT_EQ(journalFile(), QString());
}

TEST_F(BundleFetcherTest, AsksForAllAgainWhenTheJournalIsGone) {
    engage();
    publish("flow_persona", "quiet");
    client->fetch();
    // The core and the other files in the folder are untouched by this; the core is cleared
    // separately below.
    ASSERT_TRUE(QFile::remove(journalFile()));
    restart();
    forgetSwitches();
    signIn(account);
    EXPECT_FALSE(isStopped());
    EXPECT_FALSE(client->mayConnect(QStringLiteral("a:1"))) << "the service is asked first";
    // Positions count only with a journal behind them. The switch and the policy had already been
    // fetched, yet both must be asked for from 0, or the service would not send them again.
    EXPECT_EQ(lastRequest()["since_seq"], 0);
    EXPECT_EQ(lastRequest()["since_sequence"]["flow_persona"], 0);
}

TEST_F(BundleFetcherTest, CountsNothingAsKnownThatTheDiskDidNotTake) {
    const QString folderOfJournals = folder.path() + QStringLiteral("/bundle_runtime_confirmed");
    // A plain file where the folder should be keeps the client from creating any journal.
    QFile inTheWay(folderOfJournals);
    ASSERT_TRUE(inTheWay.open(QIODevice::WriteOnly));
    engage();
    publish("flow_persona", "quiet");
    client->fetch();
    // A failed write does not weaken the switch: it holds in this run. Only the positions stay at
    // 0, so that the service sends both again.
    EXPECT_TRUE(isStopped());
    client->fetch();
    EXPECT_EQ(lastRequest()["since_sequence"]["kill_switch"], 0);
    EXPECT_EQ(lastRequest()["since_sequence"]["flow_persona"], 0);

    // Once the disk takes it, the next start needs nobody to know the switch.
    ASSERT_TRUE(inTheWay.remove());
    // Brings both once more, because the positions had stayed at 0, and this time they reach the
    // disk.
    client->fetch();
    restart();
    forgetSwitches();
    signIn(account);
    EXPECT_TRUE(isStopped());
}

TEST_F(BundleFetcherTest, AsksAgainForASwitchThatDidNotArrive) {
    // The answer says that a switch is engaged and moves the position to 7, but brings no envelope
    // with it. If the 7 were believed, the switch engaged below, with its lower number, would be
    // skipped for good.
    answer({{"next_since_sequence", {{"kill_switch", 7}}}, {"kill_switch_state", killSwitch(true)}});
    client->fetch();
    scripted.reset();
    engage();
    // The connect itself asks the service, since a switch is known to be missing, and finds it.
    EXPECT_FALSE(client->mayConnect(QStringLiteral("a:1")));
    EXPECT_EQ(lastRequest()["since_sequence"]["kill_switch"], 0);
}

TEST_F(BundleFetcherTest, AnAnswerWithPoliciesButNoSwitchEndsTheDoubt) {
    answer({{"next_since_sequence", {{"kill_switch", 7}}}, {"kill_switch_state", killSwitch(true)}});
    client->fetch();
    // This answer has no `kill_switch_state` at all. After it the connect goes through without a
    // further question, which the unchanged count of requests shows.
    answer({{"envelopes", {envelope("flow_persona", 8, QStringLiteral("a"))}}}); // an older service
    client->fetch();
    const auto asked = calls.sent.size();
    EXPECT_TRUE(client->mayConnect(QStringLiteral("a:1")));
    EXPECT_EQ(calls.sent.size(), asked);
}

TEST_F(BundleFetcherTest, WhatCameForAnotherAccountLeavesNoTrace) {
    publish("flow_persona", "quiet");
    // The delay holds the fetch inside the core, so that the other account enters while the batch
    // is loaded but not yet confirmed.
    bridge.control({{"calls", {{"vlk_bundle_load_many", {{"delay_ms", 200}}}}}});
    const Task<> fetching = client->fetcher.tickNow();
    runUntil([this] { return bridge.calls("vlk_bundle_load_many") > 0; });
    // From here on the fetcher may log one line only, which the comparison with the whole list
    // checks.
    bridge.lines.clear();
    const Task<> entering = client->fetcher.enterAccount(QStringLiteral("user-b"), airportId);
    await(fetching);
    await(entering);
    EXPECT_EQ(
        bridge.lines.filter(QStringLiteral("[BundleFetcher]")),
        QStringList(QStringLiteral("[BundleFetcher] discarded staged batch from superseded auth scope")));
    EXPECT_EQ(journalFile(), QString());
    EXPECT_FALSE(client->preferences.keys().join(u' ').contains(QStringLiteral("bundle_runtime")));
}

// A release needs two things. The service must say with authority that nothing is engaged, with
// the global scope among those it evaluated, and the core's clear must agree: with 0, with 2, or
// with 1 and an error that names a different owner. In the other cases the switch stays.
TEST_F(BundleFetcherTest, OnlyTheServicesOwnWordEndsTheSwitch) {
    // What the core reports when its clear leaves a different switch in force. This one is for
    // node b:2 and the client has named no node, so it does not stop the client.
    const char* const other =
        R"(remote_kill_switch_owner:{"switch_id":"other","sequence":9,"scope":"node","scope_value":"b:2"})";
    const struct {
        const char* what;
        Json state;
        int code; // of the core's clear
        const char* error;
        bool isStopped;
    } cases[] = {
        {"no word of it", nullptr, 0, "", true},
        {"still engaged", killSwitch(true), 0, "", true},
        {"another scope", killSwitch(false, "user"), 0, "", true},
        {"no answer of the service itself",
         {{"engaged", false}, {"evaluated_scopes", Json::array({"global"})}},
         0,
         "",
         true},
        {"the core failed", killSwitch(false), -1, "", true},
        {"the core lacks it", killSwitch(false), -2, "", true},
        {"nobody knows whose switch holds", killSwitch(false), 1, "", true},
        {"a switch for another node holds",
         {{"authoritative", true}, {"engaged", false}, {"evaluated_scopes", {"global", "node"}}},
         1,
         other,
         false},
        {"only our record was left", killSwitch(false), 2, "", false},
        {"cleared", killSwitch(false), 0, "", false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        scripted.reset();
        // A new switch is engaged only after a case that released the last one: for the first,
        // ninth and tenth of the ten cases. The cases between share one switch, so each also shows
        // that those before it left it in force.
        if (!isStopped()) {
            engage();
            client->fetch();
        }
        ASSERT_TRUE(isStopped());
        // Must come before the scripted result: from then on the core's clear answers as told and
        // would not really clear.
        forgetSwitches();
        bridge.control(
            {{"calls", {{"vlk_bundle_clear_remote_kill_switch", {{"result", c.code}, {"error", c.error}}}}}});
        answer({{"kill_switch_state", c.state}});
        client->fetch();
        EXPECT_EQ(isStopped(), c.isStopped);
        // Takes the scripted results back, so that the next case can engage and clear for real.
        bridge.control(Json::object());
    }
}

TEST_F(BundleFetcherTest, ASwitchThatNobodyCanNameEndsWhenNeitherServiceNorCoreHasIt) {
    // Lets the core accept whatever bundle comes, and report the given status whatever it has
    // really taken.
    const auto tellOfCore = [this](const Json& status) {
        bridge.control({{"calls",
                         {{"vlk_bundle_load_many", {{"result", 1}}},
                          {"vlk_bundle_activate", {{"result", 0}}},
                          {"vlk_bundle_status", {{"result", status}}}}}});
    };
    // Each lacks something that a clear would need: the first has no id, the second a scope that
    // is no text, and the third comes in an envelope with sequence 0.
    const Json payloads[] = {{{"engaged", true}},
                             {{"engaged", true}, {"switch_id", "stop"}, {"scope", 3}},
                             {{"engaged", true}, {"switch_id", "stop"}, {"scope", "global"}}};
    for (const Json& payload : payloads) {
        SCOPED_TRACE(jsonText(payload).toStdString());
        Json stop = envelope("kill_switch", 0, QStringLiteral("bundle"));
        stop["payload"] = payload;
        tellOfCore({{"running", true}, {"kill_switch_engaged", true}, {"kill_switch_policy", payload}});
        answer({{"envelopes", {stop}}, {"kill_switch_state", killSwitch(true)}});
        client->fetch();
        answer({{"kill_switch_state", killSwitch(false)}});
        client->fetch();
        // The service's word is not enough while the core still reports a switch as engaged.
        EXPECT_TRUE(isStopped());

        // Now the core has nothing, and the switch comes from the folder alone. It ends when the
        // service has evaluated the global scope; an answer about the user scope changes nothing.
        tellOfCore({{"running", false}});
        restart();
        signIn(account);
        EXPECT_TRUE(isStopped());
        answer({{"kill_switch_state", killSwitch(false, "user")}});
        client->fetch();
        EXPECT_TRUE(isStopped());
        answer({{"kill_switch_state", killSwitch(false)}});
        client->fetch();
        EXPECT_FALSE(isStopped());
        // The release must have reached the disk as well, or the next start would bring the switch
        // back.
        restart();
        signIn(account);
        EXPECT_FALSE(isStopped());
    }
}

TEST_F(BundleFetcherTest, ASwitchThatFollowsAnotherHolds) {
    engage();
    client->fetch();
    // The answer brings a new switch and also says that none is engaged. The envelope wins: the
    // word ends the switch before it, not the one that arrives with it. Only the next answer,
    // which has no envelope, ends this one.
    Json next = envelope("kill_switch", 20, QStringLiteral("next"));
    next["payload"] = {{"switch_id", "next"}, {"scope", "global"}, {"engaged", true}};
    answer({{"envelopes", {next}}, {"kill_switch_state", killSwitch(false)}});
    client->fetch();
    EXPECT_TRUE(isStopped());
    EXPECT_EQ(client->runtime.currentKillSwitchOwner()->switchId, QStringLiteral("next"));
    answer({{"kill_switch_state", killSwitch(false)}});
    client->fetch();
    EXPECT_FALSE(isStopped());
}

TEST_F(BundleFetcherTest, ASwitchInThePlaceOfAnotherHoldsAlone) {
    // Each switch has the same id, so it replaces the one before. In the second round node b:2 may
    // connect again, which it could not if the global switch of the first round were still kept
    // beside the new one.
    for (const bool isForAll : {true, false, true}) {
        engage(isForAll ? "global" : "node", isForAll ? QString() : QStringLiteral("a:1"));
        client->fetch();
        EXPECT_EQ(client->mayConnect(QStringLiteral("b:2")), !isForAll);
        EXPECT_FALSE(client->mayConnect(QStringLiteral("a:1")));
    }
}

TEST_F(BundleFetcherTest, ASwitchBesideAnotherReleasesNothing) {
    engage();
    client->fetch();
    Json other = envelope("kill_switch", 20, QStringLiteral("other"));
    // Unlike in the test above, the id is different, so this switch joins the global one. It
    // concerns b:2 alone; were it to take the other's place, the client would no longer be
    // stopped.
    other["payload"] = {{"switch_id", "other"}, {"scope", "node"}, {"scope_value", "b:2"}, {"engaged", true}};
    answer({{"envelopes", {other}}, {"kill_switch_state", killSwitch(true)}});
    // The switch has stopped the core.
    bridge.control({{"calls",
                     {{"vlk_bundle_load_many", {{"result", 1}}},
                      {"vlk_bundle_activate", {{"result", 0}}},
                      {"vlk_bundle_status", {{"result", {{"running", false}}}}}}}});
    client->fetch();
    EXPECT_TRUE(isStopped());
}

TEST_F(BundleFetcherTest, ASwitchForANodeStopsWhoeverConnectsToIt) {
    engage("node", QStringLiteral("a:1"));
    client->fetch();
    restart();
    forgetSwitches();
    signIn(account);
    // The new client has not named a node yet, so a switch for one node does not show in the
    // runtime.
    EXPECT_FALSE(isStopped());
    isAway = true;
    // The verdict follows the node of each attempt. Going back and forth shows that a refusal for
    // a:1 does not stick to b:2, nor a permission for b:2 to a:1.
    EXPECT_TRUE(client->mayConnect(QStringLiteral("b:2")));
    EXPECT_FALSE(client->mayConnect(QStringLiteral("a:1")));
    EXPECT_TRUE(client->mayConnect(QStringLiteral("b:2")));
    EXPECT_FALSE(client->mayConnect(QStringLiteral("a:1"))) << "until the service clears it";
    isAway = false;
    standin::clearKillSwitch(published);
    client->fetch();
    EXPECT_TRUE(client->mayConnect(QStringLiteral("a:1")));
}

TEST_F(BundleFetcherTest, ASwitchForANodeThatTheCoreAloneKnewHoldsAfterTheCoreForgotIt) {
    // No answer of the service and no journal can name this switch; the connect learns of it from
    // the core's status alone.
    isAway = true;
    bridge.answer("vlk_bundle_status",
                  {{"running", true},
                   {"kill_switch_engaged", true},
                   {"kill_switch_policy",
                    {{"switch_id", "stop"}, {"sequence", 4}, {"scope", "node"}, {"scope_value", "a:1"}}}});
    EXPECT_FALSE(client->mayConnect(QStringLiteral("a:1")));
    bridge.control(Json::object());
    // First the same client, then a new one. Both times the core no longer has the switch, so the
    // client must have kept it in memory and also on the disk.
    for (const bool isRestart : {false, true}) {
        if (isRestart) {
            restart();
            signIn(account);
            EXPECT_FALSE(isStopped());
        }
        EXPECT_TRUE(client->mayConnect(QStringLiteral("b:2")));
        EXPECT_FALSE(client->mayConnect(QStringLiteral("a:1")));
    }
}

TEST_F(BundleFetcherTest, TheJournalKeepsTheSwitchAndTheNewestPolicies) {
    engage();
    for (int i = 0; i < 40; ++i)
        publish("flow_persona", qPrintable(QStringLiteral("p%1").arg(i)));
    client->fetch();
    QFile file(journalFile());
    ASSERT_TRUE(file.open(QIODevice::ReadOnly)) << journalFile().toStdString();
    const Json journal = parseJsonOrThrow(file.readAll());
    EXPECT_EQ(journal["version"], 2);
    // The journal has room for 32. The switch takes one place although it is the oldest, which
    // leaves 31 for the newest of the 40 policies: p9 to p39, as 40 - 31 is 9.
    ASSERT_EQ(journal["envelopes"].size(), 32u);
    EXPECT_EQ(journal["envelopes"][0]["bundle_id"], "p9");
    EXPECT_EQ(journal["envelopes"][31]["payload_kind"], "kill_switch");
}

// The process ends when the core has taken the switch, and before anything is written.
TEST_F(BundleFetcherTest, KilledBeforeItCouldWriteItAsksForTheSwitchAgain) {
    // The test starts itself as a second process. This variable tells the child that it is one,
    // and which folder to use; the parent then examines that folder.
    constexpr const char* folderOfChild = "VOSSIK_TEST_FETCHES_IN";
    engage();
    if (qEnvironmentVariableIsSet(folderOfChild)) {
        client =
            std::make_unique<BundleClient>(bridge, calls, clock, random, qEnvironmentVariable(folderOfChild));
        signIn(account);
        bridge.control({{"calls", {{"vlk_bundle_activate", {{"end", "after"}}}}}});
        client->fetch();
        // Reached only if the core did not end the process. The parent then sees 0 in place of 86
        // and fails.
        std::exit(0);
    }
    QProcess child;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QString::fromLatin1(folderOfChild), folder.path());
    child.setProcessEnvironment(environment);
    child.start(QCoreApplication::applicationFilePath(),
                {QStringLiteral("--gtest_filter=BundleFetcherTest.KilledBefore*")});
    // Not with `waitForFinished`: see tests/runner/vossik_test_windows.cpp.
    runUntil([&child] { return child.state() == QProcess::NotRunning; });
    ASSERT_EQ(child.exitCode(), 86) << child.readAll().toStdString();

    // The child's core is gone with its process, and the parent's never had the switch. The fetch
    // must bring it, so the child must not have left a position behind that skips it.
    restart();
    signIn(account);
    EXPECT_FALSE(isStopped());
    client->fetch();
    EXPECT_TRUE(isStopped());
}

// One switch at a time, as the service keeps it.
TEST_F(BundleFetcherTest, StopsTheClientExactlyWhenTheServiceSaysSo) {
    const QStringList accounts = {QStringLiteral("user-a"), QStringLiteral("user-b")};
    const QStringList nodes = {QStringLiteral("a:1"), QStringLiteral("b:2")};
    int stops = 0;
    // Each round compares the client with a simple model: `heard` is what the service said last,
    // and the client must refuse exactly when that concerns it. The seed is fixed, so a failure
    // comes again, and `story` tells the steps that led to it.
    const int rounds = roundsOr(50);
    for (int sequence = 0; sequence < rounds; ++sequence) {
        QString story;
        QString node = nodes.first();
        nlohmann::json heard; // the switch that the service named last, or null
        const auto startAnew = [&] {
            restart();
            forgetSwitches();
            signIn(account);
        };
        isAway = false;
        // The order matters: the client settles before its folder is removed, and the core is
        // cleared while `published` still tells how many sequences there were. Emptied first, it
        // would give 0 and nothing would be cleared.
        client.reset();
        forgetSwitches();
        published = nlohmann::json::object();
        QDir(folder.path()).removeRecursively();
        startAnew();
        for (auto steps = 1 + random.below(6); steps > 0; --steps) {
            const auto happens = random.below(9);
            // With a switch published, 0 and 1 clear it and 2 puts another in its place. Without
            // one, all three fall through to the next branch and engage.
            if (happens < 2 && published.contains("kill_switch")) {
                standin::clearKillSwitch(published);
                story += QStringLiteral(" clear");
            } else if (happens < 3) {
                // The value may belong to the other account or node, so some of these switches
                // must not stop the client.
                const std::vector<std::pair<const char*, QString>> scopes = {
                    {"global", {}},
                    {"airport", airportId},
                    {"user", accounts[random.below(2)]},
                    {"node", nodes[random.below(2)]}};
                const auto& [scope, value] = scopes[random.below(4)];
                engage(scope, value);
                story += QStringLiteral(" engage-%1-%2").arg(QLatin1StringView(scope), value);
            } else if (happens == 3) {
                node = nodes[random.below(2)];
                story += u' ' + node;
            } else if (happens == 4) {
                isAway = false; // nobody signs in without the service
                await(client->fetcher.leaveAccount());
                forgetSwitches();
                signIn(accounts[random.below(2)]);
                story += u' ' + account;
            } else if (happens == 5) {
                startAnew();
                story += QStringLiteral(" restart");
            } else if (happens == 6) {
                // Gone before the journals are removed, so that its last work cannot write one
                // again.
                client.reset();
                QDir(folder.path() + QStringLiteral("/bundle_runtime_confirmed")).removeRecursively();
                startAnew();
                // Journal and core have both lost the switch. If the service is away, nothing
                // remembers it, and the model expects the connect to go through until the service
                // can be asked again.
                heard = nullptr;
                story += QStringLiteral(" journal-lost");
            } else if (happens == 7) {
                isAway = !isAway;
                story += isAway ? QStringLiteral(" away") : QStringLiteral(" back");
            } else if (happens == 8) {
                // The core alone forgets, so `heard` stays: the client must still refuse from its
                // own record.
                forgetSwitches();
                story += QStringLiteral(" core-anew");
            }
            if (!isAway) {
                // What the service says replaces `heard` whole, so a switch for another account
                // counts as none. While it is away the last word stays in force.
                client->fetch();
                heard = standin::stopsClient(published, {airportId.toStdString(), account.toStdString()})
                            ? published["kill_switch"]["payload"]
                            : nlohmann::json();
            }
            // Whether an airport or user scope fits was settled when `heard` was set. The node is
            // compared here, because it can change while the service is away.
            const bool isStopped =
                !heard.is_null() && (heard["scope"] != "node" || heard["scope_value"] == node.toStdString());
            ASSERT_EQ(client->mayConnect(node), !isStopped) << sequence << story.toStdString();
            stops += isStopped;
        }
    }
    // Keeps the test from passing on stories in which hardly anything is stopped: 50 rounds must
    // give more than 25 refusals.
    EXPECT_GT(stops, rounds / 2);
}

} // namespace vossik
