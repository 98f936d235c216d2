/*
 * Drives the rule pages as a user would, through named buttons, fields and dialogs, and checks
 * both what the window shows and what reaches the service. The fixture sets the pages in a real
 * window over the rules, service and clock of RulesBench, with callbacks that read its own fields.
 * A test typically prepares answers or refusals, calls open() or openEditor(), then clicks and
 * looks. Time passes for the pages when a test advances the clock and then calls settle(). Offline
 * work, held answers and late reloads are played out by changing the service or the fixture
 * between two clicks.
 */
#include "base/files.h"
#include "tests/rule_subscriptions/rules_bench.h"
#include "ui/common/dialogs.h"
#include "ui/common/notices.h"
#include "ui/common/row_list.h"
#include "ui/common/text_fields.h"
#include "ui/settings/rules/rule_pages.h"

#include <QAbstractButton>
#include <QLabel>
#include <ranges>

namespace vossik {

using namespace std::chrono_literals;

namespace {

// Stands in for the shell around the pages: it has no tabs or sub-pages and ignores each request.
// Back handlers are not kept either, which is why the tests call goBack() on the pages themselves.
class NoNavigation final : public Navigation {
public:
    bool has(ShellTab) const override { return false; }
    bool has(ShellSubPage) const override { return false; }
    void switchTab(ShellTab) override {}
    void openSubPage(ShellSubPage) override {}
    void closeSubPage() override {}
    void addBackHandler(const QWidget*, std::function<bool()>) override {}
};

class RulePagesTest : public testing::Test, protected RulesBench {
protected:
    RulePagesTest() {
        showInLocale(window, {QStringLiteral("en"), {}});
        window.resize(1000, 900);
    }
    // The pages go first, while the settings, navigation and window they were given still exist.
    ~RulePagesTest() override {
        pages.reset();
        settle();
    }

    void open() {
        // The callbacks look at the fixture's fields when they are called, not now, so a test can
        // change the mode, the file or the reload result after opening. On a second call the new
        // pages are built before the old ones are deleted.
        pages.reset(new RulePages({.rules = *rules,
                                   .settings = settings,
                                   .isGlobalMode = [this] { return isGlobalMode; },
                                   .chooseFile = [this] { return given(chosenFile); },
                                   .reload = [this] { return reloading.value_or(given(reload)); },
                                   .clock = clock,
                                   .log = log},
                                  navigation, &window));
        pages->resize(window.size());
        pages->show();
        // Widgets in a hidden window do not count as visible, and find(), answer() and sees() look
        // at visible ones only.
        window.show();
        settle();
    }
    // The id must belong to an existing subscription, because the optional is dereferenced
    // unchecked. The pages are built afresh, so nothing that an earlier editor was showing is
    // carried over.
    void openEditor(const QString& id) {
        open();
        pages->openEditor(*rules->findRuleSubscription(id), std::nullopt);
        settle();
    }

    // Returns the last visible match, so that a dialog, which comes after the page, wins over a
    // widget of the same name on it. The result is null when nothing visible bears the name, which
    // tests use to check that something is absent.
    template <class Element = QWidget>
    Element* find(const char* name) {
        Element* found = nullptr;
        for (Element* element : window.findChildren<Element*>(QString::fromUtf8(name)))
            if (element->isVisible())
                found = element;
        return found;
    }
    void click(const char* name) {
        auto* button = find<QAbstractButton>(name);
        // This leaves click() alone; the calling test goes on after the failure.
        ASSERT_TRUE(button) << name;
        // Qt ignores click() on a disabled button, so without this check the test would only fail
        // later, at some text that never appeared.
        EXPECT_TRUE(button->isEnabled()) << name;
        button->click();
        settle();
    }
    // The field must be visible, since a null result is not caught. Unlike click(), this does not
    // settle.
    void type(const char* name, const QString& text) { find<FormTextField>(name)->setText(text); }
    void answer(const char* label) {
        const QList<AppButton*> buttons = window.findChildren<AppButton*>();
        for (AppButton* button : std::views::reverse(buttons)) // a dialog comes after the page
            if (button->isVisible() && button->text() == QString::fromUtf8(label))
                return button->click(), settle();
        ADD_FAILURE() << "no button " << label;
    }
    // Looks for a part of a label's text, with case mattering. Only labels are searched, so the
    // text on a button is not found.
    bool sees(const char* text) {
        return std::ranges::any_of(window.findChildren<QLabel*>(), [text](const QLabel* label) {
            return label->isVisible() && label->text().contains(QString::fromUtf8(text));
        });
    }
    void writeRules(const QString& text) {
        // The pages receive this path the next time they ask for a file, so the tests need no file
        // dialog.
        chosenFile = folder.filePath(QStringLiteral("rules.yaml"));
        writeFileDurably(chosenFile, text.toUtf8());
    }
    // Searches from the end for the newest request with this action. At least one must have been
    // sent, since the result is used without a check.
    const Json& lastSent(const char* action) const {
        const auto sent = std::ranges::find(service.sent.rbegin(), service.sent.rend(),
                                            QLatin1StringView(action), &std::pair<QString, Json>::first);
        return sent->second;
    }

