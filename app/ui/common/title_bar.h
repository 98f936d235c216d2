// The title bar that the client draws itself. What covers the pages leaves it free or has one more of its
// own, so that the window can always be moved and closed.
#pragma once

#include <functional>

class QWidget;

namespace vossik {

// `make` gives another one for the same window.
void setTitleBar(QWidget& window, std::function<QWidget*()> make);
// As high as the present page has it. Tells the window by a change of its dynamic properties.
void setTitleBarHeight(QWidget& window, int height);

// Where the page begins below it; 0, and null, where the system draws it.
int titleBarBottom(const QWidget& window);
QWidget* makeTitleBar(const QWidget& window);

} // namespace vossik
