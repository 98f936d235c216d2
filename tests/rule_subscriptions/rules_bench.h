// A signed-in client with the stand-in service's own rule groups, and no network between them.
#pragma once

#include "foundation/failures.h"
#include "rule_subscriptions/rule_subscriptions.h"
#include "standins/service/rule_groups.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace vossik {

class RuleService final : public ServiceCalls, public HttpClient {
public:
    using ServiceCalls::request;
    Task<Json> request(QString action, Json parameters, AcceptAnswer) override {
        // Noted before anything can hold or fail the request, so count() includes requests that
        // were refused, were offline or are still held.
        sent.emplace_back(action, parameters);
        if (hold)
            co_await *hold;
        // The switches below are read only after the hold and this turn, so a test can still
        // change them while a request waits.
        co_await nextTurn();
        if (isOffline)
            throw RhttpNetworkException(QStringLiteral("POST"), action, {}, true, QStringLiteral("offline"));
        // Each request takes one code from its action's list. With {0, 409} the first request
        // passes, the second is refused with 409 and the third passes again, since the list is
        // then empty.
        const int code = refusals[action].isEmpty() ? 0 : refusals[action].takeFirst();
        if (code > 0)
            throw refusal(code, QStringLiteral("refused"));
        // The change is made before the answer can be lost, so the caller gets HttpOutcomeUnknown
        // although the service has done the work. remove() is true just once for an entry, so a
        // repeated request gets its answer.
        const Json data = perform(action, parameters);
        if (lostAnswers.remove(action))
            throw HttpOutcomeUnknown();
        // An entry in answers replaces only what the caller hears; the state has already changed
        // by the right answer's rules.
        co_return answers.contains(action) ? answers[action] : data;
    }
    Json perform(const QString& action, const Json& parameters) {
        try {
            return groups().perform(action.toStdString(), parameters);
        } catch (const standin::Failure& failure) {
            throw refusal(failure.status(), QString::fromUtf8(failure.what()));
        }
    }
    static EncryptedHttpException refusal(int code, const QString& message) {
        EncryptedHttpException refusal(code, message);
        refusal.isBusinessError = true;
        return refusal;
    }

    Task<HttpResponse> send(HttpRequest request) override {
        const QString name = request.url.fileName();
        // Counted before the hold, so that holdPacks keeps the downloads together and
        // mostPacksAtOnce shows how many were let in side by side.
        ++packsUnderWay;
        mostPacksAtOnce = std::max(mostPacksAtOnce, packsUnderWay);
        if (holdPacks)
            co_await *holdPacks;
        co_await nextTurn();
        // Taken back before the offline error is thrown, otherwise a failed download would count
        // as under way for good.
        --packsUnderWay;
        if (isOffline)
            throw RhttpNetworkException(QStringLiteral("GET"), name, {}, true, QStringLiteral("offline"));
        // The pack's name is the part of the file name before its first dot: "ab12.bin" asks for
        // "ab12". No bytes for that name gives a 404.
        const std::string bytes = groups().pack(name.section(u'.', 0, 0).toStdString());
        HttpResponse response{.status = bytes.empty() || isPackGone ? 404 : 200};
        response.body = QByteArray::fromStdString(bytes);
        co_return response;
    }

    // The rules that the service would give for a group, by their action, in any order.
    QStringList rulesOf(const QString& id) {
        // An unknown id gives an empty list, as does a group without entries. An entry that names
        // no action is listed as "direct".
        QStringList rules;
        for (const auto& group : state["groups"])
            if (group["id"] == id.toStdString())
                for (const auto& entry : group["entries"])
                    rules += QString::fromStdString(entry.value("action", "direct")) + u' ' +
                             QString::fromStdString(entry["host"]);
        rules.sort();
        return rules;
    }
    std::string packOf(const QString& sha256) { return groups().pack(sha256.toStdString()); }
    int count(const char* action) const {
        return int(std::ranges::count(sent, QLatin1StringView(action), &std::pair<QString, Json>::first));
    }

    standin::Json state;
    standin::Json airportRules = {{"direct_domains", {"domain:cn"}},
                                  {"block_domains", {"domain:ads.example"}}};
    standin::Json sources = {{"https://lists.example/a", "a.example\nDOMAIN,b.example,REJECT\n"},
                             {"https://lists.example/b", "c.example\n"}};

    int maxSubscriptions = 5;

