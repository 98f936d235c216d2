// How pages fit the width of the window.
#pragma once

#include <QMargins>

class QWidget;

namespace vossik {

bool isCompactWidth(const QWidget* context);
bool isWideWidth(const QWidget* context);

// Space around a page's content, and between its sections.
int pagePadding(const QWidget* context);
QMargins pagePaddingInsets(const QWidget* context);
int sectionSpacing(const QWidget* context);

} // namespace vossik
