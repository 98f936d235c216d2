// One of the tools: a button that runs it, and below what it has found out.
#pragma once

#include "base/async/scoped_task.h"
#include "ui/common/app_button.h"
#include "ui/common/panel.h"
#include "ui/common/text_label.h"

namespace vossik {

class ToolSectionCard : public Panel {
    Q_OBJECT

public:
    // Gives what is shown in the end. It is a coroutine of the card, and ends with it.
    using Tool = std::function<ScopedTaskOf<QString>(ToolSectionCard* card)>;

    // `input` is what the user has to enter first.
    ToolSectionCard(const UiText& title, const UiText& runLabel, Tool tool, QWidget* input = nullptr,
                    QWidget* parent = nullptr);

    // Also while the tool is still at work.
    void setOutput(const QString& output);
    void run();

    const AppLocalizations& strings() const;
    TaskScope& taskScope() { return m_scope; }

Q_SIGNALS:
    void busyChanged(bool isBusy);

private:
    ScopedTask runTool();

    const Tool m_tool;
    AppButton* m_copy;
    AppButton* m_run;
    TextLabel* m_output;
    TaskScope m_scope;
};

} // namespace vossik
