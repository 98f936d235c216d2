// Where a component writes its log lines.
#pragma once

#include <QString>
#include <functional>

namespace vossik {

using LogLine = std::function<void(const QString& line)>;

} // namespace vossik
