/*
 * Exercises the paged, searchable list of one subscription's entries against the bench's test
 * service and folder. Most tests import hosts, build the list for the id they get and load a first
 * page, then edit, merge, compare or search and check the rows, the counts and what the service
 * was asked. Tasks are often held without being awaited, so that a check can fall between a change
 * on the screen and its outcome. Trouble is made from outside, with an unusable folder, an offline
 * service or endless pages.
 */
#include "rule_subscriptions/rule_entry_list.h"
#include "tests/rule_subscriptions/rules_bench.h"

#include <QDir>
#include <QFile>

namespace vossik {

namespace {

class RuleEntryListTest : public testing::Test, protected RulesBench {
protected:
    // The import comes first because the list needs its id. Awaiting loadMore() leaves one page
    // loaded, not the whole subscription: of 250 hosts a test sees 200 at first.
    void open(const QStringList& hosts) {
        id = import(hosts);
        list.emplace(*rules, id, std::nullopt);
        await(list->loadMore());
    }
    // Joins the first label of each host in list order, so b.example appears as "b". Hosts that
    // differ only behind the first dot would look the same here.
    std::string shown() const {
        QStringList hosts;
        for (qsizetype i = 0; i < list->count(); ++i)
            hosts += (*list)[i].host.section(u'.', 0, 0);
        return hosts.join(u' ').toStdString();
    }

