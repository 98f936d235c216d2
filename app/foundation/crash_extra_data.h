// What a crash report tells beside the crash itself: of bounded size, and without what is private.
#pragma once

#include "base/json.h"

namespace vossik {

// The object with texts, lists and nested objects cut and redacted; at most 64 entries and 16 KiB, the
// important ones first.
Json sanitizedCrashData(const Json& data);

// At most so many units of the text, and a mark when there were more.
QString truncated(const QString& text, qsizetype limit);

} // namespace vossik
