// What the system asks of the look of all programs.
#pragma once

#include <QtGlobal>

namespace vossik {

// Whether the system asks programs not to animate.
bool systemReducesMotion();
// The same for us; the variable is for those who want to see how it looks.
inline bool reducedMotion() {
    return qEnvironmentVariableIntValue("VOSSIK_REDUCED_MOTION") != 0 || systemReducesMotion();
}

// The milliseconds that an animation takes here: none when the system asks for reduced motion.
inline int reducedMotionDuration(int milliseconds) {
    return reducedMotion() ? 0 : milliseconds;
}

// Whether programs are to be light rather than dark.
bool systemIsLight();

} // namespace vossik
