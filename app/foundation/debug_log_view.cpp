/*
 * Merges the log's shown text and the page's status text into one text, and runs the page's
 * refresh while a session is open. Empty shown text is skipped, so the panel is not blanked when a
 * session ends; follow then sets the status.
 */
#include "foundation/debug_log_view.h"

namespace vossik {

DebugLogView::DebugLogView(DebugLog& log, Page page)
    : m_page(std::move(page))
    , m_text(log.shownText().value().isEmpty() ? m_page.statusText() : log.shownText().value())
    , m_session(log.isEnabled().observe([this](bool isOn) { follow(isOn); }))
    , m_shownText(log.shownText().observe([this](const QString& text) {
        if (!text.isEmpty())
            m_text.set(text);
    })) {
    if (log.session())
        m_page.startRefresh();
}

void DebugLogView::follow(bool isOn) {
    m_text.set(m_page.statusText());
    isOn ? m_page.startRefresh() : m_page.stopRefresh();
}

} // namespace vossik
