// How often a test repeats its random rounds. #include "tests/support/rounds.h"
#pragma once

#include <QtGlobal>

namespace vossik {

// Few each time; by hand as many as one likes, with VOSSIK_TEST_ROUNDS=500.
inline int roundsOr(int usual) {
    return qEnvironmentVariableIsSet("VOSSIK_TEST_ROUNDS")
               ? qEnvironmentVariableIntValue("VOSSIK_TEST_ROUNDS")
               : usual;
}

} // namespace vossik