    // Wraps a value in a task for callbacks that must return one. The value is taken by copy, so
    // the coroutine owns it and does not depend on the caller's variable.
    template <class T>
    static Task<T> given(T value) {
        co_return value;
    }

    QString chosenFile;
    bool isGlobalMode = false;
    // The outcome of each reload, unless reloading below is set, which then takes its place for
    // all reloads that follow.
    RoutingRulesApplyOutcome reload = RoutingRulesApplyOutcome::applied;
    std::optional<Task<RoutingRulesApplyOutcome>> reloading; // takes its time
    SettingsService settings{*preferences, clock, log, log};
    NoNavigation navigation;
    QWidget window;
    // Declared after the window, and so destroyed before it: the window is its Qt parent and would
    // otherwise delete it first, leaving this pointer to delete it again.
    std::unique_ptr<RulePages> pages;
};

} // namespace

TEST_F(RulePagesTest, SubscribeToAnAddressAfterAPreview) {
    open();
    click("rule_subscription_add");
    type("rule_subscription_url", QStringLiteral("http://lists.example/a"));
    type("rule_subscription_name", QString(64, u'x'));
    EXPECT_FALSE(find<QAbstractButton>("rule_subscription_preview_action")->isEnabled());
    // Only the scheme differs from the address above that was turned down: https passes, whatever
    // its case and the spaces around it.
    type("rule_subscription_url", QStringLiteral(" HTTPS://lists.example/a "));
    EXPECT_TRUE(find<QAbstractButton>("rule_subscription_preview_action")->isEnabled());
    type("rule_subscription_url", QStringLiteral(" https://lists.example/a "));
    const QString preview = QStringLiteral("user.preview_rule_subscription");
    // The fake service works out a genuine answer for the trimmed address, which is then altered
    // to recommend PROXY. Choosing Block below must win over that recommendation.
    service.answers[preview] = service.perform(preview, {{"url", "https://lists.example/a"}});
    service.answers[preview]["recommended_default_action"] = "PROXY";
    click("rule_subscription_preview_action");
    EXPECT_TRUE(sees("Domain list · 2 entries"));
    EXPECT_TRUE(sees("With an action: 1, without one: 1."));

    // A preview that has become too old is made again without a word, but only once.
    service.refusals[QStringLiteral("user.add_rule_subscription")] = {4210, 4210};
    click("rule_action_block");
    click("rule_subscription_add_action");
    EXPECT_TRUE(sees("The preview has expired"));
    click("rule_subscription_back");
    click("rule_subscription_cancel");
    click("rule_subscription_add");
    // Cancelling keeps the draft, with the address already trimmed.
    EXPECT_EQ(find<FormTextField>("rule_subscription_url")->text(), u"https://lists.example/a");
    click("rule_subscription_preview_action");
    // With one refusal only, the silent second attempt succeeds. The request must still carry
    // REJECT, although a new preview has recommended PROXY in between.
    service.refusals[QStringLiteral("user.add_rule_subscription")] = {4210};
    click("rule_subscription_add_action");
    EXPECT_TRUE(sees("Rules added: 2"));
    EXPECT_EQ(lastSent("user.add_rule_subscription")["default_action"], "REJECT") << "as he chose at first";
    // The dialog stays open to show the result and closes by itself after a moment on the test's
    // clock.
    clock.advance(1200ms);
    settle();
    EXPECT_FALSE(find("add_rule_subscription_dialog"));
    EXPECT_EQ(names().size(), 1);
}

TEST_F(RulePagesTest, SubscribeWithoutPreviewWhereTheServiceHasNone) {
    open();
    click("rule_subscription_add");
    type("rule_subscription_url", QStringLiteral("https://lists.example/b"));
    type("rule_subscription_name", QStringLiteral("b"));
    // With this code for the preview, the dialog offers to add the address without one, and the
    // request then has no preview_id.
    service.refusals[QStringLiteral("user.preview_rule_subscription")] = {1004};
    click("rule_subscription_preview_action");
    click("rule_subscription_legacy_add_action");
    EXPECT_FALSE(lastSent("user.add_rule_subscription").contains("preview_id"));
    clock.advance(1200ms);
    settle();

    // Who closes the dialog hears no more of what it asked.
    click("rule_subscription_add");
    type("rule_subscription_url", QStringLiteral("https://lists.example/b"));
    type("rule_subscription_name", QStringLiteral("c"));
    const Completer<> answering;
    // Requests now wait for this task, so the dialog can be cancelled while its preview is still
    // under way. The late answer must neither bring the dialog back nor add "c".
    service.hold = answering.task();
    click("rule_subscription_preview_action");
    click("rule_subscription_cancel");
    answering.complete();
    settle();
    EXPECT_FALSE(find("add_rule_subscription_dialog"));
    EXPECT_EQ(names(), QStringList(QStringLiteral("b")));
}

TEST_F(RulePagesTest, ShowWhatIsThereAndWhatTheUserMayDoWithIt) {
    add("https://lists.example/a", "one");
    const QString second = add("https://lists.example/b", "two");
    open();
    EXPECT_TRUE(sees("2/5 subscriptions enabled · 3/500.0k entries"));
    EXPECT_TRUE(sees("2 groups · 2 rules · All enabled"));
    // The first letter is left out so that both "Global" and "global" would match.
    EXPECT_FALSE(sees("lobal mode"));
    isGlobalMode = true;
    // Changing the flag tells the pages nothing; the refresh makes them read it again.
    await(rules->refresh());
    EXPECT_TRUE(sees("lobal mode"));
    click("airport_default_rules_expansion");
    EXPECT_FALSE(find("rule_delete_default:airport_block"));
    EXPECT_TRUE(find("rule_delete_rs-1"));

    // The whole order goes out when one is moved.
    service.sent.clear();
    // Sends the list's own signal in place of dragging the second row to the top. Both
    // subscriptions are then updated, hence two requests.
    Q_EMIT find<RowList>("rule_subscriptions")->moved(1, 0);
    settle();
    EXPECT_EQ(names(), QStringList({QStringLiteral("two"), QStringLiteral("one")}));
    EXPECT_EQ(service.count("user.update_rule_subscription"), 2);

    service.refusals[QStringLiteral("user.update_rule_subscription")] = {4208};
    click("rule_switch_rs-1");
    EXPECT_TRUE(sees("Limit reached"));
    // The service refused the change, so the switch has to return to where it was.
    EXPECT_TRUE(find<QAbstractButton>("rule_switch_rs-1")->isChecked());

    // Two presses make one copy, which is opened.
    const Completer<> answering;
    service.hold = answering.task();
    // Pressed directly, because click() would settle and check in between, while the second press
    // must arrive before the first is answered.
    auto* copy = find<QAbstractButton>("airport_default_group_airport_block_copy");
    copy->click();
    copy->click();
    answering.complete();
    service.hold.reset();
    settle();
    EXPECT_EQ(service.count("user.fork_default_rule_group"), 1);
    EXPECT_TRUE(find("rule_editor_title"));
    // Puts the focus on a button that going back removes. The focus must then move to something
    // inside the pages, or keys would no longer reach them.
    find("add-rule-entry")->setFocus();
    EXPECT_TRUE(pages->goBack());
    EXPECT_TRUE(pages->isAncestorOf(window.focusWidget())) << "no key would lead back from here";
    // At the first page there is nothing to go back to, and false says so.
    EXPECT_FALSE(pages->goBack());

    // Those that a refresh has changed are marked for a while.
    const QString refresh = QStringLiteral("user.refresh_rule_subscriptions");
    service.answers[refresh] = service.perform(refresh, Json::object());
    // Marks rs-2 alone as updated, so the test can tell a mark on the right row from a mark on
    // every row.
    for (Json& answer : service.answers[refresh]["subscriptions"])
        answer["was_updated"] = answer["id"] == "rs-2";
    click("rule_subscriptions_refresh");
    EXPECT_TRUE(find("rule_updated_rs-2"));
    EXPECT_FALSE(find("rule_updated_rs-1"));
    clock.advance(4s);
    settle();
    EXPECT_FALSE(find("rule_updated_rs-2"));

    // The service answers, but its source does not.
    service.answers[refresh] = service.perform(refresh, Json::object());
    service.answers[refresh]["subscriptions"][0]["last_error"] = "404";
    click("rule_subscriptions_refresh");
    EXPECT_TRUE(sees("Refresh failed"));

    click("rule_delete_rs-2");
    answer("Delete");
    EXPECT_EQ(rules->findRuleSubscription(second), std::nullopt);
}

TEST_F(RulePagesTest, SayWhenARunningConnectionKeepsWhatIsSwitchedOffOrDeleted) {
    add("https://lists.example/a");
    const QString second = add("https://lists.example/b");
    // Reloads now report that the running connection keeps its old rules, so each change below
    // must bring up the notice.
    reload = RoutingRulesApplyOutcome::deferredUntilReconnect;
    const char* const notice = "They take effect when you connect again.";
    open();
    click("rule_switch_rs-1");
    EXPECT_TRUE(sees(notice));
    click("rule_delete_rs-1");
    answer("Delete"); // which is told first
    EXPECT_TRUE(sees(notice));
    pages->openDetail(second);
    settle();
    // The first deletion is refused and the second goes through. After the refusal the page stays,
    // and the focus must be inside the pages again.
    service.refusals[QStringLiteral("user.remove_rule_subscription")] = {4000};
    // A click made by code does not move the focus as a mouse or key would, so it is set by hand.
    find("rule_detail_delete")->setFocus();
    click("rule_detail_delete");
    answer("Delete");
    EXPECT_TRUE(pages->isAncestorOf(window.focusWidget())) << "no key would lead back from here";
    click("rule_detail_delete");
    answer("Delete");
    EXPECT_TRUE(sees(notice));
}

TEST_F(RulePagesTest, ConvertWhatChangedWhileTheUserWasAsked) {
    const QString id = add("https://lists.example/a", "one");
    open();
    click("rule_subscriptions_refresh");
    EXPECT_TRUE(sees("Already up to date"));
    pages->openDetail(id);
    settle();
    click("rule_detail_convert");
    // The subscription is switched off while the question is still open. Going on must work with
    // its present state and copy it exactly once.
    await(rules->setEnabled(id, false));
    settle();
    answer("Continue");
    EXPECT_EQ(service.count("user.fork_rule_subscription"), 1);
    EXPECT_TRUE(find("rule_detail_edit"));
}

TEST_F(RulePagesTest, ImportAFileOnlyWhenItSaysOneThing) {
    showInLocale(window, {QStringLiteral("zh"), {}});
    open();
    const auto import = [this](const QString& text) {
        writeRules(text);
        click("rule_subscription_file_import");
        // Not each file brings up the question about a default action, so it is answered only when
        // it is there.
        if (find("rule_default_action_dialog"))
            click("rule_default_proxy");
    };
    import(QStringLiteral("DOMAIN,a.example,DIRECT\nDOMAIN,a.example,PROXY\n"));
    EXPECT_TRUE(sees("文件中同一规则存在不同动作，请先消除 1 处冲突"));
    import(QStringLiteral("not a rule\n"));
    EXPECT_TRUE(sees("文件中没有可导入的规则（如：not a rule）"));
    import(QString(5'242'881, u'#'));
    EXPECT_TRUE(sees("文件超过 5 MiB"));
    import(QString(5'242'879, u'#') + u'\n');
    EXPECT_TRUE(sees("文件中没有可导入的规则"));

    import(QStringLiteral("a.example\nkeyword:only here\nnot a rule\n"));
    EXPECT_TRUE(sees("可导入 2 条"));
    EXPECT_TRUE(sees("仅本机生效 1 · 跳过注释/指令 1 · 无法识别 1"));
    auto* const name = find<FormTextField>("rule_import_name");
    // The name offered is that of the chosen file, rules.yaml, without its ending.
    EXPECT_EQ(name->text(), u"rules");
    name->setText(QStringLiteral(" "));
    click("rule_import_confirm");
    EXPECT_TRUE(sees("请输入名称"));
    name->setText(QStringLiteral("rules"));
    // The import must not wait for the service: the group appears and both rules are in force
    // while the upload is still due.
    service.isOffline = true;
    click("rule_import_confirm");
    EXPECT_EQ(names(), QStringList(QStringLiteral("rules")));
    EXPECT_TRUE(sees("本地已生效 · 正在同步到云端"));
    EXPECT_EQ(inForce().size(), 2);
}

TEST_F(RulePagesTest, GoOnWithAnImportWhenTheServiceHasIt) {
    // Runs openPage while the service has not yet answered the upload, then lets the answer in. A
    // page or question opened with the early id must go on working afterwards.
    const auto importSlowly = [this](auto openPage) {
        clock.advance(1ms); // tells one import from the next
        const Completer<> answering;
        service.hold = answering.task();
        await(rules->importRuleFile(QStringLiteral("mine"), RuleAction::direct,
                                    entries({QStringLiteral("a.example")})));
        openPage(rules->shown().subscriptions.first().id);
        service.hold.reset();
        answering.complete();
        settle();
    };
    open();
    importSlowly([this](const QString& id) { pages->openDetail(id), settle(); });
    EXPECT_TRUE(find("rule_detail_title"));
    // Deleting from the page that was opened early has to reach the service too, which then has no
    // group left.
    click("rule_detail_delete");
    answer("Delete");
    EXPECT_TRUE(service.state["groups"].empty());

    // Here the question about deleting is already open when the upload is answered, and is
    // confirmed only afterwards.
    importSlowly([this](const QString& id) { click(("rule_delete_" + id.toStdString()).c_str()); });
    answer("Delete");
    EXPECT_TRUE(service.state["groups"].empty());
    EXPECT_EQ(inForce(), QStringList());
}

TEST_F(RulePagesTest, PromiseNoEffectOfRulesThatHaveNone) {
    const QString mine = import({QStringLiteral("a.example")});
    // A rule added to a group that is switched off is saved but has no effect, and the message
    // must say that instead of promising one.
    await(rules->setEnabled(mine, false));
    openEditor(mine);
    click("add-rule-entry");
    type("add_rule_host", QStringLiteral("b.example"));
    click("add_rule_confirm");
    EXPECT_TRUE(sees("This group is switched off"));
    await(rules->setEnabled(mine, true));
    // No refresh is needed here, since the mode is asked for when the rule is added.
    isGlobalMode = true;
    click("add-rule-entry");
    type("add_rule_host", QStringLiteral("c.example"));
    click("add_rule_confirm");
    EXPECT_TRUE(sees("In global mode only Block rules take effect"));
    EXPECT_FALSE(sees("The rules are in force now"));

    isGlobalMode = false;
    const Completer<RoutingRulesApplyOutcome> loaded;
    // The reload now stays unfinished until the test completes it, so the message in between can
    // be seen before the final one.
    reloading = loaded.task();
    click("add-rule-entry");
    type("add_rule_host", QStringLiteral("d.example"));
    click("add_rule_confirm");
    EXPECT_TRUE(sees("Reloading the routing rules"));
    loaded.complete(reload);
    settle();
    EXPECT_TRUE(sees("The rules are in force now"));
}

TEST_F(RulePagesTest, EditRulesWithoutAService) {
    const QString mine = import({QStringLiteral("a.example")});
    openEditor(mine);
    service.isOffline = true;
    click("add-rule-entry");
    // Differs from the existing a.example only in case and therefore counts as the same rule.
    type("add_rule_host", QStringLiteral("A.example"));
    click("add_rule_confirm");
    EXPECT_TRUE(sees("This rule already exists"));
    click("add-rule-entry");
    // A host with an action attached is not accepted. The list keeps its one entry, and the text
    // is still there when the form is opened again.
    type("add_rule_host", QStringLiteral("b.example,DIRECT"));
    click("add_rule_confirm");
    EXPECT_EQ(find<RowList>("rule_entries")->count(), 1);
    click("add-rule-entry");
    EXPECT_EQ(find<FormTextField>("add_rule_host")->text(), u"b.example,DIRECT") << "he must type it again";
    type("add_rule_host", QStringLiteral("b.example"));
    click("add_rule_confirm");
    EXPECT_TRUE(sees("1 changes saved locally, awaiting cloud sync. Pending rules are shown below."));
    EXPECT_TRUE(sees("Syncing to the cloud failed"));
    EXPECT_EQ(find<RowList>("rule_entries")->count(), 2);
    // The new rule already works on this device, although the service has not received it.
    EXPECT_EQ(inForce().size(), 2);
    pages->goBack();
    // While a change waits, the list tells how many entries the cloud has; after syncing it shows
    // the plain total of 2.
    EXPECT_TRUE(sees("cloud: 1 entry"));
    openEditor(mine); // what waits is there without the rest
    EXPECT_EQ(find<RowList>("rule_entries")->count(), 1);
    service.isOffline = false;
    // Back online, a refresh also sends the waiting rule, after which its mark is gone and the
    // service holds both.
    await(rules->refresh());
    settle();
    EXPECT_FALSE(find("rule-entry-pending-sync"));
    EXPECT_EQ(service.rulesOf(mine).size(), 2);
    pages->goBack();
    EXPECT_TRUE(sees("2 entries"));
    EXPECT_FALSE(sees("cloud: 1 entry"));
}

TEST_F(RulePagesTest, MergeALongFileInPartsAndCountWhatBecameOfIt) {
    QStringList known;
    for (int i = 0; i < 10; ++i)
        known += QStringLiteral("%1.example").arg(i);
    const QString mine = import(known);
    openEditor(mine);
    QString text = QStringLiteral("keyword:only here\n");
    // The names 0 to 9 are in the group already, so the file overlaps with it.
    for (int i = 0; i < 2509; ++i)
        text += QStringLiteral("DOMAIN-SUFFIX,%1.example,REJECT\n").arg(i);
    writeRules(text);
    click("import-rule-file");
    click("rule_default_direct");
    // Forgets the earlier requests, so that the count below covers this merge alone.
    service.sent.clear();
    click("rule_import_confirm");
    // The entries are too many for one request and go out in three.
    EXPECT_EQ(service.count("user.update_rule_entries"), 3);
    // 2509 domain rules and one keyword rule make 2510. The keyword rule stays on the device, and
    // the ten known names are not stored twice, so the service ends with 2509 rather than 2519.
    EXPECT_TRUE(sees("2510 rules merged on this device; 1 of them work on this device alone"));
    EXPECT_EQ(service.rulesOf(mine).size(), 2509);
    // The same file is chosen again, and merging it a second time changes nothing.
    click("import-rule-file");
    click("rule_default_direct");
    click("rule_import_confirm");
    EXPECT_TRUE(sees("These rules are all there already"));

    reload = RoutingRulesApplyOutcome::deferredUntilReconnect;
    writeRules(QStringLiteral("DOMAIN-SUFFIX,new.example,REJECT\n"));
    click("import-rule-file");
    click("rule_default_direct");
    click("rule_import_confirm");
    EXPECT_TRUE(sees("They take effect when you connect again"));
}

} // namespace vossik
