// Reads YAML documents from outside into plain values.
#pragma once

#include "base/json.h"

namespace vossik {

struct YamlDocument {
    Json value;
    // Where reading ended too early, as "line 3, column 7"; empty when all was read. Then the value of a
    // mapping has the members that were whole by then.
    QString error;
};

// The first document of the text; null when there is none. What is nested too deeply, or repeats far more
// through aliases than it holds, is an error like any other. Keys that are numbers or flags are read as
// texts. Only a mapping on the third level, where the entries of the outer lists stand, reads as null with
// such a key.
YamlDocument readYaml(QStringView text, JsonLimits limits);

} // namespace vossik
