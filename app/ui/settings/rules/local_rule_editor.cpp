/*
 * Edits one group of rules in place. RuleEntryList holds the entries and does the loading,
 * searching and changing; when it reports a change, showEntries brings the rows, the button and
 * the error banner up to date, so the coroutines below do not touch the rows. An edit takes the
 * same path each time: ask the user if needed, await the list, then follow() for the reload and
 * the sync, or tellFailure() if it threw. A merged file has its own path through importFile and
 * mergeRules. The banner of pending edits depends on the rule subscriptions and is observed
 * separately.
 */
#include "ui/settings/rules/local_rule_editor.h"

#include "base/text.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/layout.h"
#include "ui/common/notices.h"
#include "ui/common/row_list.h"
#include "ui/common/text_fields.h"
#include "ui/settings/rules/rule_entry_row.h"
#include "ui/settings/rules/rule_reload_notice.h"

#include <QVBoxLayout>

namespace vossik {

namespace {

const UiText addLabel(u"添加规则", u"Add rule");
const UiText alreadyThere(u"规则已存在", u"This rule already exists");

// Asks for one rule, starting from a draft. It does not close itself: the two callbacks do that,
// one with the entry and one without.
class AddRuleDialog : public DialogSurface {
public:
    AddRuleDialog(const RuleEntry& draft, const std::function<void(RuleEntry)>& close,
                  std::function<void()> cancel) {
        setObjectName(QStringLiteral("add_rule_dialog"));
        setPreferredWidth(520);
        auto* host = new FormTextField(QStringLiteral("Host"));
        host->setObjectName(QStringLiteral("add_rule_host"));
        host->setMessage(QStringLiteral("example.com / full:example.com / 10.0.0.0/8 / geosite:cn"));
        host->setInputAction(FormTextField::InputAction::done);
        host->setText(draft.host);
        ChoiceGroup* choice = actionChoice({u"动作", u"Action"}, draft.action);
        auto* back = new DialogButton(&AppLocalizations::cancel);
        auto* confirm = new DialogButton({u"添加", u"Add"}, true);
        confirm->setObjectName(QStringLiteral("add_rule_confirm"));
        // The draft's text was set before textChanged is connected below, so the button's first
        // state has to be worked out here.
        confirm->setEnabled(!draft.host.isEmpty());
        content().setSpacing(12);
        content().addWidget(new TextLabel(appTextTheme::dialogTitle, addLabel));
        content().addWidget(host);
        content().addWidget(choice);
        setButtons({back, confirm});
        connect(&host->editor(), &QLineEdit::textChanged, confirm,
                [confirm](const QString& text) { confirm->setEnabled(!trimmedView(text).isEmpty()); });
        // Enter goes through the button on purpose: click() does nothing on a disabled button, so
        // a blank host cannot be submitted this way either.
        connect(host, &FormTextField::submitted, confirm, &QPushButton::click);
        // The capture copies close, which came in by reference and may be a temporary that ends
        // with the constructor. The cast relies on the choices having the same numbers as
        // RuleAction.
        connect(confirm, &QPushButton::clicked, this,
                [=] { close({trimmed(host->text()), RuleAction(choice->current())}); });
        connect(back, &QPushButton::clicked, this, std::move(cancel));
    }
};

// The draft is taken by value so that it lives in the coroutine while the dialog is built from a
// reference to it.
Task<std::optional<RuleEntry>> askAddEntry(const QWidget* context, RuleEntry draft) {
    using Answer = std::optional<RuleEntry>;
    const auto answer = co_await showAppDialog<Answer>(context, [&draft](std::function<void(Answer)> close) {
        return new AddRuleDialog(draft, close, [close] { close(std::nullopt); });
    });
    // Two optionals are nested here: the outer one is empty if the dialog ended without an answer,
    // the inner one if the user cancelled. Both come out as no entry.
    co_return answer.value_or(std::nullopt);
}

} // namespace

// Members are built in the order of the header, which matters: m_entries reads m_services, since
// the parameter has been moved from by then, and the two observers come after the widgets that
// their callbacks use. m_scope is declared last and so is destroyed first, while the list still
// exists.
LocalRuleEditor::LocalRuleEditor(RuleScreenServices services, const RuleSubscription& subscription,
                                 std::optional<RuleAction> action, QWidget* parent)
    : QWidget(parent)
    , m_services(std::move(services))
    , m_subscriptionId(subscription.id)
    , m_entries(m_services.rules, subscription.id, action)
    , m_newEntry{.action = action.value_or(RuleAction::proxy)}
    , m_pending(new Banner(&AppPalette::info, Icon::upload, {}))
    , m_search(new SearchField({u"搜索 host…", u"Search host…"}))
    , m_import(new AppButton(Icon::importFile, {u"导入规则文件", u"Import a rule file"}))
    , m_rows(new RowList(
          [this] {
              // The list makes rows with this callback and fills them by index with the next one.
              // The signals are connected once per row, which works because a row sends along the
              // entry that it shows at that moment.
              auto* row = new RuleEntryRow;
              connect(row, &RuleEntryRow::actionChosen, this, &LocalRuleEditor::changeAction);
              connect(row, &RuleEntryRow::removeRequested, this, &LocalRuleEditor::deleteEntry);
              return row;
          },
          [this](ListRow& row, int index) { static_cast<RuleEntryRow&>(row).show(m_entries[index]); }))
    , m_error(new Banner(&AppPalette::danger, Icon::error, {}))
    , m_more(new AppButton(ButtonKind::outlined, {u"加载更多 / 重试", u"Load more / Retry"}))
    , m_files(this, m_services.chooseFile)
    , m_entryChange(m_entries.observe([this] { showEntries(); }))
    , m_ruleChange(m_services.rules.observe([this] { showPending(); })) {
    m_pending->setObjectName(QStringLiteral("rule-entry-pending-sync"));
    m_import->setObjectName(QStringLiteral("import-rule-file"));
    m_more->setObjectName(QStringLiteral("rule_entries_more"));
    m_rows->setObjectName(QStringLiteral("rule_entries"));
    // Hidden explicitly, so that it does not appear together with the page. showEntries also takes
    // a hidden banner to mean that a failure has not been reported yet.
    m_error->hide();
    auto* addButton = new AppButton(ButtonKind::filled, addLabel);
    addButton->setIcon(Icon::plus, 18);
    addButton->setObjectName(QStringLiteral("add-rule-entry"));

    auto* tools = new QHBoxLayout;
    tools->setSpacing(10);
    tools->addWidget(m_search, 1);
    tools->addWidget(m_import);
    tools->addWidget(addButton);
    auto* column = new QVBoxLayout(this);
    column->setSpacing(12);
    auto* title = new TextLabel(appTextTheme::titleLarge, subscription.name);
    title->setObjectName(QStringLiteral("rule_editor_title"));
    column->addWidget(title);
    column->addWidget(m_pending);
    column->addLayout(tools);
    column->addWidget(m_error);
    column->addWidget(m_rows, 1);
    column->addWidget(m_more, 0, Qt::AlignHCenter);

    connect(m_search, &SearchField::searched, this, [this](const QString& text) { m_entries.search(text); });
    // After a failure, scrolling must not load again, or each arrival at the end would repeat the
    // failing request. The button below has no such check and is the way to retry.
    connect(m_rows, &RowList::endReached, this, [this] {
        if (!m_entries.loadFailure())
            m_entries.loadMore();
    });
    connect(m_more, &QPushButton::clicked, this, [this] { m_entries.loadMore(); });
    connect(m_import, &QPushButton::clicked, this, &LocalRuleEditor::importFile);
    connect(addButton, &QPushButton::clicked, this, &LocalRuleEditor::addEntry);
    // Both observers exist by now. The banner gets its first state here, and the first entries are
    // requested last, when everything that shows them is connected.
    showPending();
    m_entries.loadMore();
}

void LocalRuleEditor::resizeEvent(QResizeEvent*) {
    constexpr int greatestWidth = 900; // as that of other pages, which scroll as a whole
    const int padding = pagePadding(this);
    // Centres the content once there is room to spare. With a padding of 24, a width of 1200 gives
    // margins of 150 at the sides, while a width of 800 gives -50 and falls back to 24.
    const int side = std::max((width() - greatestWidth) / 2, padding);
    layout()->setContentsMargins(side, padding, side, padding);
}

void LocalRuleEditor::showEntries() {
    m_rows->setCount(m_entries.count());
    m_more->setBusy(m_entries.isLoading());
    m_more->setVisible(!m_entries.isComplete());
    const std::exception_ptr& failure = m_entries.loadFailure();
    // The list can report several changes while the same failure stands; only the first is logged,
    // as the banner is visible afterwards. isHidden() looks at the banner's own state, so this
    // also holds while the whole page is not on screen. A report without a failure hides the
    // banner and makes the next one count as new.
    if (failure && m_error->isHidden()) {
        m_services.log(QStringLiteral("[RuleSubEditor] list_rule_entries failed for id=%1: %2")
                           .arg(m_subscriptionId, errorText(failure)));
        m_error->setText(failureText(this, failure, u"rule-subscription-entries-load",
                                     {u"加载规则失败,请稍后重试", u"Failed to load rules. Please retry."}));
    }
    m_error->setVisible(bool(failure));
}

void LocalRuleEditor::showPending() {
    const qsizetype count = m_services.rules.pendingEdits(m_subscriptionId);
    m_pending->setVisible(count > 0);
    m_pending->setText([count](const AppLocalizations& strings) {
        return QString::number(count) +
               UiText(u" 项更改已保存在本机，等待云端同步；下方包含待同步规则。",
                      u" changes saved locally, awaiting cloud sync. Pending rules are shown below.")
                   .in(strings);
    });
}

// --- One entry ---

ScopedTask LocalRuleEditor::addEntry() {
    // Cancelling leaves the draft as it was, so the next dialog opens with the same content.
    const std::optional<RuleEntry> entry = co_await askAddEntry(this, m_newEntry);
    if (!entry)
        co_return;
    // From here on only the action is carried over. The host comes back solely when adding fails,
    // so that it need not be typed again.
    m_newEntry = {.action = entry->action};
    if (const RuleEntry* found = m_entries.findEntryByKey(entry->host)) {
        // A copy, because the pointer leads into the list, which may change while the question
        // below is open.
        const RuleEntry known = *found;
        if (known.action == entry->action) {
            showAppSnackBar(this, alreadyThere, SnackBarKind::info);
            co_return;
        }
        const UiText question =
            filled({u"%1 已存在于%2,是否改为%3?", u"%1 already exists as \"%2\". Change it to \"%3\"?"},
                   known.host, actionLabel(known.action), actionLabel(entry->action));
        // The existing entry is changed instead of a second one being added. changeAction reports
        // its own failures, so there is nothing to wait for here.
        if (co_await showConfirmDialog(this, {.icon = Icon::rules,
                                              .title = alreadyThere,
                                              .message = question,
                                              .confirmLabel = {u"改为当前动作", u"Change the action"},
                                              .cancelLabel = &AppLocalizations::cancel}))
            changeAction(known, entry->action);
        co_return;
    }
    try {
        follow(co_await m_entries.add(*entry));
    } catch (const std::exception&) {
        m_newEntry.host = entry->host;
        tellFailure("add entry", std::current_exception(),
                    {u"添加失败,请稍后重试", u"Add failed. Please retry."});
    }
}

// The entry comes by value: the row emits a reference to its own member, which is overwritten as
// soon as the row shows another entry, and this coroutine may still be waiting then. On failure
// there is nothing to undo in the row, as it has kept the old action.
ScopedTask LocalRuleEditor::changeAction(RuleEntry entry, RuleAction action) {
    if (entry.action == action)
        co_return;
    try {
        follow(co_await m_entries.changeAction(entry, action));
    } catch (const std::exception&) {
        tellFailure("change action", std::current_exception(),
                    {u"动作变更失败,请稍后重试", u"Action change failed. Please retry."});
    }
}

ScopedTask LocalRuleEditor::deleteEntry(RuleEntry entry) {
    const auto message = [host = entry.host](const AppLocalizations& strings) {
        return UiText(u"确定删除“%1”吗？此更改会同步到云端。",
                      u"Delete “%1”? This change will be synced to the cloud.")
            .in(strings)
            .arg(host);
    };
    // Everything but a confirmation ends here, before the list is touched.
    if (!co_await showConfirmDialog(this, {.icon = Icon::remove,
                                           .title = {u"删除规则", u"Delete rule"},
                                           .message = message,
                                           .confirmLabel = {u"删除", u"Delete"},
                                           .cancelLabel = &AppLocalizations::cancel,
                                           .isDestructive = true}))
        co_return;
    try {
        follow(co_await m_entries.remove(entry));
    } catch (const std::exception&) {
        const UiText message = {u"删除失败,请稍后重试", u"Delete failed. Please retry."};
        tellFailure("delete entry", std::current_exception(), message);
    }
}

void LocalRuleEditor::follow(const LocalMutationResult& edit) {
    // The group is looked up again because it may have been switched since the editor opened. If
    // it is not found, it is treated like one that is on.
    const std::optional<RuleSubscription> group = m_services.rules.findRuleSubscription(m_subscriptionId);
    // A group that is off has nothing in force, so no reload is started; that takes precedence
    // over the hint about global mode.
    if (group && !group->isEnabled)
        showAppSnackBar(this,
                        {u"规则已保存；此规则组已停用，启用后才会生效",
                         u"The rules are saved. This group is switched off; they take effect once you switch "
                         u"it on."},
                        SnackBarKind::info);
    else if (m_services.isGlobalMode()) {
        showAppSnackBar(this,
                        {u"规则已保存；全局模式下只有拒绝规则生效",
                         u"The rules are saved. In global mode only Block rules take effect."},
                        SnackBarKind::info);
        tellDeferredRuleReload(this, m_services.reload).detach();
    } else
        applyLocalRules(this, m_services.reload).detach();
    // Done in all three cases: the sync does not depend on whether the rules are in force at the
    // moment.
    watchSyncOutcome(edit.syncDone);
}

ScopedTask LocalRuleEditor::watchSyncOutcome(Task<OperationOutcome> synced) {
    // Success stays silent. A failed sync is only a warning, since the edit remains on this
    // device.
    if (!co_await synced)
        showAppSnackBar(
            this,
            {u"本地规则可继续使用，云端同步失败，将保留并等待重试",
             u"The rules work on this device. Syncing to the cloud failed; it will be tried again."},
            SnackBarKind::warning);
}

void LocalRuleEditor::tellFailure(const char* what, const std::exception_ptr& failure,
                                  const UiText& message) {
    // The name of the step and the group's id go into the log alone; the user gets the message.
    m_services.log(QStringLiteral("[RuleSubEditor] %1 failed for id=%2: %3")
                       .arg(QString::fromLatin1(what), m_subscriptionId, errorText(failure)));
    showRuleFailure(this, failure, u"rule-subscription-edit", localFailureText(failure, message));
}

// --- A file ---

ScopedTask LocalRuleEditor::importFile() {
    // Lives until the coroutine ends, so it covers the choice of the file, the question and the
    // merge, and is released on every way out, an exception included.
    const Busy busy(m_import);
    try {
        // A filter on one action also serves as the default for lines without an action, which
        // spares the user that question. An empty result needs no message here: the user
        // cancelled, or the chooser has already said why.
        const std::optional<ChosenRuleFile> file = co_await m_files.choose(m_entries.actionFilter());
        // The merge is awaited, unlike the change of action in addEntry, so that its failure ends
        // up in the handler below.
        if (file && co_await askMergeImport(this, file->rules))
            co_await mergeRules(file->rules);
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        m_services.log(QStringLiteral("[RuleSubEditor] file import failed: ") + errorText(failure));
        showRuleFailure(
            this, failure, u"rule-file-merge",
            localFailureText(failure, {u"无法读取或导入规则文件", u"Couldn't read or import the rule file"}));
    }
}

ScopedTask LocalRuleEditor::mergeRules(RuleFileParseResult rules) {
    // Only what differs from the list is merged, so importing the same file twice changes nothing
    // the second time.
    const RuleEntryList::Differences differences = co_await m_entries.compare(rules.entries);
    if (differences.count() == 0) {
        showAppSnackBar(this, {u"这些规则已经存在", u"These rules are all there already"},
                        SnackBarKind::info);
        co_return;
    }
    const RuleSubscriptions::Merged merged = co_await m_entries.merge(differences);
    // The clauses are added only where they have a number. With 12 applied, 3 of them local and
    // none skipped, it reads "12 rules merged on this device; 3 of them work on this device alone
    // and are not synced".
    UiText text = filled({u"已在本机合并 %1 条规则", u"%1 rules merged on this device"},
                         QString::number(merged.applied));
    if (merged.localOnly > 0)
        text = text + filled({u"，其中 %1 条仅本机生效、不会同步到云端",
                              u"; %1 of them work on this device alone and are not synced"},
                             QString::number(merged.localOnly));
    if (merged.skipped > 0)
        text = text + filled({u"，跳过 %1 条本机不支持的规则",
                              u"; %1 rules skipped that this device does not support"},
                             QString::number(merged.skipped));
    showAppSnackBar(this, text, SnackBarKind::success);
    tellDeferredRuleReload(this, m_services.reload).detach();
    // A merge can have several syncs, and each is watched on its own. The task is passed by value,
    // so the watcher does not depend on the merge result, which ends with this coroutine.
    for (const Task<OperationOutcome>& synced : merged.syncDone)
        watchSyncOutcome(synced);
}

} // namespace vossik
