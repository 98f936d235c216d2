// Where a component writes its log lines.
#pragma once

#include <QString>
#include <functional>

namespace vossik {

using LogLine = std::function<void(const QString& line)>;

// Where errors go that must be found later although no log is kept. Returns at once and never fails.
using JournalLine = std::function<void(const QString& category, const QString& message)>;

} // namespace vossik
