// Texts that are made of others, and follow the language as a whole:
//
//   label->setText(filled({u"共 %1 条", u"%1 entries"}, QString::number(count)));
#pragma once

#include "l10n/ui_text.h"

#include <QList>

namespace vossik {

// With the values in its places %1, %2 …
template <std::convertible_to<UiText>... Values>
UiText filled(const UiText& text, const Values&... values) {
    return [text, ... values = UiText(values)](const AppLocalizations& strings) {
        return text.in(strings).arg(values.in(strings)...);
    };
}

inline UiText operator+(const UiText& first, const UiText& second) {
    return
        [first, second](const AppLocalizations& strings) { return first.in(strings) + second.in(strings); };
}

inline UiText joined(const QList<UiText>& texts, const UiText& separator) {
    return [texts, separator](const AppLocalizations& strings) {
        QStringList parts;
        for (const UiText& text : texts)
            parts += text.in(strings);
        return parts.join(separator.in(strings));
    };
}

} // namespace vossik
