// What a panel that follows the debug log shows: the log while there is one, else how logging stands.
#pragma once

#include "foundation/debug_log.h"

namespace vossik {

// The panel's page loads the log and says how logging stands.
class DebugLogView {
public:
    struct Page {
        std::function<QString()> statusText;
        std::function<void()> startRefresh;
        std::function<void()> stopRefresh;
    };
    DebugLogView(DebugLog& log, Page page);

    const Notifier<QString>& text() const { return m_text; }

private:
    void follow(bool isOn);

    const Page m_page;
    Notifier<QString> m_text;
    Subscription m_session;
    Subscription m_shownText;
};

} // namespace vossik
