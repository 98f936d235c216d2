// Finds what a user would not let pass in a window as it stands there.
#pragma once

#include <QStringList>

class QWidget;

namespace vossik {

// A line for each: what is wrong, where, and the text or the figures. It looks for
//   - texts that are cut off, shortened without a tooltip, or painted over each other
//   - texts with too little contrast to what is painted behind them
//   - controls that lie over each other or outside of what they stand in, or are too small to hit
//   - controls that Tab never reaches or not in their order, that don't show when it does, or that have no
//   name
//     for screen readers
//   - areas that scroll sideways
// The keyboard goes once through the whole window for it.
QStringList findFaults(QWidget& window);

} // namespace vossik
