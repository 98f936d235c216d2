// An application in the client's own style, for benchmarks of screens.
#pragma once

#include "ui/common/app_style.h"

#include <QApplication>

namespace vossik {

inline std::shared_ptr<const AppTheme> themeOf(bool isLight) {
    const BrandColorScheme& scheme = defaultScheme(isLight);
    return std::make_shared<AppTheme>(buildAppTheme(scheme, defaultGradients(isLight), scheme.surface));
}

struct StyledApplication {
    StyledApplication() { QApplication::setStyle(new AppStyle(themeOf(true))); }
    int argumentCount = 0;
    QApplication application{argumentCount, nullptr};
};

// Left to the system at the end: a program has only one in its life.
inline void makeApplication() {
    static const auto* application = new StyledApplication;
    Q_UNUSED(application);
}

} // namespace vossik
