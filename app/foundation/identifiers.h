// Identifiers that no two events, requests or installations share.
#pragma once

#include "base/random.h"

#include <QString>

namespace vossik {

// A version-4 UUID: "0f8fad5b-d9cb-469f-a165-70867728950e".
QString randomUuid(RandomSource& random);

// The prefix as a word of "a"-"z", "0"-"9", "_" and "-", then "-" and a random UUID; the UUID alone when
// nothing is left of the prefix.
QString makeIdentifier(QStringView prefix, RandomSource& random, int longestPrefix = 96);

} // namespace vossik