    QString id;
    std::optional<RuleEntryList> list;
};

RuleEntry rule(const char* host, RuleAction action = RuleAction::proxy) {
    return {QString::fromLatin1(host), action};
}

} // namespace

TEST_F(RuleEntryListTest, ShowsChangesAtOnceAndTakesBackWhatFails) {
    open({QStringLiteral("a.example"), QStringLiteral("b.example"), QStringLiteral("c.example")});
    // The disk takes nothing.
    const QString pending = folder.filePath(QStringLiteral("rule_sub_pending"));
    // A plain file takes the place of the folder, so no edit can be stored beneath it. The folder
    // has to go first, or the file could not be opened under that name.
    QDir(pending).removeRecursively();
    ASSERT_TRUE(QFile(pending).open(QIODevice::WriteOnly));
    // None of the four is awaited yet. Removing b before a means that each loses a neighbour, and
    // the rows still have to return to their former order.
    const Task<LocalMutationResult> second = list->remove(rule("b.example"));
    const Task<LocalMutationResult> first = list->remove(rule("a.example"));
    const Task<LocalMutationResult> changed = list->changeAction(rule("c.example"), RuleAction::block);
    const Task<LocalMutationResult> added = list->add(rule("new.example"));
    // From a b c the two removals leave c, and the new rule goes to the top.
    EXPECT_EQ(shown(), "new c");
    EXPECT_EQ((*list)[1].action, RuleAction::block);
    for (const Task<LocalMutationResult>& failing : {second, first, changed, added})
        EXPECT_THROW(await(failing), SystemError);
    EXPECT_EQ(shown(), "a b c");
    EXPECT_EQ((*list)[2].action, RuleAction::proxy);
    EXPECT_EQ(rules->pendingEdits(id), 0);

    QFile::remove(pending);
    await(list->add(rule("new.example")));
    EXPECT_EQ(shown(), "new a b c");
}

TEST_F(RuleEntryListTest, AsksAgainForAPageThatCameAfterAnEdit) {
    open({QStringLiteral("a.example")});
    // A new list has no page loaded, so the next loadMore() asks for the first page again, and the
    // edit begins while that request is open.
    list.emplace(*rules, id, std::nullopt);
    const Task<> loading = list->loadMore();
    const Task<LocalMutationResult> adding = list->add(rule("new.example"));
    await(loading);
    await(adding);
    // One request comes from open(), one from the loading that began before the edit, and one more
    // because that page no longer fits.
    EXPECT_EQ(service.count("user.list_rule_entries"), 3);
    EXPECT_EQ(shown(), "new a");
}

TEST_F(RuleEntryListTest, MergesAllOfAFileAlthoughItGoes) {
    open({QStringLiteral("a.example")});
    QStringList hosts;
    for (int i = 0; i < 1500; ++i)
        hosts += QStringLiteral("%1.example").arg(i);
    // The returned task is dropped and the list destroyed right after, so the merge has to finish
    // without either. Afterwards 1500 hosts and a.example make 1501.
    list->merge({.added = entries(hosts), .changed = {}});
    list.reset();
    settle();
    EXPECT_EQ(inForce().size(), 1501);
}

TEST_F(RuleEntryListTest, ShowsOfAFileOnlyWhatTheDiskHasTaken) {
    open({QStringLiteral("a.example")});
    QStringList hosts;
    for (int i = 0; i < 1500; ++i)
        hosts += QStringLiteral("%1.example").arg(i);
    const QString pending = folder.filePath(QStringLiteral("rule_sub_pending"));
    settle();
    service.isOffline = true;
    bool isFull = false; // once the first 1000 rules are stored
    const Subscription change = rules->observe([&] {
        // The first notice blocks the folder, and later ones return at once. The rest of the file
        // then finds no place on the disk.
        if (std::exchange(isFull, true))
            return;
        QDir(pending).removeRecursively();
        EXPECT_TRUE(QFile(pending).open(QIODevice::WriteOnly));
    });
    EXPECT_THROW(await(list->merge({.added = entries(hosts), .changed = {}})), SystemError);
    EXPECT_EQ(list->count(), 1000);
    // The last host of the file lies beyond the stored part, so it must not be shown.
    EXPECT_EQ(list->findEntryByKey(QStringLiteral("1499.example")), nullptr);
}

TEST_F(RuleEntryListTest, TellsAtOnceWhatAFileTakesOutOfSight) {
    QStringList hosts, others;
    for (int i = 0; i < 700; ++i) {
        hosts += QStringLiteral("%1.example").arg(i);
        others += QStringLiteral("%1.test").arg(i);
    }
    id = import(hosts);
    list.emplace(*rules, id, RuleAction::proxy);
    qsizetype told = 0;
    const Subscription change = list->observe([&] { told = list->count(); });
    for (const int changed : {100, 700}) {
        // The second file holds the first 100 hosts again, already blocked by then, and so just
        // the other 600 leave the proxy view. The added hosts are blocked and never belong to it.
        const QList<RuleEntry> file = entries(hosts.first(changed) + others, RuleAction::block);
        const Task<RuleSubscriptions::Merged> merging = list->merge(await(list->compare(file)));
        runUntil([&] {
            // Checked at each turn: a count that changes before the observer hears of it fails
            // here.
            EXPECT_EQ(told, list->count());
            return merging.isFinished();
        });
        EXPECT_EQ(told, 700 - changed);
    }
}

TEST_F(RuleEntryListTest, FindsWhatTheUserSearches) {
    QStringList hosts;
    for (int i = 0; i < 250; ++i)
        hosts += QStringLiteral("%1.example").arg(i);
    open(hosts);
    EXPECT_EQ(list->count(), 200);
    list->search(QStringLiteral("24"));
    // With 0 to 199 loaded, only 24 and 124 contain the text. The next page adds 224 and 240 to
    // 249.
    EXPECT_EQ(shown(), "24 124");
    await(list->loadMore());
    EXPECT_TRUE(list->isComplete());
    EXPECT_EQ(shown(), "24 124 224 240 241 242 243 244 245 246 247 248 249");
    list->search({});
    EXPECT_EQ(list->count(), 250);
}

TEST_F(RuleEntryListTest, LooksBehindTheLoadedPages) {
    QStringList hosts;
    for (int i = 0; i < 1000; ++i)
        hosts += QStringLiteral("%1.example").arg(i);
    open(hosts);
    // The match lies behind the first 200 rows, so the search itself must load further pages. It
    // stops once it has something to show, which leaves the list incomplete.
    list->search(QStringLiteral("777."));
    settle();
    EXPECT_EQ(shown(), "777");
    EXPECT_FALSE(list->isComplete());

    // A file that is merged again has nothing new.
    QList<RuleEntry> file = entries(hosts);
    file.last().action = RuleAction::block;
    const RuleEntryList::Differences differences = await(list->compare(file));
    EXPECT_EQ(differences.added, QList<RuleEntry>());
    EXPECT_EQ(differences.changed, QList{file.last()});
}

TEST_F(RuleEntryListTest, GivesUpWhenTheServiceRepeatsItsPages) {
    id = import({QStringLiteral("a.example")});
    list.emplace(*rules, id, std::nullopt);
    const auto comparing = list->compare({});
    runUntil([&] { // two pages that name each other
        // Even counts of requests answer with "8" and odd ones with "7", so a page never names the
        // cursor it was asked with, and only a memory of earlier cursors reveals the circle.
        const char* next = service.count("user.list_rule_entries") % 2 ? "7" : "8";
        service.answers[QStringLiteral("user.list_rule_entries")] = {
            {"entries", {{{"host", "a.example"}, {"action", "proxy"}}}}, {"next_cursor", next}};
        // The limit of nine requests ends the wait if the list does not give up by itself.
        return !list->isLoading() || service.count("user.list_rule_entries") > 9;
    });
    EXPECT_EQ(shown(), "a");
    EXPECT_NE(list->loadFailure(), nullptr);
}

} // namespace vossik
