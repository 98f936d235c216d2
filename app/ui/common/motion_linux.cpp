#include "ui/common/motion.h"

namespace vossik {

// The desktops have no common setting for it.
bool reducedMotion() {
    return false;
}

} // namespace vossik
