/*
 * Asks Windows whether client areas are animated; a failed query gives false.
 */
#include "ui/common/motion.h"

#include <windows.h>

namespace vossik {

bool reducedMotion() {
    BOOL animated = TRUE;
    return SystemParametersInfoW(SPI_GETCLIENTAREAANIMATION, 0, &animated, 0) && !animated;
}

} // namespace vossik
