/*
 * Shows the user's rule subscriptions in order of priority, together with the quota, the airport's
 * default groups and the banners. reloadList is the centre: it takes a snapshot from the rules
 * service into m_shown and sets all parts from it, and it runs again whenever the service or the
 * routing mode reports a change. The row list reads m_shown by index, so the snapshot and the row
 * count have to change together. What the user does runs in coroutines that call the service; the
 * first load reports its failure in a lasting banner, the other actions through tellFailure or,
 * for a sync after an import, a toast.
 */
#include "ui/settings/rules/rule_sub_list.h"

#include "ui/common/app_button.h"
#include "ui/common/count_texts.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/flow_layout.h"
#include "ui/common/notices.h"
#include "ui/common/page_column.h"
#include "ui/common/progress_ring.h"
#include "ui/common/row_list.h"
#include "ui/common/section_card.h"
#include "ui/settings/rules/airport_rules_card.h"
#include "ui/settings/rules/rule_reload_notice.h"
#include "ui/settings/rules/rule_subscription_row.h"

#include <QVBoxLayout>

namespace vossik {

using namespace std::chrono_literals;

namespace {

// Used for the rows and again in reloadList for the height of the whole list; the two must agree,
// or rows would be cut off or leave a gap.
constexpr int rowHeight = 84;
// Given to the button and to AtWork in importFile, so that both name the button alike.
const UiText importLabel(u"从文件导入", u"Import File");

// reloadList shows this only when it is certain that there is nothing to list, not while loading
// or after a failed load.
QWidget* emptyPanel() {
    auto* panel = new Panel;
    panel->setObjectName(QStringLiteral("rule_subscriptions_empty"));
    auto* column = new QVBoxLayout(panel);
    column->setContentsMargins(24, 36, 24, 36);
    column->setSpacing(12);
    column->addWidget(new IconLabel(Icon::rules, 64, &AppPalette::textTertiary), 0, Qt::AlignHCenter);
    column->addWidget(
        centredText(appTextTheme::titleMedium, {u"还没有订阅任何规则集", u"No rule subscriptions yet"}));
    column->addWidget(
        centredText(appTextTheme::bodySmall,
                    {u"可以直接导入本地规则文件，或添加公开 HTTPS 规则源。\n"
                     u"本地文件会先在本机生效，再安全同步到云端。",
                     u"Import a local rule file, or add a public HTTPS rule source.\n"
                     u"A local file takes effect on this device first, then it is synced securely "
                     u"to the cloud."}));
    return panel;
}

// Stands in until the first load has ended or the service has something to show, whichever comes
// first.
QWidget* loadingPanel() {
    auto* panel = new Panel;
    auto* row = new QHBoxLayout(panel);
    row->setContentsMargins(16, 16, 16, 16);
    row->setSpacing(12);
    row->addWidget(new ProgressRing(22, 2.5));
    row->addWidget(new TextLabel(appTextTheme::bodySmall, &AppLocalizations::loading), 1);
    return panel;
}

} // namespace

// Some members build on others: m_retry is a button made by m_error, and m_files and both
// observers need m_services. The class has to declare them in an order that allows this, as C++
// initialises by declaration and not by this list.
RuleSubList::RuleSubList(RuleScreenServices services, QWidget* parent)
    : QWidget(parent)
    , m_services(std::move(services))
    , m_page(new PageColumn)
    , m_quota(new Panel)
    , m_quotaText(new TextLabel(appTextTheme::titleSmall))
    , m_quotaRemark(new TextLabel(appTextTheme::labelSmall))
    , m_quotaBar(new UsageBar)
    , m_globalMode(globalModeBanner({u"订阅", u"subscriptions"}))
    , m_error(new Banner(&AppPalette::danger, Icon::error, {}))
    , m_retry(m_error->addAction(&AppLocalizations::retry))
    , m_airport(new AirportRulesCard)
    , m_section(new SectionCard(&AppLocalizations::myRulesCloudSynced,
                                UiText(u"拖动 ≡ 调整优先级", u"Drag ≡ to change the priority")))
    , m_rows(new RowList(
          [this] {
              auto* row = new RuleSubscriptionRow;
              // Connected where the row is made and not where it is filled, so filling the same
              // row again doesn't add a second connection.
              connect(row, &RuleSubscriptionRow::switched, this, &RuleSubList::toggle);
              connect(row, &RuleSubscriptionRow::removeRequested, this, &RuleSubList::remove);
              return row;
          },
          [this](ListRow& row, int index) {
              // Reads the snapshot that reloadList took, so an index is valid only as long as
              // setCount has been given the size of that same snapshot.
              const RuleSubscription& subscription = m_shown.subscriptions[index];
              // The cast holds because the first function passed to RowList makes nothing but
              // RuleSubscriptionRow objects.
              static_cast<RuleSubscriptionRow&>(row).show(subscription,
                                                          m_services.rules.syncStateOf(subscription.id),
                                                          m_updatedIds.contains(subscription.id));
          }))
    , m_empty(emptyPanel())
    , m_loading(loadingPanel())
    , m_refresh(new AppButton(Icon::refresh, &AppLocalizations::refresh))
    , m_import(new AppButton(ButtonKind::outlined, importLabel))
    , m_files(this, m_services.chooseFile)
    , m_ruleChange(m_services.rules.observe([this] { reloadList(); }))
    , m_modeChange(m_services.settings.observe(&Settings::routeMode, [this](RouteMode) { reloadList(); })) {
    m_quota->setObjectName(QStringLiteral("rule_quota"));
    m_quotaBar->setObjectName(QStringLiteral("rule_quota_bar"));
    m_error->setObjectName(QStringLiteral("rule_subscriptions_error"));
    m_rows->setObjectName(QStringLiteral("rule_subscriptions"));
    m_rows->setRowHeight(rowHeight);
    // The list doesn't grow with the page; its height is set in reloadList from the number of
    // rows.
    m_rows->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_rows->setReorderable(true);
    m_refresh->setObjectName(QStringLiteral("rule_subscriptions_refresh"));
    m_import->setObjectName(QStringLiteral("rule_subscription_file_import"));
    m_import->setIcon(Icon::importFile, 18);
    m_import->setName({u"从本地文件导入分流规则", u"Import routing rules from a file"});
    auto* addButton = new AppButton(ButtonKind::filled, {u"添加订阅", u"Add Subscription"});
    addButton->setObjectName(QStringLiteral("rule_subscription_add"));
    addButton->setIcon(Icon::plus, 18);

    auto* quota = new QVBoxLayout(m_quota);
    quota->setContentsMargins(16, 16, 16, 16);
    quota->setSpacing(10);
    for (QWidget* line : std::initializer_list<QWidget*>{m_quotaText, m_quotaBar, m_quotaRemark})
        quota->addWidget(line);
    auto* buttons = new QWidget;
    auto* tools = new FlowLayout(10, buttons);
    for (AppButton* button : {addButton, m_import, m_refresh})
        tools->addWidget(button);
    m_section->addRow(m_rows);
    // The order here is the order on the page from top to bottom. Several parts are hidden at
    // times, and reloadList decides which. The casts give the list one common element type.
    for (QWidget* part :
         {buttons, m_loading, static_cast<QWidget*>(m_quota), m_globalMode, static_cast<QWidget*>(m_error),
          static_cast<QWidget*>(m_airport), m_empty, static_cast<QWidget*>(m_section)})
        m_page->add(part);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(m_page);

    connect(addButton, &QPushButton::clicked, this, &RuleSubList::add);
    connect(m_import, &QPushButton::clicked, this, &RuleSubList::importFile);
    connect(m_refresh, &QPushButton::clicked, this, &RuleSubList::refresh);
    connect(m_retry, &QPushButton::clicked, this, &RuleSubList::loadInitial);
    // The index is turned into an identifier at once, since a position may mean another
    // subscription after the next reload.
    connect(m_rows, &RowList::activated, this,
            [this](int index) { Q_EMIT opened(m_shown.subscriptions[index].id); });
    connect(m_rows, &RowList::moved, this, &RuleSubList::reorder);
    connect(m_airport, &AirportRulesCard::opened, this, &RuleSubList::opened);
    connect(m_airport, &AirportRulesCard::switched, this, &RuleSubList::toggle);
    connect(m_airport, &AirportRulesCard::copyRequested, this, &RuleSubList::copyDefaultGroup);
    // Must come before reloadList, which asks whether the banner is hidden. The first reload shows
    // what the service already knows, and loadInitial then fetches the current state.
    m_error->hide();
    reloadList();
    loadInitial();
}

// --- What is shown ---

void RuleSubList::reloadList() {
    m_shown = m_services.rules.shown();
    // Any quota or subscription already counts as known, so earlier data replaces the loading
    // panel even before the load is done. Default groups alone don't count: with nothing else
    // there, the loading panel stays above or below them until the load ends.
    const bool isKnown = !m_isLoading || m_shown.quota || !m_shown.subscriptions.isEmpty();
    m_loading->setVisible(!isKnown);
    showQuota(m_shown.quota);
    m_globalMode->setVisible(m_services.isGlobalMode());
    m_airport->setVisible(!m_shown.defaultGroups.isEmpty());
    m_airport->show(m_shown.defaultGroups, m_copyingGroupIds);
    m_section->setVisible(!m_shown.subscriptions.isEmpty());
    // After a failed load an empty snapshot proves nothing, so the error banner keeps the "no
    // subscriptions" panel away. isHidden() is used because isVisible() is false for every child
    // as long as the page itself isn't on screen.
    m_empty->setVisible(isKnown && m_error->isHidden() && m_shown.subscriptions.isEmpty() &&
                        m_shown.defaultGroups.isEmpty());
    // Exactly as tall as its rows: 5 subscriptions give 420 pixels, none give 0. The count is set
    // last, when m_shown already holds the subscriptions that the rows will read.
    m_rows->setFixedHeight(rowHeight * int(m_shown.subscriptions.size()));
    m_rows->setCount(m_shown.subscriptions.size());
}

// Without quota data the whole panel disappears and the old texts stay in it unseen.
void RuleSubList::showQuota(const std::optional<RuleQuotaStats>& quota) {
    m_quota->setVisible(quota.has_value());
    if (!quota)
        return;
    // A limit of 0 gives an empty bar instead of a division by zero, and more entries than allowed
    // still give a full bar, not more.
    const double share =
        quota->maxEntries > 0 ? std::min(1.0, double(quota->enabledEntries) / double(quota->maxEntries)) : 0;
    // Either limit is enough for the warning colour: 42,000 of 50,000 entries is a share of 0.84,
    // and 9 of 10 subscriptions is one below the limit. A share of exactly 0.8 is not scarce yet.
    const bool isScarce = share > 0.8 || quota->enabledSubscriptions >= quota->maxSubscriptions - 1;
    // The text is a function of the language's strings and can be evaluated after this call, so it
    // keeps a copy of the numbers instead of the reference.
    m_quotaText->setText([quota = *quota](const AppLocalizations& strings) {
        return UiText(u"已启用 %1/%2 个订阅 · %3/%4 条目", u"%1/%2 subscriptions enabled · %3/%4 entries")
            .in(strings)
            .arg(quota.enabledSubscriptions)
            .arg(quota.maxSubscriptions)
            .arg(formatCompactCount(quota.enabledEntries), formatCompactCount(quota.maxEntries));
    });
    m_quotaText->setColor(isScarce ? &AppPalette::danger : &AppPalette::textPrimary);
    m_quotaBar->setTone(isScarce ? &AppPalette::danger : &AppPalette::accent);
    m_quotaBar->setShare(share);
    // Entries of disabled subscriptions: a total of 1,200 with 900 enabled leaves 300 for the
    // remark, which is hidden when nothing is left over.
    const std::int64_t unused = quota->totalEntries - quota->enabledEntries;
    m_quotaRemark->setVisible(unused > 0);
    m_quotaRemark->setText([count = formatCompactCount(unused)](const AppLocalizations& strings) {
        return UiText(u"已停用 %1 条目不计入配额", u"%1 disabled entries do not count towards the quota")
            .in(strings)
            .arg(count);
    });
}

// `what` goes into the log alone; the user sees `message`. Both values are put in by a single
// arg() call, so a "%1" inside the error text is not taken for a placeholder.
void RuleSubList::tellFailure(const char* what, const std::exception_ptr& failure, QStringView scenario,
                              const UiText& message) {
    m_services.log(
        QStringLiteral("[RuleSubList] %1 failed: %2").arg(QString::fromLatin1(what), errorText(failure)));
    showRuleFailure(this, failure, scenario, message);
}

// Runs from the constructor and from the retry button in the banner. It doesn't use tellFailure,
// because this failure has to stay in view together with the way to try again.
ScopedTask RuleSubList::loadInitial() {
    const Busy busy(m_retry);
    try {
        co_await m_services.rules.refresh();
        m_error->hide();
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        m_services.log(QStringLiteral("[RuleSubList] initial load failed: ") + errorText(failure));
        m_error->setText(failureText(this, failure, u"rule-subscription-initial-load",
                                     {u"刷新失败,请稍后重试", u"Refresh failed. Please retry."}));
        m_error->show();
    }
    // Set after a failure as well, or the loading panel could stay for good. It comes before
    // reloadList, which reads it, and after the banner has been shown or hidden, which reloadList
    // reads too.
    m_isLoading = false;
    reloadList();
}

// The user's own refresh, with a toast for the result. If the call throws, m_updatedIds keeps its
// former value, as the assignment never happens.
ScopedTask RuleSubList::refresh() {
    const Busy busy(m_refresh);
    try {
        // No identifiers are selected here, whereas the detail page passes exactly one.
        m_updatedIds = co_await m_services.rules.refreshSelected({});
        // The rows of updated subscriptions are marked through m_updatedIds; after four seconds
        // the set is emptied, and the reload takes the marks away.
        m_updatedEnd = m_services.clock.after(4s, [this] {
            m_updatedIds.clear();
            reloadList();
        });
        // A successful refresh also settles a failed first load. The banner goes before the
        // reload, so that the empty panel may appear if there is still nothing to list.
        m_error->hide();
        reloadList();
        tellRefreshed(this, !m_updatedIds.isEmpty(), m_services.rules.shown().subscriptions);
    } catch (const std::exception&) {
        tellFailure("refresh", std::current_exception(), u"rule-subscription-refresh",
                    {u"刷新失败,请稍后重试", u"Refresh failed. Please retry."});
    }
}

// --- What the user does ---

ScopedTask RuleSubList::add() {
    using Answer = std::optional<RuleSubscription>;
    // The dialog gives its answer by calling `close`. m_draft belongs to the list and not to the
    // dialog, and is passed to each one that is opened.
    const auto answer = co_await showAppDialog<Answer>(this, [this](std::function<void(Answer)> close) {
        return new RuleSubAddDialog(m_services, m_draft, std::move(close));
    });
    // There are two layers of optional: the dialog may end without an answer, or with an answer
    // that holds no subscription. value_or folds both into "nothing added", and then no toast
    // appears.
    if (const Answer added = answer.value_or(std::nullopt))
        showAppSnackBar(this,
                        filled({u"已添加 \"%1\",共 %2 条规则", u"Added \"%1\" with %2 rules"}, added->name,
                               formatCompactCount(added->entryCount)),
                        SnackBarKind::success);
}

// Chooses a file, asks for a name, imports, then leaves the cloud part to showSyncOutcome. Giving
// up at either question ends it silently, and the AtWork object is released on every way out.
ScopedTask RuleSubList::importFile() {
    const AtWork importing(m_import, {u"正在导入", u"Importing"}, importLabel);
    try {
        const std::optional<ChosenRuleFile> file = co_await m_files.choose(std::nullopt);
        if (!file)
            co_return;
        // A cloud group needs at least one entry that can be uploaded, so this stops before the
        // user is asked for a name that would be of no use.
        if (file->rules.uploadableEntries.isEmpty()) {
            showAppSnackBar(this,
                            UiText(u"文件里的规则只能在本机生效，无法新建云端规则组",
                                   u"The rules of this file work on this device alone, so that the cloud can "
                                   u"have no group of them") +
                                formatSamples(localOnlyTexts(file->rules.localOnlySamples())),
                            SnackBarKind::warning);
            co_return;
        }
        const std::optional<QString> name = co_await askImportName(this, *file);
        if (!name)
            co_return;
        // Gets all entries of the file, also those that can't be uploaded. The result arrives once
        // the rules are in force here; the sync may still be running and is represented by
        // syncDone.
        const RuleFileImportResult imported =
            co_await m_services.rules.importRuleFile(*name, file->defaultAction, file->rules.entries);
        // The toast is put together from up to three parts. With 100 entries in the file, 95
        // enabled and 10 of these local, it names the 95, then the 10, then 100 - 95 = 5 skipped.
        UiText text = filled({u"已在本机启用 %1 条规则，正在同步云端",
                              u"%1 rules enabled on this device, syncing to the cloud"},
                             QString::number(imported.enabledCount));
        if (imported.localOnlyCount > 0)
            text = text + filled({u"；其中 %1 条仅本机生效、不会同步到云端",
                                  u"; %1 of them work on this device alone and are not synced"},
                                 QString::number(imported.localOnlyCount));
        if (const qsizetype skipped = file->rules.entries.size() - imported.enabledCount; skipped > 0)
            text = text + filled({u"；跳过 %1 条本机不支持的规则",
                                  u"; %1 rules skipped that this device does not support"},
                                 QString::number(skipped));
        showAppSnackBar(this, text, SnackBarKind::success);
        // Not awaited, so the import button is free again while the sync goes on.
        showSyncOutcome(imported.syncDone);
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        tellFailure(
            "file import", failure, u"rule-file-import",
            localFailureText(failure, {u"无法读取或导入规则文件", u"Couldn't read or import the rule file"}));
    }
}

// Takes the task by value: the caller ends without waiting, and a reference to its result would
// then point at nothing. An outcome without a value is treated as not synced, which is a warning
// and no error, since the rules already work here.
ScopedTask RuleSubList::showSyncOutcome(Task<OperationOutcome> synced) {
    const bool isSynced = (co_await synced).has_value();
    showAppSnackBar(this,
                    isSynced
                        ? UiText(u"规则文件已同步到云端", u"The rule file is synced to the cloud")
                        : UiText(u"规则已在本地生效；云端同步未完成，记录已保留，将在下次同步时重试",
                                 u"The rules are in force on this device. They are not in the cloud yet; the "
                                 u"next sync will try again."),
                    isSynced ? SnackBarKind::success : SnackBarKind::warning);
    co_await tellDeferredRuleReload(this, m_services.reload); // last, as the user has to do something then
}

// The identifier is taken by value, as in the other coroutines below, because a signal's argument
// may be gone once the coroutine is suspended. After success there is no reload here; that comes
// through the observer of the rules service.
ScopedTask RuleSubList::toggle(QString id, bool isOn) {
    try {
        co_await m_services.rules.setEnabled(id, isOn);
        tellDeferredRuleReload(this, m_services.reload).detach();
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        tellFailure("toggle", failure, u"rule-subscription-toggle",
                    refusalText(failure, {u"切换失败,请稍后重试", u"Toggle failed. Please retry."}));
        reloadList(); // the switch has followed the press
    }
}

// Looks the subscription up first, for its name and to be sure that it may be deleted; otherwise
// nothing happens, not even a question.
ScopedTask RuleSubList::remove(QString id) {
    const std::optional<RuleSubscription> subscription = m_services.rules.findRuleSubscription(id);
    if (!subscription || !subscription->isDeletable())
        co_return;
    const UiText message =
        filled({u"将删除 \"%1\"，此操作无法恢复。", u"\"%1\" will be deleted. This cannot be undone."},
               nameOf(*subscription));
    if (!co_await showConfirmDialog(this, {.icon = Icon::remove,
                                           .title = {u"删除规则订阅?", u"Delete rule subscription?"},
                                           .message = message,
                                           .confirmLabel = {u"删除", u"Delete"},
                                           .cancelLabel = &AppLocalizations::cancel,
                                           .isDestructive = true}))
        co_return;
    try {
        co_await m_services.rules.remove(id);
        showAppSnackBar(this, {u"已删除", u"Deleted"}, SnackBarKind::success);
        tellDeferredRuleReload(this, m_services.reload).detach();
    } catch (const std::exception&) {
        tellFailure("delete", std::current_exception(), u"rule-subscription-delete",
                    {u"删除失败,请稍后重试", u"Delete failed. Please retry."});
    }
}

// Copies a default group and opens the copy for editing. m_copyingGroupIds holds the groups being
// copied, so several different ones can run at the same time.
ScopedTask RuleSubList::copyDefaultGroup(QString groupId) {
    // A second request for the same group is dropped while the first is running; it would create a
    // second copy.
    if (m_copyingGroupIds.contains(groupId))
        co_return;
    m_copyingGroupIds.insert(groupId);
    // Passes the changed set to the airport card, which can't know otherwise that a copy has
    // begun.
    reloadList();
    // Declared outside the try block and left empty by a failure, so the clean-up below serves
    // both outcomes and only a real copy is opened.
    std::optional<RuleSubscription> copy;
    try {
        copy = co_await m_services.rules.fork(groupId);
        showAppSnackBar(this, {u"已复制为可编辑规则组", u"Copied to an editable rule group"},
                        SnackBarKind::success);
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        tellFailure("copy default group", failure, u"rule-group-copy",
                    refusalText(failure, {u"复制失败,请稍后重试", u"Copy failed. Please retry."}));
    }
    // Needed after a failure too, or the group could never be copied again from this list.
    m_copyingGroupIds.remove(groupId);
    reloadList();
    if (copy && isVisible()) // else he does something else meanwhile
        Q_EMIT editRequested(*copy);
}

// Both positions refer to the rows as shown, so the identifiers are collected from m_shown before
// anything is awaited and the snapshot can change.
ScopedTask RuleSubList::reorder(int from, int to) {
    QStringList ids;
    for (const RuleSubscription& subscription : m_shown.subscriptions)
        ids += subscription.id;
    // `to` is the place in the finished list: moving 0 to 2 in A, B, C, D gives B, C, A, D. The
    // service gets the full new order, not just the one that moved.
    ids.move(from, to);
    try {
        co_await m_services.rules.reorder(ids);
    } catch (const std::exception&) {
        tellFailure("reorder", std::current_exception(), u"rule-subscription-order",
                    {u"排序未完全保存,请稍后重试", u"Reorder was not fully saved. Please retry."});
    }
}

} // namespace vossik
