/*
 * Tests the whole way of a user's rules: from the service's list, the packs and the local edits to
 * the rules that a connection uses, and back to the service. A test usually adds or imports
 * groups, lets background work end with settle(), brings in one trouble such as a lost answer, a
 * refused file or another account, and then looks at inForce(), names() and the requests sent.
 * After start() the client has just the disk and the service to go by, so a check behind it shows
 * what was really kept. The test names read on from the word "subscriptions" in the fixture's
 * name.
 */
#include "base/files.h"
#include "foundation/crypto.h"
#include "tests/rule_subscriptions/rules_bench.h"
#include "tests/support/refused_file.h"

#include <QDirIterator>

namespace vossik {

using namespace std::chrono_literals;

namespace {

// Adds a view of the disk to the bench: preferences hold the lists and queues, rule_sub_pending
// the files of waiting edits, and rule_sub_blobs the packs.
class RuleSubscriptionsTest : public testing::Test, protected RulesBench {
protected:
    // Sorted, so that tests can compare with a fixed list whatever order the preferences have.
    QStringList storedKeys() {
        QStringList keys = preferences->keys();
        keys.sort();
        return keys;
    }
    QDir waiting() const { return QDir(folder.filePath(QStringLiteral("rule_sub_pending"))); }
    qsizetype waitingFiles() const { return waiting().entryList(QDir::Files).size(); }
    // A pack has a second file beside it with .json added to its name. The pattern ends in .rlrb
    // and so counts the packs alone.
    QFileInfoList packFiles() const {
        return QDir(folder.filePath(QStringLiteral("rule_sub_blobs")))
            .entryInfoList({QStringLiteral("*.rlrb")}, QDir::Files);
    }
    // As older versions had it, which left the airport out of the name.
    void renameForOlderVersions(const QFileInfo& pack, const QString& subscriptionId) {
        // The former name is the hash of the subscription id alone. Both files of the pack have to
        // move together, since they belong to each other by name.
        const QString former = pack.path() + u'/' + CryptoService::sha256Text(subscriptionId.toUtf8());
        EXPECT_TRUE(QFile::rename(pack.filePath(), former + QStringLiteral(".rlrb")));
        EXPECT_TRUE(
            QFile::rename(pack.filePath() + QStringLiteral(".json"), former + QStringLiteral(".rlrb.json")));
    }
    bool refuseWrites() { return refuseFile(folder.filePath(QStringLiteral("preferences.json"))); }
};

const QString createGroup = QStringLiteral("user.create_rule_subscription_from_entries");
const QString updateEntries = QStringLiteral("user.update_rule_entries");

// Reads UTF-8, since some of the hosts in the tests are not ASCII.
QStringList list(std::initializer_list<const char*> texts) {
    QStringList result;
    for (const char* text : texts)
        result += QString::fromUtf8(text);
    return result;
}

// The message that a blocking list is unavailable and the connection was cancelled rather than let
// the traffic through.
QString missing(const char* name) {
    return QStringLiteral("拦截规则“%1”不可用，已取消本次连接以避免放行").arg(QLatin1StringView(name));
}

// Turns the outcome into text, with "none" for success, so that it can be compared in one line.
// Exceptions other than Error go on and fail the test.
template <class T>
QString failureOf(Task<T> task) {
    try {
        await(std::move(task));
        return QStringLiteral("none");
    } catch (const Error& error) {
        return error.text();
    }
}

} // namespace

// --- What is kept ---

TEST_F(RuleSubscriptionsTest, AreThereAtTheNextStartWithoutANetwork) {
    add("https://lists.example/a");
    const QString mine = import({QStringLiteral("mine.example")});
    settle();
    service.isOffline = true;
    // The edit is made offline, so late.example can be in force only because the client lays
    // waiting edits over its pack.
    edit(mine, {.add = entries({QStringLiteral("late.example")})});
    const QStringList expected = list({"block full:b.example", "proxy domain:a.example",
                                       "proxy domain:late.example", "proxy domain:mine.example"});
    EXPECT_EQ(inForce(), expected);
    EXPECT_EQ(storedKeys(),
              list({"rule_sub_account_owner_v1", "rule_sub_metadata_v1__AP1", "rule_sub_pending_v1__AP1"}));
    // No stored edit names this file, so the next start has to clear it away and leave just the
    // one that belongs to the queue.
    writeFileDurably(folder.filePath(QStringLiteral("rule_sub_pending/left.json")), "{}");
    start();
    EXPECT_EQ(inForce(), expected);
    EXPECT_EQ(waitingFiles(), 1);
    // The service knows one entry, and the waiting edit makes it two on this device.
    EXPECT_EQ(rules->findRuleSubscription(mine)->localEntryCount, 2);

    service.isOffline = false;
    await(rules->refresh());
    settle();
    EXPECT_EQ(service.rulesOf(mine), list({"proxy late.example", "proxy mine.example"}));
    EXPECT_EQ(rules->pendingEdits(mine), 0);
    // Once the edit has arrived the service's own count is right, and the local count is dropped.
    EXPECT_EQ(rules->findRuleSubscription(mine)->entryCount, 2);
    EXPECT_EQ(rules->findRuleSubscription(mine)->localEntryCount, std::nullopt);
    EXPECT_FALSE(storedKeys().contains(QStringLiteral("rule_sub_pending_v1__AP1")));
    EXPECT_EQ(waitingFiles(), 0);
}

TEST_F(RuleSubscriptionsTest, NeverReachAnotherAccount) {
    const QString mine = import({QStringLiteral("mine.example")});
    service.isOffline = true;
    edit(mine, {.add = entries({QStringLiteral("secret.example")})});
    settle();
    // The clean-up at the sign-out never happened.
    signIn("bert");
    service.isOffline = false;
    // The new account has no groups, so whatever appears from here on would have come from the
    // former one.
    service.state = {};
    EXPECT_EQ(names(), QStringList());
    await(rules->refresh());
    settle();
    // The one request is the attempt made offline under the first account. The second account must
    // not repeat it.
    EXPECT_EQ(service.count("user.update_rule_entries"), 1);
    EXPECT_EQ(*preferences->readText(QStringLiteral("rule_sub_account_owner_v1")), QStringLiteral("bert"));
    signIn("anna");
    // Waits until the stored data has been looked through, since an empty list before that would
    // prove nothing.
    await(rules->disabledDefaultGroupIds());
    EXPECT_EQ(names(), QStringList());
}

TEST_F(RuleSubscriptionsTest, ThatTheServiceDoesNotHaveWaitUntilTheirOwnerSignsInAgain) {
    const QString mine = import(list({"first.example", "mine.example"}));
    settle();
    service.isOffline = true;
    // The service cannot keep the keyword rule, so this edit has one part to send and one that
    // stays on the device.
    edit(mine, {.add = entries(list({"late.example", "keyword:only here"}))});
    edit(mine, {.remove = {QStringLiteral("first.example")}});
    await(rules->importRuleFile(QStringLiteral("file"), RuleAction::direct,
                                entries({QStringLiteral("file.example")})));
    settle();
    // Killed in the middle, and once more at the next start
    std::map<QString, QByteArray> kept;
    // Keeps the files of the edits and the preferences as they are before the account is left.
    // Writing them back later makes it look as if the clean-up had been cut off.
    for (const QFileInfo& file :
         waiting().entryInfoList(QDir::Files) +
             QFileInfoList{QFileInfo(folder.filePath(QStringLiteral("preferences.json")))})
        kept[file.filePath()] = readFile(file.filePath());
    await(rules->leaveAccount());
    EXPECT_FALSE(waiting().exists());
    ASSERT_EQ(storedKeys().size(), 1);
    // The one key that stays holds what still waits for its owner.
    const QString left = storedKeys().first();
    for (const auto& [file, content] : kept)
        writeFileDurably(file, content);
    start();
    // The former preferences are back by now, and the key is set beside them. Leaving a second
    // time has to cope with both without losing the edits.
    await(preferences->write(left, true));
    await(rules->leaveAccount());

    signIn("bert");
    // Takes the first account's groups out of the service and puts them aside until she signs in
    // again.
    const standin::Json ofAnna = std::exchange(service.state, {});
    service.isOffline = false;
    service.sent.clear();
    await(rules->refresh());
    settle();
    EXPECT_EQ(service.sent.size(), 1u) << "asked for the list alone";
    EXPECT_EQ(inForce(), QStringList());
    // Searches the content of each file in the folder, because waiting edits may stay on the disk
    // but not readable under another account.
    QDirIterator files(folder.path(), QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext())
        EXPECT_FALSE(readFile(files.next()).contains("late.example")) << files.fileName().toStdString();

    await(rules->leaveAccount());
    signIn("anna");
    service.state = ofAnna;
    await(rules->disabledDefaultGroupIds());
    // The two edits of this group count here. The imported file waits separately as a group to be
    // created.
    EXPECT_EQ(rules->pendingEdits(mine), 2);
    await(rules->refresh());
    settle();
    const QStringList expected = list({"proxy domain:file.example", "proxy domain:late.example",
                                       "proxy domain:mine.example", "proxy keyword:only here"});
    EXPECT_EQ(inForce(), expected);
    // The removal of first.example and the addition of late.example have arrived, while the
    // keyword rule stays on the device.
    EXPECT_EQ(service.rulesOf(mine), list({"proxy late.example", "proxy mine.example"}));
    EXPECT_EQ(service.state["groups"].size(), 2u);
    start();
    EXPECT_EQ(inForce(), expected);
}

TEST_F(RuleSubscriptionsTest, NeverReachAnotherAccountThroughADiskThatKeepsThem) {
    add("https://lists.example/a");
    settle();
    // With the preferences refused, the disk goes on naming the first account as the owner. The
    // list must be empty all the same.
    ASSERT_TRUE(refuseWrites());
    signIn("bert");
    await(rules->disabledDefaultGroupIds());
    EXPECT_EQ(names(), QStringList());
}

TEST_F(RuleSubscriptionsTest, LeaveNoPacksToAnotherAccount) {
    add("https://lists.example/a");
    settle();
    ASSERT_EQ(packFiles().size(), 1);
    // The clean-up at the sign-out never happened.
    signIn("bert");
    // Loading for the new account finds another owner on the disk and deletes the packs along with
    // the lists.
    await(rules->disabledDefaultGroupIds());
    EXPECT_EQ(packFiles().size(), 0);

    await(rules->refresh());
    settle();
    ASSERT_EQ(packFiles().size(), 1);
    ASSERT_TRUE(refuseWrites());
    // The preferences cannot be cleared, which is reported, but that must not keep the packs from
    // being deleted.
    EXPECT_EQ(failureOf(rules->leaveAccount()), QStringLiteral("Failed to clear account-owned rule data"));
    EXPECT_EQ(packFiles().size(), 0);
}

TEST_F(RuleSubscriptionsTest, OfBothAirportsStayWhenTheUserGoesFromOneToTheOther) {
    add("https://lists.example/a", "first");
    // The test service has a single state, so the first airport's groups are taken out before the
    // second one starts empty.
    const standin::Json first = std::exchange(service.state, {});
    enterAirport("AP2");
    add("https://lists.example/b", "second");
    EXPECT_EQ(names(), list({"second"}));
    enterAirport("AP1");
    service.isOffline = true;
    EXPECT_EQ(names(), list({"first"}));
    start(); // nobody has read them yet
    // After a new start neither airport has been loaded, so the clean-up has to find the keys of
    // both by what is stored, not by what is in memory.
    await(rules->leaveAccount());
    EXPECT_EQ(names(), QStringList());
    EXPECT_EQ(storedKeys(), QStringList());
    start();
    await(rules->disabledDefaultGroupIds());
    EXPECT_EQ(names(), QStringList());
}

TEST_F(RuleSubscriptionsTest, OfTwoAirportsNeverStandInForEachOther) {
    // Gives an empty list when the connection is refused, which is what happens at AP1 once the
    // pack of its blocking list is missing.
    const auto rulesAt = [this](const char* airport) {
        enterAirport(airport);
        const Task<QList<EditableSnapshot>> loading = rules->enabledRules();
        return failureOf(loading) == u"none" ? inForce() : QStringList();
    };
    const QStringList first = list({"block full:b.example", "proxy domain:a.example"});
    const QStringList second = list({"proxy domain:c.example"});
    const QString id = add("https://lists.example/a");
    settle();
    const QString firstPack = packFiles().first().filePath();
    service.state = {};
    enterAirport("AP2");
    ASSERT_EQ(add("https://lists.example/b"), id); // each service counts its own
    settle();
    service.isOffline = true;
    // The first pass runs in the same client, the second after a new start, so both memory and
    // disk have to keep the two apart.
    for (int run = 0; run < 2; ++run) {
        EXPECT_EQ(rulesAt("AP1"), first);
        EXPECT_EQ(rulesAt("AP2"), second);
        start();
    }

    // Older versions had the pack of the airport where the user was last.
    QFile::remove(firstPack);
    // The remaining pack belongs to AP2, but its old name no longer says so. AP1 has a
    // subscription with the same id and must not take it.
    renameForOlderVersions(packFiles().first(), id);
    for (int run = 0; run < 2; ++run) {
        start();
        EXPECT_EQ(rulesAt("AP1"), QStringList());
        EXPECT_EQ(rulesAt("AP2"), second);
    }
}

TEST_F(RuleSubscriptionsTest, OfAnEarlierDayAreFoundUnderTheFileNamesOfOlderVersions) {
    const QString id = add("https://lists.example/b");
    settle();
    service.sources["https://lists.example/b"] = "new.example\n";
    // The service names a new version but does not hand out its pack, so the former one under the
    // old file name is the best there is.
    service.isPackGone = true;
    await(rules->refreshSelected({id}));
    settle();
    renameForOlderVersions(packFiles().first(), id);
    // The second pass shows that the first one did not lose the pack in dealing with its old name.
    for (int run = 0; run < 2; ++run) {
        start();
        EXPECT_EQ(inForce(), list({"proxy domain:c.example"}));
    }
}

TEST_F(RuleSubscriptionsTest, KeepAnEditAlthoughTheUserGoesToAnotherAirport) {
    const QString mine = import({QStringLiteral("mine.example")});
    settle();
    service.isOffline = true;
    const Task<LocalMutationResult> editing =
        rules->mutateLocalEntries(mine, {.add = entries({QStringLiteral("late.example")})});
    // Waits until the queue has been stored but not for the edit itself, so the airport changes
    // between the two.
    runUntil([&] { return preferences->contains(QStringLiteral("rule_sub_pending_v1__AP1")); });
    enterAirport("AP2");
    // The caller is told that the airport has changed, although the edit stays on the disk and is
    // in force again on return.
    EXPECT_THROW(await(editing), RequestScopeChanged);
    start();
    enterAirport("AP1");
    EXPECT_EQ(inForce().size(), 2);
}

TEST_F(RuleSubscriptionsTest, AreLoadedAnewForAnAirportThatIsEnteredMeanwhile) {
    const Task<QSet<QString>> former = rules->disabledDefaultGroupIds();
    enterAirport("AP2");
    // The second airport is awaited first. The question asked for AP1 must then fail rather than
    // give AP2's answer.
    await(rules->disabledDefaultGroupIds());
    EXPECT_THROW(await(former), RequestScopeChanged);
}

TEST_F(RuleSubscriptionsTest, LoseOnlyWhatCannotBeReadOfThem) {
    // The first row has a blank id and is dropped. The second must survive it.
    await(preferences->write(QStringLiteral("rule_sub_metadata_v1__AP1"),
                             QStringLiteral(R"([{"id":" "},{"id":"x","name":"kept"}])")));
    await(preferences->write(QStringLiteral("rule_sub_defaults_v1__AP1"), QStringLiteral("{broken")));
    // As older versions have it
    await(preferences->write(QStringLiteral("rule_sub_pending_v1__AP1"),
                             QStringLiteral(R"([{"operation_id":"1","subscription_id":"x",
                                 "add":[{"host":"a.example","action":"proxy"}]},{"add":[5]}])")));
    await(rules->disabledDefaultGroupIds());
    EXPECT_EQ(names(), list({"kept"}));
    EXPECT_EQ(rules->pendingEdits(QStringLiteral("x")), 1);
    EXPECT_EQ(logged("dropped 1 corrupt empty-id metadata row(s) for airport=AP1"), 1);
    EXPECT_EQ(logged("default-group cache corrupt for airport=AP1"), 1);
    EXPECT_EQ(logged("pending mutation queue corrupt for airport=AP1"), 1);
    // By now the repaired data has been written back: the unreadable defaults are gone and so is
    // the row with the blank id.
    settle();
    EXPECT_FALSE(preferences->contains(QStringLiteral("rule_sub_defaults_v1__AP1")));
    EXPECT_FALSE(preferences->readText(QStringLiteral("rule_sub_metadata_v1__AP1"))->contains(u"\" \""));
}

TEST_F(RuleSubscriptionsTest, AreNotForgottenWhenTheyCannotBeReadJustNow) {
    const QString mine = import({QStringLiteral("mine.example")});
    settle();
    service.isOffline = true;
    edit(mine, {.add = entries({QStringLiteral("late.example")})});
    settle();
    const QString file = waiting().filePath(waiting().entryList(QDir::Files).first());
    const QByteArray content = readFile(file);
    // The queue can still be read, but not the file with the edit that it names.
    ASSERT_TRUE(refuseFile(file));
    start();
    // The connection fails instead of going on without the edit, which would look as if it had
    // been lost.
    EXPECT_NE(failureOf(rules->enabledRules()), QStringLiteral("none"));
    QDir(file).removeRecursively();
    writeFileDurably(file, content);
    // The same client, without a new start, has to read the file again once it is there.
    EXPECT_EQ(inForce(), list({"proxy domain:late.example", "proxy domain:mine.example"}));
}

// --- Before a connection ---

TEST_F(RuleSubscriptionsTest, HoldUpAFirstConnectionOnlyWhenNothingIsKnownOfTheAirport) {
    service.isOffline = true;
    // Nothing is known of this airport yet, in memory or on the disk, so being offline ends the
    // connection.
    EXPECT_THAT(failureOf(rules->ensureReadyForConnect()).toStdString(), testing::HasSubstr("offline"));

    service.isOffline = false;
    for (int attempt = 0; attempt < 2; ++attempt) {
        // A refusal by the service, unlike a missing network, does not hold up the connection. Two
        // of them still give one line in the log and one report.
        service.refusals[QStringLiteral("user.list_rule_subscriptions")] = {4213};
        await(rules->ensureReadyForConnect());
    }
    EXPECT_EQ(logged("rule metadata refused by the service"), 1);
    EXPECT_EQ(reports, 1);
    // What is known since then stays.
    await(rules->refresh());
    // Leaves something to recognise, so that the next checks can tell kept knowledge from an empty
    // list.
    await(rules->setEnabled(QStringLiteral("default:airport_direct"), false));
    service.isOffline = true;
    await(rules->ensureReadyForConnect());
    EXPECT_EQ(await(rules->disabledDefaultGroupIds()).size(), 1);
    service.isOffline = false;
    await(rules->ensureReadyForConnect()); // tries again
    EXPECT_EQ(rules->shown().defaultGroups.size(), 2);

    start();
    service.isOffline = true;
    await(rules->ensureReadyForConnect()); // from the disk
}

TEST_F(RuleSubscriptionsTest, OfOtherDevicesReachAClientThatKeepsRunning) {
    await(rules->refresh());
    const QString add = QStringLiteral("user.add_rule_subscription");
    // Adds the list directly at the service, as another device would, without this client hearing
    // of it.
    service.perform(add, {{"url", "https://lists.example/b"}, {"name", "b"}, {"default_action", "PROXY"}});
    service.sent.clear();
    EXPECT_EQ(inForce(), QStringList());
    // After 61 minutes the list counts as old. The next question for the rules answers with what
    // is known and starts a refresh behind it, hence the settle() before the check.
    clock.advance(61min);
    inForce();
    settle();
    EXPECT_EQ(inForce(), list({"proxy domain:c.example"}));
    EXPECT_EQ(service.count("user.list_rule_subscriptions"), 1);
}

TEST_F(RuleSubscriptionsTest, AreEmptyAtAServiceThatDoesNotKnowThem) {
    for (int time = 0; time < 2; ++time) {
        service.refusals[QStringLiteral("user.list_rule_subscriptions")] = {1004};
        await(rules->refresh());
    }
    EXPECT_EQ(logged("middleware does not support rule subscriptions yet"), 1);
    // The empty list is stored too, so a later start has an answer and not a gap.
    EXPECT_EQ(*preferences->readText(QStringLiteral("rule_sub_defaults_v1__AP1")), QStringLiteral("[]"));
    EXPECT_FALSE(rules->areOffered());
    await(rules->refresh());
    // With no refusal left in the queue the service answers again, and the rules are offered
    // without a new start.
    EXPECT_TRUE(rules->areOffered());
}

TEST_F(RuleSubscriptionsTest, AreLeftOutWhenTheyAreBrokenUnlessTheyBlock) {
    const QString proxied = add("https://lists.example/b", "plain");
    settle();
    start();
    // The start empties the memory and this line the disk, so with the pack gone from the service
    // nothing is left of the list.
    QDir(folder.filePath(QStringLiteral("rule_sub_blobs"))).removeRecursively();
    service.isPackGone = true;
    // A list that only sends traffic through the proxy is left out, and the connection goes on
    // without it.
    EXPECT_EQ(inForce(), QStringList());
    EXPECT_EQ(localError(proxied), LocalRuleTrouble::notInForce);
    service.isPackGone = false;
    EXPECT_EQ(inForce(), list({"proxy domain:c.example"}));
    EXPECT_EQ(localError(proxied), std::nullopt);

    const QString blocking = add("https://lists.example/a", "ads");
    settle();
    // The last good version is better than none.
    service.sources["https://lists.example/a"] = "new.example\nDOMAIN,b.example,REJECT\n";
    // The new version is known but cannot be had. The pack on the disk already blocks b.example,
    // so it may stand in for it.
    service.isPackGone = true;
    await(rules->refreshSelected({blocking}));
    settle();
    EXPECT_THAT(inForce(), testing::Contains(QStringLiteral("block full:b.example")));
    EXPECT_EQ(localError(blocking), LocalRuleTrouble::olderVersion);
    start();
    EXPECT_THAT(inForce(), testing::Contains(QStringLiteral("block full:b.example")));
    start();
    QDir(folder.filePath(QStringLiteral("rule_sub_blobs"))).removeRecursively();
    // With no version of a blocking list left, the connection is refused and the message names the
    // list.
    EXPECT_EQ(failureOf(rules->enabledRules()), missing("ads"));
}

TEST_F(RuleSubscriptionsTest, OfAnEarlierDayMayOnlyStandInForThoseThatBlockNoMore) {
    const QString id = add("https://lists.example/b", "list");
    settle();
    // The new version blocks b.example and the stored pack does not. Using the old one would let
    // that host through, so the connection is refused instead.
    service.sources["https://lists.example/b"] = "c.example\nDOMAIN,b.example,REJECT\n";
    service.isPackGone = true;
    await(rules->refreshSelected({id}));
    for (int run = 0; run < 2; ++run) {
        settle();
        EXPECT_EQ(failureOf(rules->enabledRules()), missing("list")) << run;
        start();
    }

    service.isPackGone = false;
    // Asking for the rules fetches the pack of the blocking version, which then counts as the last
    // good one.
    inForce();
    service.sources["https://lists.example/b"] = "DOMAIN,new.example,REJECT\n";
    service.isPackGone = true;
    await(rules->refreshSelected({id}));
    settle();
    const QString file = packFiles().first().filePath();
    QByteArray damaged = readFile(file);
    // One changed bit in the last byte is enough for the pack to fail its check, and then nothing
    // may stand in for the blocking list.
    damaged.back() ^= 1;
    writeFileDurably(file, damaged);
    start();
    EXPECT_EQ(failureOf(rules->enabledRules()), missing("list"));
}

TEST_F(RuleSubscriptionsTest, AreLoadedThreeAtATimeAndGivenUpWhileThereIsTimeForTheLastGoodOnes) {
    for (const char* name : {"1", "2", "3", "4", "5"})
        add("https://lists.example/b", name);
    settle();
    service.sources["https://lists.example/b"] = "new.example\n";
    service.mostPacksAtOnce = 0;
    const Completer<> never;
    // Holds each pack request open, so the client has to give up by its own clock.
    service.holdPacks = never.task();
    await(rules->refreshSelected({}));
    const Task<QList<EditableSnapshot>> loading = rules->enabledRules();
    settle();
    EXPECT_LE(service.mostPacksAtOnce, 6); // for the connection, and for the list
    // The clock goes on 24 seconds in two parts, with a settle() between them so that what follows
    // the first part can begin before the second.
    clock.advance(20s);
    settle();
    clock.advance(4s);
    // The five former packs are used, none being left out because its new version was slow.
    EXPECT_EQ(await(loading).size(), 5);
    // Releases the held requests, so that none is still waiting when the bench ends.
    never.complete();
}

TEST_F(RuleSubscriptionsTest, OfTheUserAreReadEntryByEntryWhenTheirPackIsBroken) {
    const QString mine = import({QStringLiteral("mine.example")});
    settle();
    start();
    QDir(folder.filePath(QStringLiteral("rule_sub_blobs"))).removeRecursively();
    service.isPackGone = true;
    // The service writes addresses and country lists with "ip:" in front. The client has to turn
    // them into its own form, so "ip:geoip:cn" becomes "geoip:cn".
    service.answers[QStringLiteral("user.list_rule_entries")] = {
        {"entries",
         {{{"host", "domain:mine.example"}, {"action", "proxy"}},
          {{"host", "ip:10.0.0.0/8"}, {"action", "block"}},
          {{"host", "ip:geoip:cn"}, {"action", "direct"}}}}};
    const QStringList all = list({"block 10.0.0.0/8", "direct geoip:cn", "proxy domain:mine.example"});
    EXPECT_EQ(inForce(), all);

    start();
    EXPECT_EQ(inForce(), all);
    start();
    QDir(folder.filePath(QStringLiteral("rule_sub_blobs"))).removeRecursively();
    // The page asked for with cursor "7" names "7" again, so the reading has to stop with an
    // error. What was read so far is not taken for the whole list.
    service.answers[QStringLiteral("user.list_rule_entries")] = {
        {"entries", {{{"host", "a.example"}, {"action", "proxy"}}}}, {"next_cursor", "7"}};
    EXPECT_EQ(inForce(), QStringList());
    EXPECT_EQ(logged("entries=Rule entry pagination repeated cursor: 7"), 1);
    EXPECT_NE(localError(mine), std::nullopt);
}

TEST_F(RuleSubscriptionsTest, AreThoseOfTheServiceAlthoughAnEditIsRefused) {
    const QString mine = import({QStringLiteral("mine.example")});
    service.isOffline = true;
    edit(mine, {.add = entries({QStringLiteral("late.example")})});
    settle();
    service.isOffline = false;
    // Enough refusals to keep the edit waiting while the group changes at the service.
    service.refusals[updateEntries] = {4213, 4213, 4213};
    // Another device adds a blocking rule directly at the service. It has to come into force
    // although this client's own edit is stuck.
    service.perform(updateEntries, {{"id", mine},
                                    {"operation_id", "another device"},
                                    {"add", {{{"host", "ads.example"}, {"action", "block"}}}}});
    await(rules->refresh());
    settle();
    EXPECT_THAT(inForce(), testing::Contains(QStringLiteral("block domain:ads.example")));

    // Whoever asks for them between two edits does not keep the next start from having the last pack.
    service.refusals.clear();
    std::optional<Task<QList<EditableSnapshot>>> asking;
    // Asks for the rules at each notice, and so in the middle of the edit. The optional holds the
    // last of these tasks.
    const Subscription watch = rules->observe([&] { asking = rules->enabledRules(); });
    edit(mine, {.add = entries({QStringLiteral("last.example")})});
    settle();
    service.isOffline = true;
    start();
    // The four are mine, late, ads and last, read from the disk with the service offline.
    EXPECT_EQ(inForce().size(), 4);
}

TEST_F(RuleSubscriptionsTest, AreAskedForWhenNobodyKnowsWhetherAChangeWasMade) {
    service.lostAnswers.insert(QStringLiteral("user.add_rule_subscription"));
    // The answer is lost, but the new subscription is found in the service's list, so the call
    // still returns its id.
    const QString id = add("https://lists.example/b", "plain");
    settle();
    EXPECT_EQ(inForce(), list({"proxy domain:c.example"}));
    service.lostAnswers.insert(QStringLiteral("user.update_rule_subscription"));
    await(rules->setEnabled(id, false)); // the service has done it
    EXPECT_FALSE(rules->findRuleSubscription(id)->isEnabled);
    EXPECT_EQ(inForce(), QStringList());

    service.lostAnswers.insert(QStringLiteral("user.fork_default_rule_group"));
    // A fork cannot be confirmed this way and throws, although the copy has been made and appears
    // in the list.
    EXPECT_THROW(await(rules->fork(QStringLiteral("airport_block"))), HttpOutcomeUnknown);
    EXPECT_EQ(names().size(), 2);
    await(rules->setEnabled(id, true));
    service.sources["https://lists.example/b"] = "new.example\n";
    service.lostAnswers.insert(QStringLiteral("user.refresh_rule_subscriptions"));
    settle();
    int changes = 0;
    const Subscription watch = rules->observeRules([&] { ++changes; });
    EXPECT_THROW(await(rules->refreshSelected({id})), HttpOutcomeUnknown);
    settle();
    // The refresh is reported as unknown, yet the new version is fetched, and a running connection
    // hears of it once.
    EXPECT_EQ(changes, 1);
    EXPECT_THAT(inForce(), testing::Contains(QStringLiteral("proxy domain:new.example")));
    service.lostAnswers.insert(QStringLiteral("user.remove_rule_subscription"));
    await(rules->remove(id));
    // The copy made by the fork is what remains.
    EXPECT_EQ(names().size(), 1);
}

// --- Edits ---

TEST_F(RuleSubscriptionsTest, HaveTheConfirmedEditsAtTheNextStartAlthoughTheirPackNeverCame) {
    // Neither the pack nor the entries can be had, so what this group contains is known just from
    // the import and the two edits.
    service.isPackGone = true;
    service.refusals[QStringLiteral("user.list_rule_entries")] = QList<int>(20, 4213);
    const QString mine = import({QStringLiteral("mine.example")});
    edit(mine, {.add = entries({QStringLiteral("ads.example")}, RuleAction::block)});
    edit(mine, {.remove = {QStringLiteral("mine.example")}});
    const QStringList expected = list({"block domain:ads.example"});
    settle();
    EXPECT_EQ(inForce(), expected);
    service.sent.clear();
    start();
    EXPECT_EQ(inForce(), expected);
    await(rules->refresh());
    settle();
    // The edits were confirmed before the start. They are kept until a pack contains them, but
    // must not be sent a second time.
    EXPECT_EQ(service.count("user.update_rule_entries"), 0);
    EXPECT_EQ(rules->pendingEdits(mine), 0);
    EXPECT_EQ(rules->findRuleSubscription(mine)->localEntryCount, std::nullopt);

    service.isPackGone = false;
    EXPECT_EQ(inForce(), expected);
    // The pack now has the edits in it, so their files are no longer needed.
    EXPECT_EQ(waitingFiles(), 0);
    service.isOffline = true;
    start();
    EXPECT_EQ(inForce(), expected);
}

TEST_F(RuleSubscriptionsTest, HaveTheConfirmedEditsAtTheNextStartAlthoughTheServiceNamedNoPack) {
    const QString mine = import({QStringLiteral("mine.example")});
    settle();
    // The edit is accepted, but the empty answer names no sha256 for a new pack. The edit must
    // then stay on the device, or the next start would go back to the old pack.
    service.answers[updateEntries] = Json::object();
    // The second edit has to build on the first, although no pack contains that one either.
    for (const char* host : {"first.example", "second.example"}) {
        edit(mine, {.add = entries({QString::fromLatin1(host)}, RuleAction::block)});
        settle();
    }
    service.isOffline = true;
    start();
    EXPECT_EQ(inForce(), list({"block domain:first.example", "block domain:second.example",
                               "proxy domain:mine.example"}));
}

TEST_F(RuleSubscriptionsTest, KeepAConfirmedEditAlthoughTheNextIsConfirmedWhileItsPackComesIn) {
    const QString mine = import({QStringLiteral("mine.example")});
    inForce();
    // As long as this pack is on its way, nobody looks what an edit makes of the others.
    const Completer<> otherPack;
    // The other list's pack is held, and with it the look at which edits the packs already
    // contain. The first edit is therefore confirmed but still kept.
    service.holdPacks = otherPack.task();
    add("https://lists.example/b");
    edit(mine, {.add = entries({QStringLiteral("first.example")})});
    settle();
    const Completer<> answer;
    // Holds the answer to the second edit until the pack with the first one has come in.
    service.hold = answer.task();
    edit(mine, {.add = entries({QStringLiteral("second.example")})});
    settle();

    service.holdPacks.reset();
    const Task<QList<EditableSnapshot>> connecting = rules->enabledRules();
    const auto kept = [this] { return preferences->readText(QStringLiteral("rule_sub_pending_v1__AP1")); };
    // The text in both is taken once, when the lambda is made, so the wait ends as soon as the
    // stored queue differs from it, or when the connection is ready.
    runUntil([&, both = kept()] { return connecting.isFinished() || kept() != both; });
    // From here neither a new pack nor the entries can be had. The second edit is confirmed into
    // this gap and has to be kept with what is there.
    service.isPackGone = true;
    service.refusals[QStringLiteral("user.list_rule_entries")] = QList<int>(20, 4213);
    service.hold.reset();
    answer.complete();
    QStringList all;
    for (const EditableSnapshot& snapshot : await(connecting))
        addRules(all, snapshot.pack);
    // Looks at the very answer that was under way, since asking anew could hide a gap in it.
    EXPECT_THAT(all,
                testing::IsSupersetOf(list({"proxy domain:first.example", "proxy domain:second.example"})));
}

// Lets other work go first the given number of times, then acts. The function is taken by value
// because the coroutine outlives the call that started it.
static Task<> later(int steps, std::function<void()> act) {
    for (; steps > 0; --steps)
        co_await afterOthers();
    act();
}

TEST_F(RuleSubscriptionsTest, NeverGoOutUnderTheNextAccount) {
    // Counts the three calls that carry a user's own rules, so any growth after the account
    // changes means that they went out under the wrong one.
    const auto sent = [this] {
        return service.count("user.update_rule_entries") + service.count("user.preview_rule_entries") +
               service.count("user.create_rule_subscription_from_entries");
    };
    // No count can be -1, so a round in which leave() did not run fails as well.
    int before = -1;
    const auto leave = [&] {
        before = sent();
        signIn("second");
    };
    // Even rounds import a file and odd ones edit a group, while steps / 2 moves the change of
    // account from 0 to 7 turns after the first notice. Rounds 14 and 15 both wait 7 turns.
    for (int steps = 0; steps < 16; ++steps) {
        service.state = {};
        // A new account for each round, so that nothing is left of the one before.
        signIn(("first " + std::to_string(steps)).c_str());
        await(rules->refresh());
        const QString mine = import({QStringLiteral("mine.example")});
        settle();
        // While a worker gets them ready for the service, or at any moment around that.
        bool isStored = false;
        const Subscription change = rules->observe([&] {
            if (!std::exchange(isStored, true))
                later(steps / 2, leave).detach();
        });
        const QList<RuleEntry> written = entries({QStringLiteral("written.example")});
        if (steps % 2 == 0)
            rules->importRuleFile(QStringLiteral("other"), RuleAction::proxy, written).ignoreFailure();
        else
            rules->mutateLocalEntries(mine, {.add = written}).ignoreFailure();
        // The outcome of the change was ignored, since a change of account may end it with an
        // error. What counts is that the number of calls stands still.
        settle();
        EXPECT_EQ(sent(), before) << steps;
    }
}

TEST_F(RuleSubscriptionsTest, GetEditsInTheirOrderAndKeepTheRefusedOnes) {
    const QString mine = import({QStringLiteral("mine.example")});
    service.isOffline = true;
    for (const char* host : {"1.example", "2.example", "3.example"})
        edit(mine, {.add = entries({QString::fromLatin1(host)})});
    settle();
    service.isOffline = false;
    service.sent.clear();
    service.lostAnswers.insert(updateEntries); // the first one arrives, but nobody learns of it
    await(rules->refresh());
    settle();
    // The first edit may or may not have arrived, so it still counts as waiting, and the other two
    // stay behind it.
    EXPECT_EQ(rules->pendingEdits(mine), 3);
    // The 0 lets the repeated first edit through and 4213 refuses the second. The third must not
    // overtake it, so two remain.
    service.refusals[updateEntries] = {0, 4213};
    await(rules->refresh());
    settle();
    EXPECT_EQ(rules->pendingEdits(mine), 2);
    EXPECT_EQ(service.rulesOf(mine), list({"proxy 1.example", "proxy mine.example"}));
    start();
    await(rules->enabledRules());
    settle();
    EXPECT_EQ(rules->pendingEdits(mine), 0);
    QStringList added;
    for (const auto& [action, parameters] : service.sent)
        if (action == updateEntries)
            added += parameters["add"][0]["host"].get<QString>();
    // The lost answer makes 1.example go out twice and the refusal 2.example, while 3.example goes
    // once. The service still holds 1.example a single time.
    EXPECT_EQ(added, list({"1.example", "1.example", "2.example", "2.example", "3.example"}));
}

TEST_F(RuleSubscriptionsTest, GetARefusedEditTogetherWithTheOneThatPutsItRight) {
    const QString mine = import({QStringLiteral("mine.example")});
    // Both the first attempt and the next one are refused, so bad.example and good.example are
    // still waiting when the correction is made.
    service.refusals[updateEntries] = {4213, 4213};
    edit(mine, {.add = entries(list({"bad.example", "good.example"}))});
    settle();
    EXPECT_EQ(rules->pendingEdits(mine), 1);
    // Joined with the refused edit, the removal cancels bad.example, and the update becomes an
    // addition of good.example with block.
    const LocalMutationResult last =
        edit(mine, {.remove = {QStringLiteral("bad.example")},
                    .update = entries({QStringLiteral("good.example")}, RuleAction::block)});
    // The correction gets its answer, although the edit before it was refused.
    EXPECT_NE(await(last.syncDone), std::nullopt);
    settle();
    EXPECT_EQ(service.rulesOf(mine), list({"block good.example", "proxy mine.example"}));
    EXPECT_FALSE(std::ranges::any_of(service.sent, [](const auto& call) {
        return call.second.contains("update");
    })) << "the service has never had that rule";
    EXPECT_EQ(inForce(), list({"block domain:good.example", "proxy domain:mine.example"}));
    EXPECT_EQ(rules->pendingEdits(mine), 0);
    EXPECT_EQ(waitingFiles(), 0);
}

TEST_F(RuleSubscriptionsTest, TellWhatBecomesOfEachEntry) {
    const QString mine = import({QStringLiteral("mine.example")});
    // Four kinds in one edit: one for the service, one for this device alone, one that is no rule,
    // and a final catch-all. The first alone counts for the service.
    const LocalMutationResult mixed =
        edit(mine,
             {.add = entries(list({"sent.example", "keyword:only here", "no rule at all", "MATCH,DIRECT"}))});
    EXPECT_EQ(mixed.cloudCount, 1);
    EXPECT_EQ(mixed.report.unsupportedHosts, QSet<QString>({QStringLiteral("no rule at all")}));
    EXPECT_NE(await(mixed.syncDone), std::nullopt);
    settle();
    // Rules that the service cannot keep stay in force when the others have reached it.
    const QStringList expected =
        list({"proxy domain:mine.example", "proxy domain:sent.example", "proxy keyword:only here"});
    EXPECT_EQ(inForce(), expected);
    start();
    EXPECT_EQ(inForce(), expected);
    EXPECT_EQ(rules->pendingEdits(mine), 0);
    // The service has mine and sent. With the keyword rule there are three on this device.
    EXPECT_EQ(rules->findRuleSubscription(mine)->entryCount, 2);
    EXPECT_EQ(rules->findRuleSubscription(mine)->localEntryCount, 3);
    EXPECT_EQ(await(rules->listEntries(mine, {}, RuleAction::proxy)).entries.size(), 3);
    // If nothing in an edit can be used, it fails with the message that no change was made.
    EXPECT_EQ(failureOf(rules->mutateLocalEntries(mine, {.add = entries({QStringLiteral("no rule")})})),
              QStringLiteral("这些规则本机都不支持，未做改动"));
    EXPECT_EQ(failureOf(rules->mutateLocalEntries(QStringLiteral("gone"),
                                                  {.add = entries({QStringLiteral("a.example")})})),
              QStringLiteral("此规则订阅在本机不可用，请刷新后重试"));
}

TEST_F(RuleSubscriptionsTest, TakeTheirWaitingEditsWithThem) {
    const QString mine = import({QStringLiteral("mine.example")});
    service.isOffline = true;
    const LocalMutationResult waiting = edit(mine, {.add = entries({QStringLiteral("a.example")})});
    settle();
    service.isOffline = false;
    service.lostAnswers.insert(QStringLiteral("user.remove_rule_subscription"));
    await(rules->remove(mine));
    // The answer that the edit still waits for has to come to an end without a result, or its
    // caller would wait forever.
    EXPECT_EQ(await(waiting.syncDone), std::nullopt);
    service.sent.clear();
    await(rules->refresh());
    settle();
    // The queue went with the group, so the next refresh has nothing to send for it.
    EXPECT_EQ(service.count("user.update_rule_entries"), 0);
    EXPECT_EQ(inForce(), QStringList());
    EXPECT_EQ(waitingFiles(), 0);
}

TEST_F(RuleSubscriptionsTest, TellOfAGroupThatIsGoneWithItsWaitingEdits) {
    const QString mine = import({QStringLiteral("mine.example")}, "mine");
    import({QStringLiteral("other.example")}, "other");
    QStringList lost;
    const Subscription watch = rules->observeLostGroups([&](const QString& name) { lost += name; });
    service.isOffline = true;
    edit(mine, {.add = entries({QStringLiteral("late.example")})});
    settle();
    service.isOffline = false;
    // The groups vanish at the service without the client having removed them.
    service.state["groups"].clear();
    for (int time = 0; time < 2; ++time)
        await(rules->refresh());
    EXPECT_EQ(names(), QStringList());
    // Told once despite two refreshes, and just for the group with a waiting edit; the other one
    // goes without a word.
    EXPECT_EQ(lost, list({"mine"}));
}

// --- Imported files ---

TEST_F(RuleSubscriptionsTest, FromAFileWorkAtOnceAndBecomeAGroupOfTheServiceLater) {
    service.isOffline = true;
    // Two ways to write one domain, which only the service knows to be the same, and one rule for this
    // device.
    const auto imported = await(rules->importRuleFile(
        QStringLiteral(" mine "), RuleAction::direct,
        entries(list({"例子.测试", "xn--fsqu00a.xn--0zwm56d", "a.example", "keyword:only here"}))));
    EXPECT_EQ(imported.enabledCount, 4);
    // The keyword rule is the one that stays on this device. The two spellings of one domain still
    // count as two, since the client does not compare them.
    EXPECT_EQ(imported.localOnlyCount, 1);
    // Offline the attempt ends without a group instead of hanging, and the file waits under its
    // own key.
    EXPECT_EQ(await(imported.syncDone), std::nullopt);
    EXPECT_TRUE(storedKeys().contains(QStringLiteral("rule_sub_create_pending_v1__AP1")));
    EXPECT_EQ(inForce().size(), 4);
    const QString local = rules->shown().subscriptions.first().id;
    EXPECT_TRUE(isLocalRuleFile(local));
    // Until the service has made the group, the local file cannot be edited, and the message says
    // so.
    EXPECT_EQ(failureOf(rules->mutateLocalEntries(local, {.remove = {QStringLiteral("a.example")}})),
              QStringLiteral("此本地文件正在同步到云端，完成后才能编辑"));

    start();
    EXPECT_EQ(inForce().size(), 4);
    service.isOffline = false;
    // The service makes the group but the answer is lost, so a second refresh has to recognise it
    // instead of making another.
    service.lostAnswers.insert(createGroup);
    await(rules->refresh());
    settle();
    await(rules->refresh());
    settle();
    EXPECT_EQ(names(), list({"mine"}));
    const RuleSubscription created = rules->shown().subscriptions.first();
    EXPECT_FALSE(isLocalRuleFile(created.id));
    EXPECT_TRUE(created.isEditable() && created.isToggleable());
    // Of four rules the keyword stays here and the two spellings become one, which leaves two at
    // the service.
    EXPECT_EQ(service.rulesOf(created.id).size(), 2);
    EXPECT_EQ(created.localEntryCount, 4);
    // The other way to write it is the user's all the same, until he removes it.
    edit(created.id, {.remove = {QStringLiteral("xn--fsqu00a.xn--0zwm56d")}});
    settle();
    // Removing one spelling takes the other out as well, so neither stays behind as a rule of this
    // device.
    EXPECT_EQ(inForce(), list({"proxy domain:a.example", "proxy keyword:only here"}));
}

TEST_F(RuleSubscriptionsTest, ThatTheServiceMergesLeaveNothingOnThisDevice) {
    // Both lines mean the same domain with different actions. The service keeps the first, and the
    // client must not hold the second as something the service lacks.
    const QList<RuleEntry> twice = {{QStringLiteral("ads.example"), RuleAction::block},
                                    {QStringLiteral("domain:+.ads.example"), RuleAction::proxy}};
    const auto imported = await(rules->importRuleFile(QStringLiteral("mine"), RuleAction::direct, twice));
    const QString mine = await(imported.syncDone)->id;
    settle();
    EXPECT_EQ(inForce(), list({"block domain:ads.example"}));
    // The same again by way of an edit. Had anything stayed on the device, it would show up in the
    // final list.
    edit(mine, {.remove = {QStringLiteral("ads.example")}});
    edit(mine, {.add = twice});
    settle();
    EXPECT_EQ(inForce(), list({"block domain:ads.example"}));
}

TEST_F(RuleSubscriptionsTest, FromAFileStayUntilTheServiceHasAllOfThem) {
    service.lostAnswers.insert(createGroup);
    import(list({"a.example", "b.example"}));
    // The answer to the import was lost, and the group then found at the service lacks one rule of
    // the file. It cannot pass for the whole of it.
    service.state["groups"][0]["entries"].erase(0);
    for (int time = 0; time < 2; ++time) {
        await(rules->refresh());
        settle();
    }
    EXPECT_THAT(inForce(), testing::IsSupersetOf(list({"proxy domain:a.example", "proxy domain:b.example"})));
    EXPECT_EQ(rules->syncStateOf(rules->shown().subscriptions.first().id),
              CreationSyncState::cloudUnsupported);
}

TEST_F(RuleSubscriptionsTest, FromAFileCanBeChangedBeforeTheImportHasItsAnswer) {
    service.lostAnswers.insert(createGroup);
    import(list({"a.example", "b.example", "keyword:of file"}));
    // The service has made the group, but the client's next attempt is refused. The import is
    // still open when the user edits.
    service.refusals[createGroup] = {4213};
    await(rules->refresh());
    settle();
    // The last one shown is the service's group, while the file is still listed before it.
    const QString mine = rules->shown().subscriptions.last().id;
    edit(mine,
         {.add = entries({QStringLiteral("keyword:by hand")}), .remove = {QStringLiteral("a.example")}});
    settle();
    await(rules->refresh());
    settle();
    EXPECT_EQ(names(), list({"mine"}));
    edit(mine, {.add = entries({QStringLiteral("c.example")})});
    settle();
    // The file's keyword rule moves over to the group, but a.example must not come back from the
    // file after the user removed it.
    EXPECT_EQ(inForce(), list({"proxy domain:b.example", "proxy domain:c.example", "proxy keyword:by hand",
                               "proxy keyword:of file"}));
}

TEST_F(RuleSubscriptionsTest, ThatTheDiskRefusesNeverReachTheService) {
    const QString mine = import({QStringLiteral("mine.example")});
    settle();
    service.sent.clear();
    ASSERT_TRUE(refuseWrites());
    // Asks for the rules at each turn while the change is under way, so a change not yet on the
    // disk has many chances to slip out to the service.
    const auto isRefused = [this](auto change) {
        runUntil([&] {
            rules->enabledRules().detach(); // a connection sends whatever waits
            return change.isFinished();
        });
        return failureOf(change).startsWith(QStringLiteral("the disk does not take"));
    };
    const QList<RuleEntry> late = entries({QStringLiteral("late.example")});
    EXPECT_TRUE(isRefused(rules->mutateLocalEntries(mine, {.add = late})));
    EXPECT_TRUE(isRefused(rules->importRuleFile(QStringLiteral("late"), RuleAction::proxy, late)));
    settle();
    EXPECT_EQ(service.count(updateEntries.toUtf8()) + service.count(createGroup.toUtf8()), 0);
    // What the disk refused is not in force either, so the screen, the disk and the service agree.
    EXPECT_EQ(inForce(), list({"proxy domain:mine.example"}));
}

TEST_F(RuleSubscriptionsTest, FromAFileStayWhenTheDiskRefusesWhatComesNext) {
    const Completer<> answering;
    // The import is stored and its request is on the way when the disk starts to refuse.
    service.hold = answering.task();
    await(rules->importRuleFile(QStringLiteral("mine"), RuleAction::direct,
                                entries(list({"a.example", "keyword:only here"}))));
    const QString local = rules->shown().subscriptions.first().id;
    ASSERT_TRUE(refuseWrites());
    answering.complete();
    settle();
    // The removal cannot be recorded and must fail. The file stays visible with both rules, since
    // the next start would bring it back anyway.
    EXPECT_NE(failureOf(rules->remove(local)), QStringLiteral("none"));
    EXPECT_NE(rules->findRuleSubscription(local), std::nullopt);
    EXPECT_EQ(inForce().size(), 2);
}

TEST_F(RuleSubscriptionsTest, FromAFileBecomeOneGroupAlthoughTheDiskWasFullThen) {
    const Completer<> answering;
    service.hold = answering.task();
    const auto imported = await(rules->importRuleFile(QStringLiteral("mine"), RuleAction::direct,
                                                      entries(list({"a.example", "b.example"}))));
    std::map<QString, QByteArray> kept;
    // Keeps the two files as they are before the answer and then makes them refuse, so the client
    // cannot write down that the group was made.
    for (const QString& file : {folder.filePath(QStringLiteral("preferences.json")),
                                waiting().filePath(waiting().entryList(QDir::Files).first())}) {
        kept[file] = readFile(file);
        ASSERT_TRUE(refuseFile(file));
    }
    service.hold.reset();
    answering.complete();
    const QString mine = await(imported.syncDone)->id;
    settle();
    // Puts the old contents back, in which the import still looks unanswered.
    for (const auto& [file, content] : kept) {
        QDir(file).removeRecursively();
        writeFileDurably(file, content);
    }
    edit(mine, {.remove = {QStringLiteral("a.example")}});
    settle();
    start();
    await(rules->refresh());
    settle();
    // After the start the client must find the group it already has, and not make a second one or
    // bring back a.example from the file.
    EXPECT_EQ(names(), list({"mine"}));
    EXPECT_EQ(inForce(), list({"proxy domain:b.example"}));
}

TEST_F(RuleSubscriptionsTest, ThatWereRemovedWhileTheServiceMadeThemAreRemovedThereToo) {
    for (const bool isAnswerLost : {false, true}) {
        service.sent.clear();
        const Completer<> answering;
        service.hold = answering.task();
        const auto imported = await(rules->importRuleFile(QStringLiteral("mine"), RuleAction::direct,
                                                          entries({QStringLiteral("a.example")})));
        // The hold catches the preview first. Only when that is out is it released, so the
        // creation itself can go ahead.
        runUntil([this] { return service.count("user.preview_rule_entries") == 1; });
        service.hold.reset();
        answering.complete();
        runUntil([this] { return service.count(createGroup.toUtf8()) == 1; });
        if (isAnswerLost)
            service.lostAnswers.insert(createGroup);
        // The local file is removed while the creation is under way, so the group comes into being
        // at the service after the user has dropped it.
        await(rules->remove(rules->shown().subscriptions.first().id));
        EXPECT_EQ(await(imported.syncDone), std::nullopt);
        settle();
        EXPECT_EQ(names(), QStringList());
        // The client must remove the new group there as well, whether it got the answer or has to
        // find the group in the list.
        EXPECT_TRUE(service.state["groups"].empty());
    }
}

TEST_F(RuleSubscriptionsTest, FromAFileSayWhyTheServiceCannotHaveThem) {
    // With rules for this device alone there is nothing to make a group of, so the import is
    // refused as a whole.
    EXPECT_EQ(failureOf(rules->importRuleFile(QStringLiteral("mine"), RuleAction::direct,
                                              entries({QStringLiteral("keyword:a b")}))),
              QStringLiteral("文件里的规则只能在本机生效，无法创建云端规则组："));
    // One character more than the 64 that a name may have.
    EXPECT_EQ(failureOf(rules->importRuleFile(QString(65, u'x'), RuleAction::direct,
                                              entries({QStringLiteral("a.example")}))),
              QStringLiteral("名称须为 1-64 个字符"));
    service.refusals[createGroup] = {1004};
    // A service that does not know the call gives no id, but the file stays on the device and is
    // marked as not supported there.
    EXPECT_EQ(import({QStringLiteral("a.example")}), QString());
    EXPECT_EQ(rules->syncStateOf(rules->shown().subscriptions.first().id),
              CreationSyncState::cloudUnsupported);
}

// --- What the user does with whole subscriptions ---

TEST_F(RuleSubscriptionsTest, ShowASwitchAtOnceAndTakeItBackWhenTheServiceRefuses) {
    const QString id = add("https://lists.example/b");
    const auto isOn = [&] { return rules->findRuleSubscription(id)->isEnabled; };
    settle();
    int changes = 0;
    const Subscription watch = rules->observeRules([&] { ++changes; });
    service.refusals[QStringLiteral("user.update_rule_subscription")] = {4213};
    const Completer<> answer;
    // Holds the answer, so the next checks see the time between the wish and its refusal.
    service.hold = answer.task();
    const Task<> off = rules->setEnabled(id, false);
    EXPECT_FALSE(isOn());
    settle();
    // Reads the count and sets it back to 0, so the return to the old state can be counted by
    // itself.
    EXPECT_EQ(std::exchange(changes, 0), 1) << "a running connection follows what is shown";
    service.hold.reset();
    answer.complete();
    EXPECT_NE(failureOf(off), QStringLiteral("none"));
    EXPECT_TRUE(isOn());
    settle();
    EXPECT_EQ(changes, 1);

    // Switched again meanwhile: the last wish counts, and the service gets no more than it needs.
    service.refusals[QStringLiteral("user.update_rule_subscription")] = {4213};
    service.sent.clear();
    const Task<> first = rules->setEnabled(id, false);
    runUntil([this] { return service.sent.size() == 1; });
    const Task<> second = rules->setEnabled(id, true);
    const Task<> third = rules->setEnabled(id, false);
    // The first wish fails, but the last one is off too, so the switch must not jump back to on.
    EXPECT_NE(failureOf(first), QStringLiteral("none"));
    EXPECT_FALSE(isOn());
    await(second);
    await(third);
    EXPECT_FALSE(isOn());
    // One request for the first wish and one for the last. The switch to on in between was
    // overtaken before it was sent.
    EXPECT_EQ(service.sent.size(), 2u);
    EXPECT_EQ(inForce(), QStringList());
}

TEST_F(RuleSubscriptionsTest, ShowNoWishForAnAirportThatTheUserHasLeft) {
    const QString a = add("https://lists.example/a", "a");
    const QString b = add("https://lists.example/b", "b");
    const Completer<> answering;
    service.hold = answering.task();
    // Keeps both tasks unanswered while the airport changes. The new order is shown meanwhile.
    const std::vector<Task<>> wishes = {rules->setEnabled(a, false), rules->reorder({b, a})};
    settle();
    EXPECT_EQ(names(), list({"b", "a"}));
    enterAirport("AP2");
    answering.complete();
    for (const Task<>& wish : wishes)
        EXPECT_THROW(await(wish), RequestScopeChanged);
    enterAirport("AP1");
    // The wishes belonged to a scope that is gone, so the order and the switch are again those
    // that were last known.
    EXPECT_EQ(names(), list({"a", "b"}));
    EXPECT_TRUE(rules->findRuleSubscription(a)->isEnabled);
}

TEST_F(RuleSubscriptionsTest, OfTheAirportCanBeSwitchedOffAndCopied) {
    await(rules->refresh());
    const QString ads = QStringLiteral("default:airport_block");
    int changes = 0;
    const Subscription watch = rules->observeRules([&] { ++changes; });
    await(rules->setEnabled(ads, false));
    settle();
    // The switch takes the id with "default:" in front, while this set has the bare keys of the
    // airport's groups.
    EXPECT_EQ(await(rules->disabledDefaultGroupIds()), QSet<QString>({QStringLiteral("airport_block")}));
    // Switching one of the airport's own groups also asks once for the airport's data.
    EXPECT_EQ(airportRefreshes, 1);
    EXPECT_GT(changes, 0);
    start();
    service.isOffline = true;
    EXPECT_EQ(await(rules->disabledDefaultGroupIds()).size(), 1);
    service.isOffline = false;

    const RuleSubscription copy = await(rules->fork(ads));
    EXPECT_TRUE(copy.isEditable());
    // The copy belongs to the user and can be edited. The airport's own group stays off, so the
    // changed copy alone is in force.
    edit(copy.id, {.update = entries({QStringLiteral("domain:ads.example")}, RuleAction::direct)});
    EXPECT_EQ(inForce(), list({"direct domain:ads.example"}));
    // A fork of a group of the airport leaves the original in the list.
    EXPECT_EQ(rules->shown().defaultGroups.size(), 2);
}

TEST_F(RuleSubscriptionsTest, OfTheAirportStaySwitchedOffWhenTheirRecordCannotBeRead) {
    await(rules->refresh());
    await(rules->setEnabled(QStringLiteral("default:airport_block"), false));
    // A switch given as 0 is no boolean, so the record cannot be read. It names the group once by
    // its key and once by its id, and both have to lead to what is already known.
    for (const Json& record : {Json{{"group_id", "airport_block"}, {"enabled", 0}},
                               Json{{"id", "default:airport_block"}, {"enabled", 0}}}) {
        service.answers[QStringLiteral("user.list_rule_subscriptions")] = {
            {"default_groups", Json::array({record})}};
        await(rules->refresh());
        // If the unreadable record were simply dropped, the group would count as on again.
        EXPECT_EQ(await(rules->disabledDefaultGroupIds()), QSet<QString>({QStringLiteral("airport_block")}));
    }
}

TEST_F(RuleSubscriptionsTest, ComeInTheOrderOfTheUserOrInThatOfTheService) {
    const QString a = add("https://lists.example/a", "a");
    const QString b = add("https://lists.example/b", "b");
    const QString c = add("https://lists.example/b", "c");
    const Task<> ordering = rules->reorder({c, a, b});
    // Checked before the answer: the new order is shown at once.
    EXPECT_EQ(names(), list({"c", "a", "b"}));
    await(ordering);
    EXPECT_EQ(names(), list({"c", "a", "b"}));

    // The order is saved group by group. The 0 lets the first call through and the second is
    // refused.
    service.refusals[QStringLiteral("user.update_rule_subscription")] = {0, 4213};
    EXPECT_THAT(failureOf(rules->reorder({b, a, c})).toStdString(),
                testing::StartsWith("Rule subscription order was not fully saved: "));
    // From c a b the move of b to the front was saved and the rest was not, which gives b c a.
    EXPECT_EQ(names(), list({"b", "c", "a"})); // as far as it came
}

TEST_F(RuleSubscriptionsTest, KeepTheirPlaceWhenAnImportBecomesAGroup) {
    const QString first = add("https://lists.example/a", "a");
    service.refusals[createGroup] = {4213};
    import({QStringLiteral("mine.example")}, "mine");
    const QString local = rules->shown().subscriptions.first().id;
    // The order names the local id of the file. The place has to pass to the new id when the
    // service makes the group.
    await(rules->reorder({local, first}));
    for (int time = 0; time < 2; ++time) {
        await(rules->refresh());
        settle();
    }
    EXPECT_FALSE(isLocalRuleFile(rules->shown().subscriptions.first().id));
    EXPECT_EQ(names(), list({"mine", "a"}));

    // The next one is moved while it is on its way.
    const QString mine = rules->shown().subscriptions.first().id;
    Completer<> answer;
    service.hold = answer.task();
    await(rules->importRuleFile(QStringLiteral("late"), RuleAction::direct,
                                entries({QStringLiteral("late.example")})));
    settle();
    const RuleSubscriptionList shown = rules->shown().subscriptions;
    const QString late = std::ranges::find(shown, QStringLiteral("late"), &RuleSubscription::name)->id;
    // The creation is still held, so the order contains a local id that no longer exists by the
    // time the order can be saved.
    const Task<> moving = rules->reorder({mine, late, first});
    settle();
    service.hold.reset();
    answer.complete();
    await(moving);
    settle();
    await(rules->refresh());
    // After a refresh this is the service's own order, so the place was saved there under the new
    // id.
    EXPECT_EQ(names(), list({"mine", "late", "a"}));
}

TEST_F(RuleSubscriptionsTest, OfAnAddressBecomeTheUsersOwnWhenHeForksThem) {
    service.answers[QStringLiteral("user.add_rule_subscription")] = Json::object();
    // An answer without a record gives no subscription to show, so it is an error.
    EXPECT_THROW(add("https://lists.example/a"), StateError);
    service.answers.clear();
    // The groups are cleared, so nothing from the failed attempt is left for the part that
    // follows.
    service.state = {};
    const QString id = add("https://lists.example/a");
    // A list from an address cannot be edited until it is forked.
    EXPECT_EQ(failureOf(rules->mutateLocalEntries(id, {.remove = {QStringLiteral("a.example")}})),
              QStringLiteral("此规则订阅在本机不可用，请刷新后重试"));
    await(rules->fork(id));
    // Unlike a group of the airport, a subscription of the user is converted in place: it keeps
    // its id and no second one appears.
    EXPECT_EQ(rules->shown().subscriptions.size(), 1);
    edit(id, {.remove = {QStringLiteral("a.example")}});
    EXPECT_EQ(inForce(), list({"block full:b.example"}));
}

} // namespace vossik
