// Whatever a user does, and whatever goes wrong meanwhile: when all is quiet, the client and the service have
// the same rules, and they are the ones in force.
#include "tests/rule_subscriptions/rules_bench.h"
#include "tests/support/rounds.h"
#include "tests/support/seeded_random.h"

namespace vossik {

namespace {

const QString memory = QStringLiteral("/dev/shm");

// One random run of a user's actions. All choices come from m_random, so a seed gives the same
// choices as long as the client gets to the same states. run() takes twelve steps, puts the
// service right, lets both sides catch up and compares them.
class Life : RulesBench {
public:
    // In memory where the system has such a place: all lives together write thousands of files.
    explicit Life(std::uint64_t seed)
        : RulesBench(QFileInfo::exists(memory) ? memory : QDir::tempPath())
        , m_random(seed) {
        // Twelve steps stay far below this limit, so a full quota does not mix with the other
        // troubles.
        service.maxSubscriptions = 100;
    }

    void run() {
        for (int step = 0; step < 12; ++step) {
            clock.advance(std::chrono::milliseconds(1)); // tells one import from the next
            try {
                doSomething();
            } catch (const Error&) {
                // The user sees it and goes on.
            }
            // About half of the steps leave their work under way, so the next step overlaps with
            // it.
            if (below(2) == 0)
                settle();
        }
        service.isOffline = false;
        service.isPackGone = false;
        service.lostAnswers.clear();
        service.refusals.clear();
        // The first one finds out what became of lost answers.
        for (int time = 0; time < 3; ++time) {
            // This stands outside the try above: with the service in order again, a refresh that
            // throws fails the test.
            await(rules->refresh());
            settle();
        }
        compare();
    }

private:
    // Takes one random byte modulo count, so count must be from 1 to 256. The spread is slightly
    // uneven: 256 is 14 times 18 plus 4, so of 18 cases the first four come up 15 times in 256 and
    // the others 14 times.
    std::uint64_t below(std::uint64_t count) { return quint8(m_random.bytes(1)[0]) % count; }
    // Eight hosts are few enough for additions, updates and removals to hit one another.
    QString host() { return QString::number(below(8)) + QStringLiteral(".example"); }
    RuleAction action() { return RuleAction(below(3)); }
    // The check for an empty list also keeps below() from dividing by zero. Without a subscription
    // the steps run with an empty id, and run() swallows the Error that may follow.
    QString anyId() {
        const RuleSubscriptionList all = rules->shown().subscriptions;
        return all.isEmpty() ? QString() : all[qsizetype(below(std::uint64_t(all.size())))].id;
    }

    void doSomething() {
        const QString id = anyId();
        // Imports have two of the eighteen numbers and mixed edits three, so they come up more
        // often. Number 17 falls through to the refresh.
        switch (below(18)) {
        case 0:
        case 1:
            await(rules->importRuleFile(QStringLiteral("file"), RuleAction::direct,
                                        {{host(), action()}, {QStringLiteral("file.example"), action()}}));
            return;
        case 2:
        case 3:
        case 4: {
            RuleEntryMutation edit{.add = {{host(), action()}}, .update = {{host(), action()}}};
            if (edit.update[0].host == edit.add[0].host)
                edit.update.clear(); // nobody asks for both
            await(rules->mutateLocalEntries(id, edit));
            return;
        }
        case 5:
            await(rules->mutateLocalEntries(id, {.remove = {host()}}));
            return;
        case 6:
            await(
                rules->add(QStringLiteral("https://lists.example/a"), action(), QStringLiteral("list"), {}));
            return;
        case 7:
            await(rules->fork(id));
            return;
        case 8:
            await(rules->remove(id));
            return;
        case 9:
            // The switch is not awaited, so it may still be on its way when the next steps run.
            rules->setEnabled(id, below(2) == 0).ignoreFailure();
            return;
        case 10:
            // The two ids may be the same and may leave other subscriptions out.
            await(rules->reorder({anyId(), id}));
            return;
        case 11:
            start();
            return;
        case 12:
            go(m_airport == 0 ? 1 : 0, m_account);
            return;
        case 13:
            settle();
            await(rules->leaveAccount());
            go(m_airport, m_account == 0 ? 1 : 0);
            return;
        case 14:
            service.isOffline = !service.isOffline;
            return;
        case 15:
            // These calls reach the service and change it, but the client does not hear of it and
            // has to find out by a later refresh.
            for (const char* change : {"update_rule_entries", "create_rule_subscription_from_entries",
                                       "update_rule_subscription", "remove_rule_subscription"})
                service.lostAnswers.insert(QStringLiteral("user.") + QLatin1StringView(change));
            return;
        case 16:
            service.isPackGone = !service.isPackGone;
            return;
        default:
            await(rules->refresh());
        }
    }

    // Each account has rules of its own at each airport. What is under way then reaches nobody.
    void go(int airport, int account) {
        // Requests still under way would otherwise act on the state of the next account or
        // airport.
        settle();
        m_states[m_airport][m_account] = std::exchange(service.state, m_states[airport][account]);
        m_airport = airport;
        if (std::exchange(m_account, account) != account)
            signIn(account == 0 ? "anna" : "bert");
        enterAirport(airport == 0 ? "AP1" : "AP2");
    }

    // Writes each subscription as its id with + or - for its switch and sorts both sides, so the
    // order does not count. The expected rules are decoded from the service's packs of the groups
    // that are on, and so do not rest on the client's own files.
    void compare() {
        const auto switchText = [](const QString& id, bool isOn) { return id + (isOn ? u'+' : u'-'); };
        QStringList shown;
        QStringList ofService;
        QStringList expected;
        for (const RuleSubscription& subscription : rules->shown().subscriptions) {
            shown += switchText(subscription.id, subscription.isEnabled);
            EXPECT_EQ(rules->pendingEdits(subscription.id), 0);
        }
        for (const auto& group : service.state["groups"]) {
            ofService += switchText(QString::fromStdString(group["id"]), group["enabled"]);
            if (group["enabled"])
                addRules(expected, RoutingRulesPack::decodeBinary(QByteArray::fromStdString(
                                       service.packOf(QString::fromStdString(group["sha256"])))));
        }
        shown.sort();
        ofService.sort();
        EXPECT_EQ(shown.join(u' ').toStdString(), ofService.join(u' ').toStdString());
        EXPECT_EQ(inForce().join(u'\n').toStdString(), expected.join(u'\n').toStdString());
    }

    SeededRandom m_random;
    // One service state for each airport and account. The slot of the current pair is out of date
    // until go() stores service.state there.
    standin::Json m_states[2][2];
    int m_airport = 0;
    int m_account = 0;
};

} // namespace

TEST(RuleLives, EndWithTheSameRulesOnBothSides) {
    // Stops at the first seed that fails, so the trace names the one to run again.
    for (int seed = 0; seed < roundsOr(40) && !testing::Test::HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        Life(std::uint64_t(seed)).run();
    }
}

} // namespace vossik
