/*
 * Asks Windows, anew at each call, whether animations are turned off and whether apps are to be
 * light.
 */
#include "ui/common/system_look.h"

#include <QSettings>
#include <windows.h>

namespace vossik {

bool systemReducesMotion() {
    BOOL animated = TRUE;
    // If the query fails, animations count as wanted.
    return SystemParametersInfoW(SPI_GETCLIENTAREAANIMATION, 0, &animated, 0) && !animated;
}

bool systemIsLight() {
    const QSettings personal(
        QStringLiteral(
            "HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize"),
        QSettings::NativeFormat);
    // Light if the value is missing.
    return personal.value(QStringLiteral("AppsUseLightTheme"), 1).toInt() != 0;
}

} // namespace vossik
