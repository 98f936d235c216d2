// The client's own style, for benchmarks of screens.
#pragma once

#include "ui/common/app_style.h"

#include <QApplication>

namespace vossik {

inline std::shared_ptr<const AppTheme> themeOf(bool isLight) {
    const BrandColorScheme& scheme = defaultScheme(isLight);
    return std::make_shared<AppTheme>(buildAppTheme(scheme, defaultGradients(isLight), scheme.surface));
}

// All that is made after it has the client's look.
inline void useClientStyle() {
    if (!qobject_cast<AppStyle*>(QApplication::style()))
        QApplication::setStyle(new AppStyle(themeOf(true)));
}

} // namespace vossik
