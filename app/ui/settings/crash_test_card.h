// Ends the client in the ways in which the core can crash, to try how crashes are reported. Only cores for
// testers can do that.
#pragma once

#include "base/async/scoped_task.h"
#include "base/log_line.h"
#include "ui/common/panel.h"

#include <vector>

namespace vossik {

struct CrashTrigger {
    QString name; // "SIGSEGV"
    std::function<void()> run;
};

class CrashTestCard : public Panel {
    Q_OBJECT

public:
    CrashTestCard(const std::vector<CrashTrigger>& triggers, LogLine log, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    ScopedTask confirmCrashTrigger(CrashTrigger trigger);

    const LogLine m_log;
    TaskScope m_scope;
};

} // namespace vossik
