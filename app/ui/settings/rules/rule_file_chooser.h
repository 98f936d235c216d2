// Lets the user choose a rule file and reads it, for pages that import one.
#pragma once

#include "base/async/scoped_task.h"
#include "routing_rules/rule_file_parse.h"
#include "ui/common/dialogs.h"
#include "ui/settings/rules/rule_texts.h"

namespace vossik {

struct ChosenRuleFile {
    RuleFileParseResult rules;
    RuleAction defaultAction = RuleAction::proxy;
    QString suggestedName;
};

class RuleFileChooser {
public:
    RuleFileChooser(const QWidget* page, std::function<Task<QString>()> chooseFile)
        : m_page(page)
        , m_chooseFile(std::move(chooseFile)) {}

    // None when the user gives up, or when there is nothing to import, which he is told. Asks what becomes of
    // rules without an action unless that is known. Fails with a RuleRefusal.
    ScopedTaskOf<std::optional<ChosenRuleFile>> choose(std::optional<RuleAction> defaultAction);

    TaskScope& taskScope() { return m_scope; }

private:
    const QWidget* m_page;
    const std::function<Task<QString>()> m_chooseFile;
    TaskScope m_scope;
};

// The first three of them in brackets; empty without any.
UiText formatSamples(const QList<UiText>& samples, const UiText& prefix = {});

// What a file holds and what will become of it, with the details on demand.
class RuleImportSummary : public QWidget {
    Q_OBJECT

public:
    RuleImportSummary(const RuleFileParseResult& rules, const UiText& note, QWidget* parent = nullptr);
};

// The question before anything of a file is taken: the summary, and above it what else is asked.
class ImportConfirmDialog : public DialogSurface {
    Q_OBJECT

public:
    ImportConfirmDialog(const UiText& title, const RuleFileParseResult& rules, const UiText& note,
                        QWidget* question = nullptr, QWidget* parent = nullptr);

Q_SIGNALS:
    void confirmed();
    void cancelled();
};

// The name of the new group; none when the user gives up.
Task<std::optional<QString>> askImportName(const QWidget* context, ChosenRuleFile file);
Task<bool> askMergeImport(const QWidget* context, RuleFileParseResult rules);

} // namespace vossik
