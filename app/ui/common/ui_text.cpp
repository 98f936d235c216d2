#include "ui/common/ui_text.h"

#include <QEvent>

namespace vossik {

UiText::UiText(QStringView chinese, QStringView english)
    : m_build([chinese = chinese.toString(), english = english.toString()](const AppLocalizations& strings) {
        return strings.localeName().startsWith(u"zh") ? chinese : english;
    }) {}

QString UiText::in(const QObject* context) const {
    const AppLocalizations* strings = m_build ? appStringsOf(context) : nullptr;
    return in(strings ? *strings : lookupStringsForLocale({QStringLiteral("en"), {}}));
}

FollowingText::FollowingText(QWidget* owner, std::function<void(const QString&)> show)
    : m_owner(owner)
    , m_show(std::move(show)) {
    owner->installEventFilter(this);
}

void FollowingText::set(const UiText& text) {
    m_text = text;
    m_show(m_text.in(m_owner));
}

bool FollowingText::eventFilter(QObject*, QEvent* event) {
    if ((event->type() == QEvent::LanguageChange || event->type() == QEvent::Polish) &&
        m_text.followsLanguage())
        m_show(m_text.in(m_owner));
    return false;
}

} // namespace vossik
