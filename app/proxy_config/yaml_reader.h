// Reads YAML documents from outside into plain values.
#pragma once

#include "base/json.h"

namespace vossik {

// The first document of the text; none when it cannot be read, is nested too deeply, or repeats far more
// through aliases than it holds. A mapping whose keys are not all texts reads as null, except the outermost,
// which loses these keys.
std::optional<Json> readYaml(QStringView text, JsonLimits limits);

} // namespace vossik
