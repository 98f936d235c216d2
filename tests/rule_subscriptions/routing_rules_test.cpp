/*
 * Checks the life of subscribed rules: asking for the manifest, downloading the pack, keeping it
 * on disk, telling observers and removing it with the account. Each test is itself a RulesClient
 * with its own folder, clock and fake services, and start() repeats a program start on that
 * folder. A refresh first queries the manifest, which queries() counts, and then may download the
 * pack, which http.requests records. Tests that need an answer still under way set http.wait and
 * complete it later.
 */
#include "base/files.h"
#include "tests/rule_subscriptions/fake_rule_service.h"
#include "tests/support/refused_file.h"

namespace vossik {

using namespace std::chrono_literals;

namespace {

class RoutingRulesTest : public testing::Test, protected RulesClient {};

} // namespace

TEST_F(RoutingRulesTest, AreThereAtTheNextStartWithoutANetwork) {
    offer("1", "a.example");
    EXPECT_EQ(refresh(), "a.example");
    // Two hours make the cached pack 120 minutes old in the log, which shows that its age outlasts
    // the restart.
    clock.advance(2h);
    start();
    calls.failures[QStringLiteral("user.routing_rules")] =
        std::make_exception_ptr(TimeoutError(QStringLiteral("no answer")));
    EXPECT_EQ(domainOf(await(rules->rulesForConnect())), "a.example");
    EXPECT_EQ(refresh(), "a.example");
    EXPECT_EQ(logged("cached pack loaded (version=1, 120 min old)"), 1);
}

TEST_F(RoutingRulesTest, AreAskedForOnceAnHourAndOnceForAllWhoWait) {
    offer("1", "a.example");
    // Not awaited yet, so the forced refresh below meets it under way and shares its single query.
    const Task<std::optional<RoutingRulesPack>> first = rules->refresh(false);
    EXPECT_EQ(refresh(true), "a.example");
    EXPECT_EQ(domainOf(await(first)), "a.example");
    // 59 minutes are still within the hour; the 2 minutes added below make 61 and bring the second
    // query.
    clock.advance(59min);
    refresh(false);
    EXPECT_EQ(queries(), 1);

    // What has not changed is not downloaded, and counts as new until the program ends.
    clock.advance(2min);
    refresh(false);
    refresh(false);
    EXPECT_EQ(queries(), 2);
    EXPECT_EQ(http.requests.size(), 1u);
    start();
    refresh(false);
    EXPECT_EQ(queries(), 3);
}

TEST_F(RoutingRulesTest, AreAskedForAgainWhenTheyChangeDuringAnAnswerOrAFailure) {
    offer("1", "a.example");
    const Completer<> arriving;
    http.wait = arriving.task();
    const Task<std::optional<RoutingRulesPack>> former = rules->refresh(true);
    runUntil([this] { return http.requests.size() == 1; });
    // The held answer may be older than the change that led to this call, so joining it is not
    // enough: a second query must follow.
    const Task<> renewing = rules->renew();
    settle();
    arriving.complete();
    await(renewing);
    EXPECT_EQ(queries(), 2);

    // offer() leaves the status alone, so the new pack cannot be downloaded. The unforced refresh
    // below must still ask at once, since a failed renewal does not count as fresh.
    http.answer.status = 503;
    offer("2", "b.example");
    await(rules->renew());
    http.answer.status = 200;
    EXPECT_EQ(refresh(false), "b.example");
}

TEST_F(RoutingRulesTest, AreToldOnlyWhenTheyAreOthers) {
    int changes = 0;
    const Subscription watch = rules->observe([&] { ++changes; });
    // Only the content counts: version 2 has the same domain and is not told, version 3 has
    // another and is.
    for (const auto& [version, domain, told] : {std::tuple("1", "a.example", 1),
                                                {"1", "a.example", 1},
                                                {"2", "a.example", 1},
                                                {"3", "b.example", 2}}) {
        offer(version, domain);
        refresh();
        EXPECT_EQ(changes, told) << version;
    }
}

TEST_F(RoutingRulesTest, SendTheEntityTagOnlyForTheSameAddress) {
    offer("1", "a.example");
    refresh();
    offer("2", "b.example");
    // A 304 keeps the pack at hand, although the manifest announces another. The tag belongs to
    // the address it came from, so the changed address below is asked without it.
    http.answer.status = 304;
    EXPECT_EQ(refresh(), "a.example");
    EXPECT_EQ(http.header("If-None-Match"), QStringLiteral("\"tag\""));
    manifest()["url"] = "https://api.test/other";
    http.answer.status = 200;
    EXPECT_EQ(refresh(), "b.example");
    EXPECT_EQ(http.header("If-None-Match"), QString());
}

TEST_F(RoutingRulesTest, StayWhenTheNewPackIsBadWhichIsNotDownloadedAgainForAMinute) {
    for (const bool isLegacy : {false, true}) {
        start(isLegacy);
        http.requests.clear();
        offer("1", "a.example");
        EXPECT_EQ(refresh(), "a.example");
        offer("2", "b.example");
        // One bit is flipped after the digest was taken, so the bytes no longer match the
        // manifest.
        http.answer.body.back() ^= 1;
        const std::size_t before = http.requests.size();
        // The pauses add up to 0, 30 and 61 seconds after the bad download, so only the last is
        // past the minute.
        for (const auto& [pause, downloads] : {std::pair(0s, 1u), {30s, 1u}, {31s, 2u}}) {
            clock.advance(pause);
            EXPECT_EQ(refresh(), "a.example");
            EXPECT_EQ(http.requests.size() - before, downloads) << isLegacy;
        }
        // Both rounds use one folder, so the pack of the first must go before the second begins.
        await(rules->leaveAccount());
    }
}

TEST_F(RoutingRulesTest, ComeFromTheAnswerItselfWhenThePackCannotBeHad) {
    offer("1", "a.example");
    // These domains stand in the manifest itself and serve when the download fails.
    manifest()["proxy_domains"] = {"inline.example"};
    http.answer.status = 503;
    EXPECT_EQ(refresh(), "inline.example");
    manifest() = {{"message", "try later"}};
    EXPECT_EQ(refresh(), "inline.example") << "an answer without rules replaced them";
}

TEST_F(RoutingRulesTest, AreInForceAlthoughTheDiskRefusesThem) {
    offer("1", "a.example");
    refresh();
    // The second pack then lives in memory alone. The extra refresh must not fetch it again, so
    // there are 2 downloads, one for each version.
    ASSERT_TRUE(refuseFile(file("routing_rules.bin")));
    offer("2", "b.example");
    EXPECT_EQ(refresh(), "b.example");
    refresh();
    EXPECT_EQ(http.requests.size(), 2u);
}

TEST_F(RoutingRulesTest, AreNotTakenFromAnybodyOnTheWay) {
    start(true);
    offer("1", "a.example");
    // With no digest to compare the bytes with, a plain http address is not even asked. Over https
    // the same pack is accepted.
    manifest().erase("sha256");
    manifest()["url"] = "http://api.test/pack";
    EXPECT_EQ(refresh(), "none");
    EXPECT_THAT(http.requests, testing::IsEmpty());
    manifest()["url"] = "https://api.test/pack";
    EXPECT_EQ(refresh(), "a.example");
}

TEST_F(RoutingRulesTest, ReplaceTheFilesOfOlderVersions) {
    // An unreadable binary file must not end the loading: the JSON file beside it still holds
    // rules for this airport.
    writeFileDurably(file("routing_rules.bin"), "RLRBroken");
    writeFileDurably(file("routing_rules.json"),
                     R"({"version":"1","airport_id":"AP1","proxy_domains":["old.example"]})");
    await(rules->ensureLoaded());
    EXPECT_EQ(domainOf(rules->currentPack()), "old.example");
    settle();
    // The JSON file is gone and its rules are in the binary file, from which the next start reads
    // them.
    EXPECT_THAT(files(), testing::ElementsAre(QStringLiteral("routing_rules.bin")));
    start();
    await(rules->ensureLoaded());
    EXPECT_EQ(domainOf(rules->currentPack()), "old.example");
}

TEST_F(RoutingRulesTest, GoWithTheAccount) {
    offer("1", "a.example");
    refresh();
    // A leftover of an interrupted write belongs to the account too and must go with the rest.
    writeFileDurably(file("routing_rules.bin.tmp.5f"), "unfinished");
    // One refresh is still under way, its answer comes after the sign-out.
    offer("2", "b.example");
    const Completer<> answering;
    http.wait = answering.task();
    const Task<std::optional<RoutingRulesPack>> late = rules->refresh(true);
    runUntil([this] { return http.requests.size() == 2; });
    // The session advances before the answer comes, so the late pack belongs to nobody: it may
    // neither be returned nor put in force nor written to the folder again.
    session.advance();
    const Task<> leaving = rules->leaveAccount();
    // Begins while the leaving is still under way and must not bring back the pack that is being
    // removed.
    const Task<> loading = rules->ensureLoaded(); // of the next account
    answering.complete();
    await(leaving);
    await(loading);
    EXPECT_EQ(domainOf(await(late)), "none");
    EXPECT_EQ(domainOf(rules->currentPack()), "none");
    EXPECT_THAT(files(), testing::IsEmpty());
}

TEST_F(RoutingRulesTest, AreComparedWithWhatTheCoreKnowsOnceItKnows) {
    offer("1", "geosite:nowhere");
    refresh();
    // Without a report from the core nothing can be compared, and this call must not use up the
    // one log line that is due later.
    await(rules->checkReferences());
    EXPECT_EQ(logged("panel referenced"), 0);
    coreCapabilities = Json{{"geo", {{"site", {{"available_categories", Json::array({"cn"})}}}}}};
    await(rules->checkReferences());
    await(rules->checkReferences());
    EXPECT_EQ(logged("panel referenced 1 geosite: tags missing"), 1);
}

TEST_F(RoutingRulesTest, HoldUpAConnectionForThreeSecondsAtMost) {
    offer("1", "a.example");
    const Completer<> answering;
    http.wait = answering.task();
    const Task<std::optional<RoutingRulesPack>> first = rules->refresh(true);
    const Task<std::optional<RoutingRulesPack>> hasty = rules->rulesForConnect();
    // Lets the connection begin its wait before the clock moves; otherwise the three seconds would
    // not count from here.
    settle();
    clock.advance(2999ms);
    settle();
    EXPECT_FALSE(hasty.isFinished());
    // 2999 + 1 ms reach the limit exactly. Only the waiting ends; the refresh itself runs on.
    clock.advance(1ms);
    EXPECT_EQ(domainOf(await(hasty)), "none");
    EXPECT_EQ(logged("in-flight refresh still running after 3s; proceeding with null rules"), 1);

    // Joins the refresh that is still running, so its answer serves this connection without a
    // second query.
    const Task<std::optional<RoutingRulesPack>> patient = rules->rulesForConnect();
    settle();
    answering.complete();
    EXPECT_EQ(domainOf(await(patient)), "a.example");
    EXPECT_EQ(queries(), 1);
}

} // namespace vossik
