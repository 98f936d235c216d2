// The entries of a group of the user's own: he searches them, changes them one by one or merges a file. All
// of it is in force at once.
#pragma once

#include "rule_subscriptions/rule_entry_list.h"
#include "ui/settings/rules/rule_file_chooser.h"

namespace vossik {

class AppButton;
class Banner;
class RowList;
class SearchField;

class LocalRuleEditor : public QWidget {
    Q_OBJECT

public:
    // With an action it shows the entries with that action alone.
    LocalRuleEditor(RuleScreenServices services, const RuleSubscription& subscription,
                    std::optional<RuleAction> action, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void showEntries();
    void showPending();
    ScopedTask addEntry();
    ScopedTask changeAction(RuleEntry entry, RuleAction action);
    ScopedTask deleteEntry(RuleEntry entry);
    ScopedTask importFile();
    ScopedTask mergeRules(RuleFileParseResult rules);
    // Of a change that is in force: has the connection take it, and tells when the service does not get it.
    void follow(const LocalMutationResult& edit);
    ScopedTask watchSyncOutcome(Task<OperationOutcome> synced);
    void tellFailure(const char* what, const std::exception_ptr& failure, const UiText& message);

    RuleScreenServices m_services;
    const QString m_subscriptionId;
    RuleEntryList m_entries;
    RuleEntry m_newEntry; // the next one begins so: with the last action, and what could not be added
    Banner* m_pending;
    SearchField* m_search;
    AppButton* m_import;
    RowList* m_rows;
    Banner* m_error;
    AppButton* m_more;
    RuleFileChooser m_files;
    Subscription m_entryChange;
    Subscription m_ruleChange;
    TaskScope m_scope;
};

} // namespace vossik
