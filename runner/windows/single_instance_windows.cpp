#include "runner/windows/single_instance.h"

#include "base/succession.h"
#include "engine/system.h"
#include "runner/windows/win32_window.h"
#include <algorithm>
#include <shlobj.h>
#include <string_view>

namespace vossik {

namespace {

constexpr int MutexRetries = 30;
constexpr DWORD RetryPause = 100;

enum class InstanceMutex { Ours, HeldByAnother, Unavailable };

// Our handle stays open for the life of the process.
InstanceMutex takeInstanceMutex() {
    const std::wstring name = std::wstring(L"Local\\TolvenarX_SingleInstance_") + WindowTitle;
    const HANDLE mutex = CreateMutexW(nullptr, FALSE, name.c_str());
    const DWORD error = GetLastError();
    if (!mutex) // A client that runs as administrator denies us its mutex.
        return error == ERROR_ACCESS_DENIED ? InstanceMutex::HeldByAnother : InstanceMutex::Unavailable;
    if (error != ERROR_ALREADY_EXISTS)
        return InstanceMutex::Ours;
    CloseHandle(mutex);
    return InstanceMutex::HeldByAnother;
}

bool isOnlyInstance() {
    InstanceMutex mutex = takeInstanceMutex();
    for (int retry = 0; mutex == InstanceMutex::HeldByAnother && retry < MutexRetries; ++retry) {
        if (retry > 0)
            Sleep(RetryPause);
        // One that has started us in its place ends its connection first, however long that takes. It starts
        // an administrator: whoever else opens the client meanwhile is shown the one that runs.
        if (IsUserAnAdmin() && Succession::isUnderWay())
            retry = 0;
        mutex = takeInstanceMutex();
        if (mutex == InstanceMutex::Unavailable)
            OutputDebugStringW(L"[TolvenarX] CreateMutexW NULL during retry, failing open\n");
    }
    return mutex != InstanceMutex::HeldByAnother;
}

std::wstring GetOwnExecutablePath() {
    std::wstring path(MAX_PATH, L'\0');
    for (;;) {
        const DWORD length = GetModuleFileNameW(nullptr, path.data(), DWORD(path.size()));
        if (length < path.size() - 1) {
            path.resize(length);
            return path;
        }
        path.resize(path.size() * 2);
    }
}

std::wstring GetProcessImagePath(DWORD processId) {
    const HANDLE process = OpenProcess(PROCESS_QUERY_LIMITED_INFORMATION, FALSE, processId);
    if (!process)
        return {};
    std::wstring path(MAX_PATH, L'\0');
    DWORD length = DWORD(path.size());
    while (!QueryFullProcessImageNameW(process, 0, path.data(), &length)) {
        if (GetLastError() != ERROR_INSUFFICIENT_BUFFER) {
            length = 0;
            break;
        }
        path.resize(path.size() * 2);
        length = DWORD(path.size());
    }
    CloseHandle(process);
    path.resize(length);
    return path;
}

std::wstring_view FileNamePart(std::wstring_view path) {
    return path.substr(path.find_last_of(L"\\/") + 1);
}

bool IsSiblingInstanceWindow(HWND window, const std::wstring& ownPath) {
    DWORD processId = 0;
    GetWindowThreadProcessId(window, &processId);
    if (processId == 0 || processId == GetCurrentProcessId() || ownPath.empty())
        return false;
    const std::wstring path = GetProcessImagePath(processId);
    const std::wstring_view name = FileNamePart(path), ownName = FileNamePart(ownPath);
    return !path.empty() && CompareStringOrdinal(name.data(), int(name.size()), ownName.data(),
                                                 int(ownName.size()), TRUE) == CSTR_EQUAL;
}

bool HasRunnerWindowClass(HWND window) {
    wchar_t name[128];
    const int length = GetClassNameW(window, name, 128);
    return length > 0 && std::wstring_view(name, length) == Win32Window::ClassName;
}

void moveOntoPrimaryDisplay(HWND window) {
    MONITORINFO monitor{};
    monitor.cbSize = sizeof(monitor);
    RECT bounds{};
    if (!GetMonitorInfoW(MonitorFromPoint({0, 0}, MONITOR_DEFAULTTOPRIMARY), &monitor) ||
        !GetWindowRect(window, &bounds))
        return;
    const RECT& work = monitor.rcWork;
    const LONG workWidth = work.right - work.left, workHeight = work.bottom - work.top;
    const LONG width = std::min(bounds.right - bounds.left, workWidth);
    const LONG height = std::min(bounds.bottom - bounds.top, workHeight);
    if (width <= 0 || height <= 0)
        return;
    SetWindowPos(window, nullptr, work.left + (workWidth - width) / 2, work.top + (workHeight - height) / 2,
                 width, height, SWP_NOZORDER | SWP_NOACTIVATE);
}

} // namespace

HWND FindSiblingWindow() {
    struct Search {
        std::wstring ownPath = GetOwnExecutablePath();
        HWND found = nullptr;

        bool accepts(HWND window) const {
            return IsSiblingInstanceWindow(window, ownPath) && HasRunnerWindowClass(window);
        }
    } search;
    const HWND titled = FindWindowW(nullptr, WindowTitle);
    if (titled && search.accepts(titled))
        return titled;
    const auto visit = [](HWND window, LPARAM parameter) -> BOOL {
        auto& search = *reinterpret_cast<Search*>(parameter);
        if (!search.accepts(window))
            return TRUE;
        search.found = window;
        return FALSE;
    };
    EnumWindows(visit, reinterpret_cast<LPARAM>(&search));
    return search.found;
}

void bringToFront(HWND window) {
    ShowWindowAsync(window, IsIconic(window) ? SW_RESTORE : SW_SHOW); // it may not answer
    if (!MonitorFromWindow(window, MONITOR_DEFAULTTONULL))
        moveOntoPrimaryDisplay(window);
    SetForegroundWindow(window);
}

static bool answers(HWND window) {
    constexpr UINT patienceMs = 10'000;
    DWORD_PTR result = 0;
    return SendMessageTimeoutW(window, WM_NULL, 0, 0, SMTO_NORMAL, patienceMs, &result) ||
           GetLastError() == ERROR_ACCESS_DENIED; // one that runs as administrator
}

UINT bringToFrontMessage() {
    static const UINT message = RegisterWindowMessageW(L"TolvenarX_BringToFront");
    return message;
}

bool becomeOnlyInstance(const std::vector<std::string>& arguments) {
    if (isOnlyInstance())
        return true;
    if (const HWND sibling = FindSiblingWindow()) {
        if (!answers(sibling)) {
            MessageBoxW(nullptr,
                        L"The client is running but does not answer. Wait a moment, or end it in the Task "
                        L"Manager, then start it again.",
                        WindowTitle, MB_ICONWARNING | MB_SETFOREGROUND);
            return false;
        }
        bringToFront(sibling);
        // A window that runs as administrator does not let us move it, but it can be asked.
        AllowSetForegroundWindow(ASFW_ANY);
        PostMessageW(sibling, bringToFrontMessage(), 0, 0);
        handOverLink(sibling, arguments);
        return false;
    }
    OutputDebugStringW(L"[TolvenarX] sibling holds mutex but has no window, blocking duplicate startup\n");
    MessageBoxW(nullptr,
                L"Nembra is already starting, stopping, or running. Please wait a moment and try again.",
                WindowTitle, MB_ICONINFORMATION | MB_SETFOREGROUND);
    return false;
}

} // namespace vossik
