// What the service knows of the language of rules: the one place where it uses the client's own code.
#pragma once

#include <nlohmann/json.hpp>
#include <string>

namespace standin {

// From the JSON form of the service's answer.
std::string encodeRulePack(const std::string& json, const std::string& airport);

// The same for a list of entries: {"host", "action"}, the latter may be missing. Equal content at an equal
// time gives equal bytes.
std::string encodeRuleEntries(const nlohmann::json& entries, const std::string& defaultAction,
                              const std::string& airport, int64_t time);

// The entries of a file; those without an action of their own have none here either.
nlohmann::json readRuleFile(const std::string& text);

// {"form"} by which the service tells rules apart, or {"reason"} why it does not take this one.
nlohmann::json checkRule(const std::string& host);

} // namespace standin
