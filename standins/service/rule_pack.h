// Writes the binary form of a list of routing rules.
#pragma once

#include <string>

namespace standin {

// From the JSON form of the service's answer.
std::string encodeRulePack(const std::string& json, const std::string& airport);

} // namespace standin
