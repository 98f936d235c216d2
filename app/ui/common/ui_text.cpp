/*
 * Keeps a widget's text in the widget's language. The text is stored unresolved and shown through
 * a callback; an event filter on the widget shows it again once the strings that belong to the
 * widget are others than those last used.
 */
#include "ui/common/ui_text.h"

#include <QEvent>

namespace vossik {

QString labelledValue(const QString& label, const QString& value) {
    constexpr QChar isolate(0x2068), endOfIsolate(0x2069);
    // The isolating characters keep "1.50 MB" in its own order within a right-to-left line.
    return label + QStringLiteral(": ") + (label.isRightToLeft() ? isolate + value + endOfIsolate : value);
}

FollowingText::FollowingText(QWidget* owner, std::function<void(const QString&)> show)
    : m_owner(owner)
    , m_show(std::move(show)) {
    owner->installEventFilter(this);
}

void FollowingText::set(const UiText& text) {
    m_text = text;
    show();
}

void FollowingText::show() {
    m_language = appStringsOf(m_owner);
    m_show(m_text.in(m_owner));
}

bool FollowingText::eventFilter(QObject*, QEvent* event) {
    // Also when it is shown, since it may have been polished before it came into its window.
    const QEvent::Type type = event->type();
    if ((type == QEvent::LanguageChange || type == QEvent::Polish || type == QEvent::Show) &&
        m_text.followsLanguage() && appStringsOf(m_owner) != m_language)
        show();
    // The widget still has to handle the event itself.
    return false;
}

} // namespace vossik