    // Every call in the order it came, with the parameters as sent.
    std::vector<std::pair<QString, Json>> sent;
    bool isOffline = false;
    bool isPackGone = false;
    QMap<QString, QList<int>> refusals; // of the next requests, in turn; 0 lets one pass
    QSet<QString> lostAnswers;          // done, but nobody learns of it
    QMap<QString, Json> answers;        // in place of the right ones
    // While set, each request waits for this task before it goes on; holdPacks does the same for
    // downloads.
    std::optional<Task<>> hold;
    std::optional<Task<>> holdPacks;
    int packsUnderWay = 0;
    int mostPacksAtOnce = 0;

private:
    // Built anew for every use, so a change to airportRules, sources or maxSubscriptions counts
    // from the next request on. The airport's id, address and time are fixed here.
    standin::RuleGroups groups() {
        return standin::RuleGroups(
            state, {airportRules, sources, "AP1", "https://api.test", 1'700'000'000, maxSubscriptions});
    }
};

// Each `start()` is a start of the program on the same folder.
struct RulesBench {
    // QTemporaryDir replaces the X's with a name of its own, so benches do not share files. The
    // airport is entered before start(), so the rules find it there when they are built.
    explicit RulesBench(const QString& place = QDir::tempPath())
        : folder(place + QStringLiteral("/rules-XXXXXX")) {
        enterAirport("AP1");
        start();
    }
    // The log is printed only when the current test has failed, and passing tests stay quiet.
    ~RulesBench() {
        settle();
        if (testing::Test::HasFailure())
            printf("%s\n", lines.join(u'\n').toUtf8().constData());
    }

    // Changes the client's side alone: the service goes on being built for "AP1" whatever id is
    // entered here.
    void enterAirport(const char* id) {
        AirportProfile profile;
        profile.airportId = QString::fromLatin1(id);
        airport.setCurrentAirportId(profile.airportId);
        airport.acceptConfig(profile, QStringLiteral("https://api.test"));
    }
    // The account changes first, so that whoever acts on the session's advance already reads the
    // new one through the accountId callback.
    void signIn(const char* account) {
        accountId = QString::fromLatin1(account);
        session.advance();
    }
    void start() {
        settle();
        // The rules refer to the preferences store, so they must go before emplace() destroys the
        // old one. The new store reads the same file, while the service, the secrets and the
        // folder carry over, as they would between two runs of the program.
        rules.reset();
        preferences.emplace(folder.filePath(QStringLiteral("preferences.json")), log);
        rules.emplace(RuleSubscriptions::Services{.accountBound = accountBound,
                                                  .calls = service,
                                                  .downloads = downloads,
                                                  .preferences = *preferences,
                                                  .secureStorage = secureStorage,
                                                  .random = random,
                                                  .airport = airport,
                                                  .session = session,
                                                  .accountId = [this] { return accountId; },
                                                  .supportFolder = folder.path(),
                                                  .refreshAirportRules = [this] { return refreshAirport(); },
                                                  .reportDegraded = [this](const auto&) { ++reports; },
                                                  .clock = clock,
                                                  .log = log});
    }
    Task<> refreshAirport() {
        ++airportRefreshes;
        co_return;
    }

    QString add(const char* url, const char* name = "list") {
        return await(rules->add(QLatin1StringView(url), RuleAction::proxy, QString::fromUtf8(name), {})).id;
    }
    // A group of the user's own, as the service has it.
    QString import(const QStringList& hosts, const char* name = "mine") {
        // Two waits: the first ends with the local import, the second with its copy on the
        // service. Where the latter yields no subscription, the id is empty.
        const auto imported =
            await(rules->importRuleFile(QString::fromUtf8(name), RuleAction::direct, entries(hosts)));
        const std::optional<RuleSubscription> created = await(imported.syncDone);
        return created ? created->id : QString();
    }
    static QList<RuleEntry> entries(const QStringList& hosts, RuleAction action = RuleAction::proxy) {
        QList<RuleEntry> list;
        for (const QString& host : hosts)
            list += {host, action};
        return list;
    }
    LocalMutationResult edit(const QString& id, RuleEntryMutation changes) {
        return await(rules->mutateLocalEntries(id, std::move(changes)));
    }

    // "proxy domain:a.example" and so on, in any order.
    static void addRules(QStringList& list, RoutingRulesPack pack) {
        for (const RuleAction action : {RuleAction::direct, RuleAction::proxy, RuleAction::block})
            for (const RuleKind kind : {RuleKind::domain, RuleKind::ip})
                for (const std::string_view rule : pack.listOf(action, kind))
                    list += wireText(action) + u' ' + QString::fromUtf8(rule);
        list.sort();
    }
    // What a connection would get.
    QStringList inForce() {
        // A rule that stands in two snapshots is listed twice, as addRules() only appends and
        // sorts.
        QStringList all;
        for (const EditableSnapshot& snapshot : await(rules->enabledRules()))
            addRules(all, snapshot.pack);
        return all;
    }
    QStringList names() {
        QStringList names;
        for (const RuleSubscription& subscription : rules->shown().subscriptions)
            names += subscription.name;
        return names;
    }
    std::optional<LocalRuleTrouble> localError(const QString& id) {
        // The id must belong to a known group, since the result is used unchecked.
        return rules->findRuleSubscription(id)->localError;
    }
    qsizetype logged(const char* part) const { return lines.filter(QString::fromUtf8(part)).size(); }

    // The order of the members matters: downloads and secureStorage refer to members above them,
    // and log writes to lines. Destruction runs the other way, so the rules go first, while all
    // that they refer to still exists.
    FakeClock clock;
    QTemporaryDir folder;
    QStringList lines;
    const LogLine log = [this](const QString& line) { lines += line; };
    AccountBoundList accountBound;
    AirportConfig airport;
    SessionGeneration session;
    QString accountId = QStringLiteral("anna");
    RuleService service;
    int reports = 0;
    int airportRefreshes = 0;
    RuleBlobDownloads downloads{{.http = service,
                                 .airport = airport,
                                 .session = session,
                                 .deviceId = [] { return given(QStringLiteral("device")); },
                                 .keyId = [] { return given(QStringLiteral("key")); },
                                 .accessToken = [] { return given(std::optional(QStringLiteral("token"))); },
                                 .serviceAddresses = [] { return QStringList(); },
                                 .log = log}};
    SeededRandom random{1};
    // Made once for the bench and not by start(), so the same store serves every start.
    PreferencesStore secrets{folder.filePath(QStringLiteral("secrets.json")), log};
    SecureStorageService secureStorage{secrets, random,
                                       [] { return given(MachineFacts{.hostName = QStringLiteral("DESK")}); },
                                       log, [](const QString&, const QString&) {}};
    // Optional, so that start() can destroy and rebuild them in place.
    std::optional<PreferencesStore> preferences;
    std::optional<RuleSubscriptions> rules;

private:
    template <class T>
    static Task<T> given(T value) {
        co_return value;
    }
};

} // namespace vossik
