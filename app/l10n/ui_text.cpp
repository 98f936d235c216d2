#include "l10n/ui_text.h"

namespace vossik {

UiText::UiText(QStringView chinese, QStringView english)
    : m_build([chinese = chinese.toString(), english = english.toString()](const AppLocalizations& strings) {
        return localeIsChinese(strings) ? chinese : english;
    }) {}

QString UiText::in(const QObject* context) const {
    const AppLocalizations* strings = m_build ? appStringsOf(context) : nullptr;
    return in(strings ? *strings : lookupStringsForLocale({QStringLiteral("en"), {}}));
}

} // namespace vossik
