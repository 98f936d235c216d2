// 200,000 rules of the user's own, from his file to the service and into force: how long each step takes, and
// how long at most the window stands still meanwhile.
#include "routing_rules/rule_file_parse.h"
#include "rule_subscriptions/rule_entry_list.h"
#include "tests/api/service_client.h"
#include "tests/benchmarks/stall_watch.h"

#include <QElapsedTimer>
#include <benchmark/benchmark.h>

using namespace vossik;

namespace {

constexpr int entryCount = 200'000;

QByteArray ruleFile() {
    QByteArray content;
    for (int i = 0; i < entryCount; ++i)
        content += "host" + QByteArray::number(i) + ".test\n";
    return content;
}

// A start of the client on the same folder.
struct RulesClient {
    // Everything below refers to the client, so it is the first member made and the last one
    // destroyed.
    RulesClient(const QString& place, Clock& clock, const standin::Service& service,
                SecureSocketContextProvider& trust)
        : client(place, clock, service, trust) {}
    // Waits while all members still exist, since work under way may use the rules and the
    // downloads. It also leaves the folder at rest for the next client that starts on it.
    ~RulesClient() { client.waitUntilQuiet(); }
    Task<QString> readKeyId() { co_return (co_await client.keys.getMasterKey()).id; }

    ServiceClient client;
    AccountBoundList accountBound;
    // The functions given here and to the rules hold this, so a RulesClient must stay where it was
    // made.
    RuleBlobDownloads downloads{{.http = client.http,
                                 .airport = client.airport,
                                 .session = client.generation,
                                 .deviceId = client.deviceId,
                                 .keyId = [this] { return readKeyId(); },
                                 .accessToken = [this] { return client.identity.readSessionToken(); },
                                 .serviceAddresses = [this] { return QStringList(client.origin); },
                                 .log = client.log}};
    RuleSubscriptions rules{{.accountBound = accountBound,
                             .calls = client.api,
                             .downloads = downloads,
                             .preferences = client.preferences,
                             .secureStorage = client.storage,
                             .random = client.random,
                             .airport = client.airport,
                             .session = client.generation,
                             .accountId = [] { return QStringLiteral("anna"); },
                             .supportFolder = client.folder,
                             .refreshAirportRules = []() -> Task<> { co_return; },
                             .reportDegraded = [](const std::exception_ptr&) {},
                             .clock = client.clock,
                             .log = client.log}};
};

// Runs one step at a time and writes two counters for it: the name with "_ms" for its duration and
// with "_hold_ms" for the longest hold of the event loop. A name used twice would overwrite the
// first result.
class Steps {
public:
    explicit Steps(benchmark::State& state)
        : m_state(state) {}

    // Hands on the step's result, which it first keeps in a variable, so a step can't return void;
    // those with nothing to tell return 0.
    template <class Step>
    auto time(const std::string& name, Step step) {
        const StallWatch watch;
        QElapsedTimer timer;
        timer.start();
        auto result = step();
        // Read before settle, so the duration is that of the step alone, while the hold also
        // covers what the step left for the event loop.
        m_state.counters[name + "_ms"] = double(timer.elapsed());
        settle();
        m_state.counters[name + "_hold_ms"] = watch.longestMs();
        return result;
    }

private:
    benchmark::State& m_state;
};

// As the editor does it, into a list of one rule.
void mergeFile(Steps& steps, RulesClient& client) {
    const auto imported = await(
        client.rules.importRuleFile(QStringLiteral("other"), RuleAction::proxy,
                                    {{.host = QStringLiteral("known.test"), .action = RuleAction::proxy}}));
    // The list below needs the id, so this waits for the service to answer.
    const std::optional<RuleSubscription> created = await(imported.syncDone);
    RuleEntryList list(client.rules, created->id, {});
    QList<RuleEntry> entries = parseRuleFileBytes(ruleFile(), RuleAction::proxy).entries;
    // One less, so that together with known.test the merged list has exactly 200,000 rules.
    entries.removeLast();
    // The merge takes the differences found here, so the two steps can't change places. Parsing is
    // not timed again, as the caller has a step for it.
    const RuleEntryList::Differences differences =
        steps.time("compare", [&] { return await(list.compare(std::move(entries))); });
    steps.time("merge", [&] { return await(list.merge(differences)); });
}

void fromAFileToTheService(benchmark::State& state) {
    const QTemporaryDir folder;
    SystemClock clock;
    standin::Service service;
    service.control({{"event", "add_account"}, {"email", "a@example.com"}, {"password", "secret"}});
    SecureSocketContextProvider trust{[](const QString&) {},
                                      QByteArray::fromStdString(service.rootCertificate())};
    for (auto _ : state) {
        Steps steps(state);
        QString id;
        {
            // This client lives only in the block: it has to be at rest and gone before the second
            // one opens the same folder.
            RulesClient client(folder.path(), clock, service, trust);
            client.client.signIn(QStringLiteral("a@example.com"), QStringLiteral("secret"));
            await(client.rules.refresh());
            RuleFileParseResult file = steps.time("parse", [] {
                // On a worker, so the window should hardly stand still. The file's text is made
                // there too and counts in the duration.
                return await(onWorker([] { return parseRuleFileBytes(ruleFile(), RuleAction::proxy); }));
            });
            // The import returns before the service has the rules; syncDone ends when the upload
            // does. Timed apart, the two show how long the user waits and how long the network
            // takes.
            const auto imported = steps.time("import", [&] {
                return await(client.rules.importRuleFile(QStringLiteral("mine"), RuleAction::proxy,
                                                         std::move(file.entries)));
            });
            const std::optional<RuleSubscription> created =
                steps.time("upload", [&] { return await(imported.syncDone); });
            // Checked before the id is used: without a subscription that has all entries, the
            // later steps would measure something else.
            if (!created || created->entryCount != entryCount) {
                state.SkipWithError("the service does not have all rules");
                return;
            }
            id = created->id;
        }
        // Does not sign in again, so the session and the rules have to come from what the first
        // client left in the folder.
        RulesClient client(folder.path(), clock, service, trust);
        await(client.client.airportService.ensureConfig());
        const QList<EditableSnapshot> rules =
            steps.time("restart", [&] { return await(client.rules.enabledRules()); });
        // Only the imported list exists so far. mergeFile makes a second one, which is why it
        // comes at the end.
        if (rules.size() != 1)
            state.SkipWithError("the rules are not in force");
        RuleEntryList list(client.rules, id, {});
        steps.time("list", [&] {
            // Twenty pages at most, as a user scrolls, and not the whole list; a failed page ends
            // it early.
            for (int page = 0; page < 20 && !list.loadFailure(); ++page)
                await(list.loadMore());
            return 0;
        });
        if (list.count() == 0)
            state.SkipWithError("the list does not come");
        steps.time("search", [&] {
            // Matches 11,111 hosts: host19 itself and those with one to four more digits, up to
            // host199999.
            await(list.search(QStringLiteral("host19")));
            return 0;
        });
        if (list.count() == 0)
            state.SkipWithError("the search finds nothing");
        // Awaits twice: first the edit itself, then its way to the service. The entry is the first
        // one the search has found.
        steps.time("edit",
                   [&] { return await(await(list.changeAction(list[0], RuleAction::block)).syncDone); });
        mergeFile(steps, client);
    }
}
// Just one iteration, because the folder and the service outlive the loop: a second round would
// meet the lists of the first and fail the check for a single one.
BENCHMARK(fromAFileToTheService)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
