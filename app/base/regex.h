// Regular expressions with the meaning that ECMAScript gives them, on Unicode text.
#pragma once

#include <QRegularExpression>

namespace vossik {

// Used like any QRegularExpression. `$` is the very end of the text (with MultilineOption also the end of
// each line), `\s` knows every Unicode blank, and `.` stops at every line end. Throws an ArgumentError for a
// pattern that is none. A text with half a surrogate pair never matches: see wellFormed() in base/text.h.
QRegularExpression regex(QStringView pattern, QRegularExpression::PatternOptions options = {});

} // namespace vossik
