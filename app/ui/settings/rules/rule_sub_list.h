// All rules beside those of the airport's own connection: what the user subscribes to, what he has written,
// and the airport's groups, with how much of his allowance they take.
#pragma once

#include "ui/settings/rules/rule_file_chooser.h"
#include "ui/settings/rules/rule_sub_add_dialog.h"

class QVBoxLayout;

namespace vossik {

class AirportRulesCard;
class AppButton;
class Banner;
class PageColumn;
class RowList;
class SectionCard;
class UsageBar;

class RuleSubList : public QWidget {
    Q_OBJECT

public:
    explicit RuleSubList(RuleScreenServices services, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

Q_SIGNALS:
    void opened(const QString& subscriptionId);
    void editRequested(const RuleSubscription& subscription);

private:
    void reloadList();
    void showQuota(const std::optional<RuleQuotaStats>& quota);
    ScopedTask loadInitial();
    ScopedTask refresh();
    ScopedTask add();
    ScopedTask importFile();
    ScopedTask showSyncOutcome(Task<OperationOutcome> synced);
    ScopedTask toggle(QString id, bool isOn);
    ScopedTask remove(QString id);
    ScopedTask copyDefaultGroup(QString groupId);
    ScopedTask reorder(int from, int to);
    void tellFailure(const char* what, const std::exception_ptr& failure, QStringView scenario,
                     const UiText& message);

    RuleScreenServices m_services;
    RuleSubscriptions::Shown m_shown;
    bool m_isLoading = true;
    QSet<QString> m_copyingGroupIds; // the airport's groups
    QSet<QString> m_updatedIds;      // by the refresh just made
    const std::shared_ptr<RuleSubAddDialog::Draft> m_draft = std::make_shared<RuleSubAddDialog::Draft>();
    PageColumn* m_page;
    Panel* m_quota;
    TextLabel* m_quotaText;
    TextLabel* m_quotaRemark;
    UsageBar* m_quotaBar;
    QWidget* m_globalMode;
    Banner* m_error;
    AppButton* m_retry;
    AirportRulesCard* m_airport;
    SectionCard* m_section;
    RowList* m_rows;
    QWidget* m_empty;
    QWidget* m_loading;
    AppButton* m_refresh;
    AppButton* m_import;
    RuleFileChooser m_files;
    Timer m_updatedEnd;
    Subscription m_ruleChange;
    Subscription m_modeChange;
    TaskScope m_scope;
};

} // namespace vossik
