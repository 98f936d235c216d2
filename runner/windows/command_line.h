// The program's own arguments as UTF-8 text.
#pragma once

#include <string>
#include <vector>

namespace vossik {

// Without the program's name.
std::vector<std::string> CollectEntrypointArguments();

// Empty when the text is no valid UTF-16, never a part or a replacement of it.
std::string Utf8FromUtf16(const wchar_t* text);

} // namespace vossik
