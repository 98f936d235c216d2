// Who writes in Arabic or Hindi may type other digits than those that programs read.
#pragma once

#include <QString>

namespace vossik {

inline QString withLatinDigits(QString text) {
    for (QChar& character : text)
        if (const int digit = character.digitValue(); digit >= 0)
            character = QChar(u'0' + digit);
    return text;
}

} // namespace vossik
