// The client's encrypted log and its last errors, for as long as the service lets the user see them.
#pragma once

#include "base/async/scoped_task.h"
#include "diagnostics/debug_access.h"
#include "foundation/debug_log_view.h"
#include "foundation/error_journal.h"
#include "ui/common/app_button.h"
#include "ui/common/panel.h"
#include "ui/common/text_label.h"
#include "ui/common/value_row.h"

namespace vossik {

class ClientLogCard : public Panel {
    Q_OBJECT

public:
    ClientLogCard(DebugAccess& access, DebugLog& log, ErrorJournal& journal, Clock& clock,
                  QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    // How logging stands, while there are no lines to show.
    QString debugLogStatusText() const;
    // Empty until there is something in it.
    QString currentLogFilePath() const;
    void showText(const QString& text);
    ScopedTask refreshClientLogs();
    ScopedTask askService();
    // What there is, unless another session has begun since.
    void publish(int session);
    void clearClientLogs();

    DebugAccess& m_access;
    DebugLog& m_log;
    ErrorJournal& m_journal;
    Clock& m_clock;
    AppButton* m_copy;
    AppButton* m_refresh;
    TextLabel* m_file;
    AppButton* m_clear;
    LogBox* m_lines;
    QStringList m_ownSections;
    QString m_serviceSection;
    QString m_serviceMessage; // in place of lines
    bool m_isServiceAsked = false;
    Timer m_timer;
    std::optional<DebugLogView> m_view;
    Subscription m_textChange;
    TaskScope m_scope;
};

} // namespace vossik
