// The value that crosses a method channel: it keeps the kinds of numbers, text and null apart.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <variant>
#include <vector>

namespace vossik {

struct Value;
using ValueList = std::vector<Value>;
using ValueMap = std::map<std::string, Value>;

// Null is std::monostate; text is UTF-8. Use std::get_if and std::holds_alternative on it.
struct Value : std::variant<std::monostate, bool, std::int32_t, std::int64_t, double, std::string, ValueList,
                            ValueMap> {
    using variant::variant;
};

} // namespace vossik
