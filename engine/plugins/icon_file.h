// Icons of windows and of the tray.
#pragma once

#include <QIcon>

namespace vossik {

// The pictures of a file up to 64 pixels: larger ones are for file managers, and take more memory than all
// others. Fails with an Error where there is none.
QIcon readIcon(const QString& path);

} // namespace vossik
