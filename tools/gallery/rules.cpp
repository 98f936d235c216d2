// The rule pages, on a service that has some groups, has nothing, takes its time or fails.
#include "sheets.h"

#include "base/files.h"
#include "page.h"
#include "standins/service/rule_groups.h"
#include "storage_in_memory.h"
#include "tests/support/plain_error_sources.h"
#include "ui/settings/rules/local_rule_editor.h"
#include "ui/settings/rules/rule_sub_detail.h"
#include "ui/settings/rules/rule_sub_list.h"

#include <QApplication>
#include <QTemporaryDir>

namespace vossik {

namespace {

enum class Mood { full, empty, busy, failing };

class DemoService final : public ServiceCalls, public HttpClient {
public:
    explicit DemoService(Mood mood)
        : m_mood(mood) {
        if (mood != Mood::full)
            return;
        add({{"url", "https://lists.example/ads-and-trackers/everything/in/one/long/address.list"},
             {"name", "Ads and trackers"},
             {"default_action", "REJECT"},
             {"entries", {{{"host", "ads.example"}}, {{"host", "track.example"}, {"action", "block"}}}},
             {"next_refresh_at", 1'799'000'000}});
        add({{"name", "工作"},
             {"source", "user_managed"},
             {"default_action", "PROXY"},
             {"entries",
              {{{"host", "domain:office.example"}, {"action", "proxy"}},
               {{"host", "full:a-very-long-host-name.that-does-not-fit.into-its-row.of-the-list.example"},
                {"action", "direct"}},
               {{"host", "10.0.0.0/8"}, {"action", "direct"}},
               {{"host", "regexp:^ads[0-9]+\\."}, {"action", "block"}, {"deliverable", false}}}}});
        add({{"url", "https://lists.example/streaming"},
             {"name", "Streaming, with a name that does not fit into its row of the list at all"},
             {"default_action", "PROXY"},
             {"enabled", false},
             {"last_error", {{"message", "HTTP 404"}}},
             {"entries", {{{"host", "films.example"}}}}});
    }

    using ServiceCalls::request;
    Task<Json> request(QString action, Json parameters, AcceptAnswer) override {
        if (m_mood == Mood::busy)
            co_await m_never.task();
        if (m_mood == Mood::failing)
            throw TimeoutError(QStringLiteral("The service did not answer in time"));
        if (m_mood == Mood::empty)
            co_return Json::object();
        co_return groups().perform(action.toStdString(), parameters);
    }
    Task<HttpResponse> send(HttpRequest request) override {
        const QString digest = request.url.fileName().section(u'.', 0, 0);
        co_return HttpResponse{.status = 200,
                               .body = QByteArray::fromStdString(groups().pack(digest.toStdString())),
                               .url = request.url};
    }

private:
    void add(standin::Json group) {
        groups().perform("user.create_rule_subscription_from_entries",
                         {{"operation_id", group["name"]},
                          {"name", group["name"]},
                          {"default_action", group["default_action"]},
                          {"entries", group["entries"]}});
        standin::Json& made = m_state["groups"].back();
        made["source"] = "upstream";
        made.update(group);
    }
    standin::RuleGroups groups() {
        return {m_state, {m_airportRules, m_sources, "AP1", "https://api.example", 1'798'797'600}};
    }

    const Mood m_mood;
    const Completer<> m_never;
    standin::Json m_state;
    const standin::Json m_airportRules = {{"direct_domains", {"domain:cn"}},
                                          {"block_domains", {"ads.example"}}};
    const standin::Json m_sources = {{"https://lists.example/a", "a.example\nDOMAIN,b.example,REJECT\n"}};
};

template <class T>
Task<T> given(T value) {
    co_return value;
}

class Rules : public QObject, private StorageInMemory {
public:
    explicit Rules(Mood mood)
        : QObject(qApp) // the disk is at work for longer than the page is shown
        , m_service(mood) {
        AirportProfile profile;
        profile.airportId = QStringLiteral("AP1");
        m_airport.setCurrentAirportId(profile.airportId);
        m_airport.acceptConfig(profile, QStringLiteral("https://api.example"));
        m_settings.setRouteMode(mood == Mood::full ? RouteMode::rule : RouteMode::global).detach();
    }

    RuleSubscriptions& subscriptions() { return m_rules; }
    RuleScreenServices services() {
        return {.rules = m_rules,
                .settings = m_settings,
                .isGlobalMode = [this] { return m_settings.current().routeMode == RouteMode::global; },
                .chooseFile =
                    [file = m_folder.filePath(QStringLiteral("office.yaml"))] {
                        writeFileDurably(file,
                                         "DOMAIN,a.example,DIRECT\nkeyword:only here\nb.example\nno rule\n");
                        return given(file);
                    },
                .reload = [] { return given(RoutingRulesApplyOutcome::applied); },
                .clock = m_clock,
                .log = m_log};
    }
    template <class Page>
    Page* withErrors(Page* page) {
        setErrorDisplay(*page, m_errors);
        return page;
    }

private:
    const QTemporaryDir m_folder;
    DemoService m_service;
    AccountBoundList m_accountBound;
    AirportConfig m_airport;
    SessionGeneration m_session;
    SettingsService m_settings{m_preferences, m_clock, m_log, m_log};
    RuleBlobDownloads m_downloads{
        {.http = m_service,
         .airport = m_airport,
         .session = m_session,
         .deviceId = [] { return given(QStringLiteral("device")); },
         .keyId = [] { return given(QStringLiteral("key")); },
         .accessToken = [] { return given(std::optional(QStringLiteral("token"))); },
         .serviceAddresses = [] { return QStringList(); },
         .log = m_log}};
    RuleSubscriptions m_rules{{.accountBound = m_accountBound,
                               .calls = m_service,
                               .downloads = m_downloads,
                               .preferences = m_preferences,
                               .secureStorage = m_storage,
                               .random = m_random,
                               .airport = m_airport,
                               .session = m_session,
                               .accountId = [] { return QStringLiteral("anna"); },
                               .supportFolder = m_folder.path(),
                               .refreshAirportRules = []() -> Task<> { co_return; },
                               .reportDegraded = [](const auto&) {},
                               .clock = m_clock,
                               .log = m_log}};
    PlainErrorSources m_errorSources;
    ErrorDisplay m_errors{m_errorSources, m_clock, m_random};
};

std::function<QWidget*(QWidget*)> list(Mood mood, const QStringList& steps = {}) {
    return [=](QWidget* window) {
        auto* rules = new Rules(mood);
        QWidget* page = rules->withErrors(new RuleSubList(rules->services(), window));
        press(page, steps);
        return page;
    };
}

// A page of one subscription, as soon as the client has it.
class OnePage : public QWidget {
public:
    using Make = std::function<QWidget*(Rules& rules, const RuleSubscription& subscription)>;
    OnePage(QWidget* window, QString id, Make make)
        : QWidget(window)
        , m_rules(*new Rules(Mood::full)) {
        (new QVBoxLayout(this))->setContentsMargins({});
        open(std::move(id), std::move(make));
    }
    TaskScope& taskScope() { return m_scope; }

private:
    ScopedTask open(QString id, Make make) {
        co_await m_rules.subscriptions().refresh();
        layout()->addWidget(make(m_rules, m_rules.subscriptions().findRuleSubscription(id).value()));
    }

    Rules& m_rules;
    TaskScope m_scope;
};

} // namespace

QList<Sheet> rulePageSheets() {
    const auto steps = [](std::initializer_list<const char*> names) {
        QStringList list;
        for (const char* name : names)
            list += QString::fromLatin1(name);
        return list;
    };
    const auto detail = [](const char* id) {
        return [id = QString::fromLatin1(id)](QWidget* window) {
            return new OnePage(window, id, [](Rules& rules, const RuleSubscription& subscription) {
                return new RuleSubDetail(rules.services(), subscription.id);
            });
        };
    };
    const auto editor = [](const QStringList& presses) {
        return [presses](QWidget* window) {
            auto* page = new OnePage(window, QStringLiteral("rs-2"),
                                     [](Rules& rules, const RuleSubscription& subscription) {
                                         return new LocalRuleEditor(rules.services(), subscription, {});
                                     });
            press(page, presses);
            return page;
        };
    };
    const auto key = [](const char* name) { return QStringLiteral("rules-") + QLatin1StringView(name); };
    const char* const address = "rule_subscription_url=https://lists.example/a";
    const char* const preview = "rule_subscription_preview_action";
    return {{key("full"), list(Mood::full, steps({"airport_default_rules_expansion"})), 1100},
            {key("empty"), list(Mood::empty)},
            {key("busy"), list(Mood::busy)},
            {key("failed"), list(Mood::failing)},
            {key("deleting"), list(Mood::full, steps({"rule_delete_rs-1"}))},
            {key("add"), list(Mood::full, steps({"rule_subscription_add"}))},
            {key("add-preview"), list(Mood::full, steps({"rule_subscription_add", address,
                                                         "rule_subscription_name=A list", preview}))},
            {key("add-failed"), list(Mood::failing, steps({"rule_subscription_add", address,
                                                           "rule_subscription_name=A list", preview}))},
            {key("import-default"), list(Mood::full, steps({"rule_subscription_file_import"}))},
            {key("import"), list(Mood::full, steps({"rule_subscription_file_import", "rule_default_proxy",
                                                    "rule_import_summary_toggle"}))},
            {key("detail"), detail("rs-3"), 1000},
            {key("detail-own"), detail("rs-2"), 900},
            {key("detail-airport"), detail("default:airport_block"), 900},
            {key("editor"), editor({})},
            {key("editor-add"), editor(steps({"add-rule-entry"}))},
            {key("editor-deleting"), editor(steps({"rule_entry_remove"}))}};
}

} // namespace vossik
