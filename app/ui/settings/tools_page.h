// The tools that tell why a network does not work. Whom the service lets do so sees the client's log there
// too.
#pragma once

#include "ui/common/notices.h"
#include "ui/common/page_column.h"
#include "ui/settings/client_log_card.h"
#include "ui/settings/crash_test_card.h"
#include "ui/settings/debug_access_dialog.h"
#include "ui/settings/network_tools.h"

namespace vossik {

// Names the page. Pressing the title five times and then the subtitle three times asks for the log.
class ToolsHeader : public QWidget {
    Q_OBJECT

public:
    explicit ToolsHeader(QWidget* parent = nullptr);

    void setDebugging(bool isOn);

Q_SIGNALS:
    void debugRequested();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void countPress(bool isOnTitle);

    TextLabel* m_title;
    TextLabel* m_subtitle;
    StatusChip* m_badge;
    bool m_isDebugging = false;
    int m_titlePresses = 0;
    int m_subtitlePresses = 0;
};

class ToolsPage : public PageColumn {
    Q_OBJECT

public:
    struct Services {
        NetworkTools network;
        SpeedTest::Services speedTest;
        DebugAccess& access;
        DebugLog& log;
        ErrorJournal& journal;
        // None of a core for users.
        std::function<std::vector<CrashTrigger>()> crashTriggers;
    };
    explicit ToolsPage(Services services, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    void addNetworkTools();
    ToolSectionCard* addTool(const UiText& title, const UiText& runLabel, ToolSectionCard::Tool tool,
                             QWidget* input = nullptr);
    void showDebugging(bool isOn);
    ScopedTask openDebugAccessDialog();

    const Services m_services;
    SpeedTest m_speedTest;
    SpeedTestMode m_speedTestMode = SpeedTestMode::standard;
    ToolsHeader* m_header;
    Banner* m_debugBanner;
    ClientLogCard* m_logs;
    QWidget* m_crashTests = nullptr;
    Subscription m_debugChange;
    TaskScope m_scope;
};

} // namespace vossik
