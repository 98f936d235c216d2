// Reads YAML documents from outside into plain values.
#pragma once

#include "base/json.h"

namespace vossik {

// The first document of the text; none when it cannot be read, is nested too deeply, or repeats far more
// through aliases than it holds. Keys that are numbers or flags are read as texts. Only a mapping on the
// third level, where the entries of the outer lists stand, reads as null with such a key.
std::optional<Json> readYaml(QStringView text, JsonLimits limits);

} // namespace vossik
