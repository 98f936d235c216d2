// Where the rule code writes its log lines; called on whatever thread the rules are read.
#pragma once

#include <QString>
#include <functional>

namespace vossik {

using LogLine = std::function<void(const QString& line)>;

} // namespace vossik
