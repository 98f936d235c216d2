#include "runner/windows/command_line.h"

#include <windows.h>
// Needs windows.h before it.
#include <shellapi.h>

namespace vossik {

std::vector<std::string> CollectEntrypointArguments() {
    int count = 0;
    wchar_t** arguments = CommandLineToArgvW(GetCommandLineW(), &count);
    if (!arguments)
        return {};
    std::vector<std::string> converted;
    for (int i = 1; i < count; ++i)
        converted.push_back(Utf8FromUtf16(arguments[i]));
    LocalFree(arguments);
    return converted;
}

std::string Utf8FromUtf16(const wchar_t* text) {
    if (!text)
        return {};
    const int size =
        WideCharToMultiByte(CP_UTF8, WC_ERR_INVALID_CHARS, text, -1, nullptr, 0, nullptr, nullptr);
    if (size <= 0) {
        wchar_t message[128];
        swprintf(message, 128, L"[TolvenarX] Utf8FromUtf16 size probe failed, GetLastError=%lu\n",
                 GetLastError());
        OutputDebugStringW(message);
        return {};
    }
    std::string converted(size - 1, '\0');
    if (size > 1 && WideCharToMultiByte(CP_UTF8, WC_ERR_INVALID_CHARS, text, int(wcslen(text)),
                                        converted.data(), size - 1, nullptr, nullptr) == 0)
        return {};
    return converted;
}

} // namespace vossik
