#include "engine/project.h"
#include "engine/system.h"
#include "runner/windows/command_line.h"
#include "runner/windows/engine_host_window.h"
#include "runner/windows/single_instance.h"
#include <atomic>
#include <cstdio>
#include <io.h>
#include <iostream>
#include <objbase.h>

namespace vossik {

namespace {

// Libraries are loaded from the program's folder and the system's alone, never from the working folder.
void HardenDllSearchPath() {
    SetDllDirectoryW(L"");
    using SetDefaultDllDirectories = BOOL(WINAPI*)(DWORD);
    const auto setDirectories = reinterpret_cast<SetDefaultDllDirectories>(reinterpret_cast<void*>(
        GetProcAddress(GetModuleHandleW(L"kernel32.dll"), "SetDefaultDllDirectories")));
    if (setDirectories)
        setDirectories(LOAD_LIBRARY_SEARCH_APPLICATION_DIR | LOAD_LIBRARY_SEARCH_SYSTEM32);
}

void routeOutputToConsole() {
    if (!freopen("CONOUT$", "w", stdout))
        _dup2(_fileno(stdout), 1);
    if (!freopen("CONOUT$", "w", stderr))
        _dup2(_fileno(stdout), 2);
    std::ios::sync_with_stdio();
    resyncOutputStreams();
}

// Where the console's own thread finds the window.
std::atomic<HWND> mainWindow = nullptr;

// The user has pressed Ctrl+C in the console or closes it: the client quits as for an installer.
BOOL WINAPI quitWithConsole(DWORD event) {
    if (!mainWindow)
        return FALSE; // the system ends the program
    SendMessageW(mainWindow, WM_ENDSESSION, TRUE, ENDSESSION_CLOSEAPP);
    // The system ends the program after a few seconds, or at once when this returns.
    if (event == CTRL_CLOSE_EVENT)
        Sleep(INFINITE);
    return TRUE;
}

void AttachDebugConsole() {
    if (AllocConsole())
        routeOutputToConsole();
}

void prepareConsole() {
    // Output that the caller has redirected stays where it goes.
    const bool redirected = GetFileType(GetStdHandle(STD_OUTPUT_HANDLE)) != FILE_TYPE_UNKNOWN;
    if (AttachConsole(ATTACH_PARENT_PROCESS)) {
        if (!redirected)
            routeOutputToConsole();
    } else if (IsDebuggerPresent()) {
        AttachDebugConsole();
    }
    SetConsoleCtrlHandler(quitWithConsole, TRUE);
}

int runMainWindow(const std::vector<std::string>& arguments) {
    EngineProject project(L"data");
    project.entryArguments = arguments;
    EngineHostWindow window(project);
    if (!window.create(WindowTitle, {10, 10}, {1280, 720})) {
        MessageBoxW(
            nullptr,
            L"The program cannot start, because a part of it is missing or damaged. Please install it again.",
            WindowTitle, MB_OK | MB_ICONERROR);
        return 1;
    }
    window.setQuitWhenClosed(true);
    mainWindow = window.windowHandle();
    MSG message;
    while (GetMessageW(&message, nullptr, 0, 0) > 0) {
        TranslateMessage(&message);
        DispatchMessageW(&message);
    }
    CoUninitialize();
    return 0;
}

} // namespace

} // namespace vossik

int WINAPI wWinMain(HINSTANCE, HINSTANCE, wchar_t*, int) {
    using namespace vossik;
    HardenDllSearchPath();
    const std::vector<std::string> arguments = CollectEntrypointArguments();
    if (!becomeOnlyInstance(arguments))
        return 0;
    // At the end of the session any program may still stop it. This one goes last, so that until then the
    // others have their way through it.
    SetProcessShutdownParameters(0x100, 0);
    prepareConsole();
    CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
    const int exitCode = runMainWindow(arguments);
    // An ordinary exit ends the other threads wherever they are, and only then destroys the variables of this
    // one: Qt's would wait for ever for a lock that such a thread held.
    fflush(nullptr);
    TerminateProcess(GetCurrentProcess(), UINT(exitCode));
    return exitCode;
}
