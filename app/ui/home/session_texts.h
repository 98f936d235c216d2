// Past connections in words: for the history, and for the log that users copy.
#pragma once

#include "foundation/connection_history_record.h"

namespace vossik {

// "2026-12-31 08:30"
QString formatSessionTime(const QDateTime& date);
// "512 KB", "12.34 MB", "1.50 GB"
QString formatTrafficMb(double megabytes);
// "2h 0m 7s"
QString formatSessionDuration(std::int64_t seconds);

QString buildSessionLog(const ConnectionHistoryRecord& session);
// A line for each destination; empty when none was recorded.
QString formatAccessedDomains(const std::vector<Json>& entries);
// Both together.
QString fullSessionText(const ConnectionHistoryRecord& session);

} // namespace vossik
