// How pages fit the width of the window.
#pragma once

#include <QMargins>

class QBoxLayout;
class QWidget;

namespace vossik {

// A window of this width has the tabs in its header; below it they stand at the lower edge.
inline constexpr int headerFromWidth = 960;

bool isCompactWidth(const QWidget* context);
bool isWideWidth(const QWidget* context);

// Space around a page's content, and between its sections.
int pagePadding(const QWidget* context);
QMargins pagePaddingInsets(const QWidget* context);
int sectionSpacing(const QWidget* context);

// For a row that begins further inside than it ends: a margin of the toolkit's own would stay on its side in
// a right-to-left language. Call it before the row is filled.
void setRowMargins(QBoxLayout& row, int start, int end, int vertical);

} // namespace vossik
