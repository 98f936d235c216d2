// What the system asks of the look of all programs.
#pragma once

namespace vossik {

// Whether the system asks programs not to animate.
bool reducedMotion();

// The milliseconds that an animation takes here: none when the system asks for reduced motion.
inline int reducedMotionDuration(int milliseconds) {
    return reducedMotion() ? 0 : milliseconds;
}

// Whether programs are to be light rather than dark.
bool systemIsLight();

} // namespace vossik
