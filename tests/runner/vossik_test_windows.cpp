// Starts the real program, with an application library that writes down what the runner tells it.
#include "runner/windows/win32_window.h"
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QProcess>
#include <QSettings>
#include <QTemporaryDir>
#include <QThread>
#include <aclapi.h>
#include <gtest/gtest.h>
#include <io.h>

namespace vossik {
namespace {

// Asks every 20 ms until the condition holds or the time is up. The condition comes first, so one
// that already holds costs no wait. Used with EXPECT_FALSE it lasts the whole time, since only
// then is it known that nothing happened.
template <class Condition>
bool soon(Condition condition, int milliseconds = 180'000) {
    QElapsedTimer time;
    time.start();
    while (!condition()) {
        if (time.hasExpired(milliseconds))
            return false;
        QThread::msleep(20);
    }
    return true;
}

// Null while no such window exists. Looked up afresh at each use, because every test starts a new
// process with a new window.
HWND runnerWindow() {
    return FindWindowW(Win32Window::ClassName, nullptr);
}

// As an installer does that needs one of the program's files.
void askToQuit() {
    // Has no captures, so that it can serve as the callback of EnumWindows; the message to send
    // travels in the LPARAM. It returns TRUE for windows of other processes too, as FALSE would
    // end the enumeration.
    const auto tell = [](HWND window, LPARAM message) -> BOOL {
        DWORD process = 0, ours = 0;
        GetWindowThreadProcessId(runnerWindow(), &ours);
        GetWindowThreadProcessId(window, &process);
        if (process == ours)
            SendMessageW(window, UINT(message), TRUE, ENDSESSION_CLOSEAPP);
        return TRUE;
    };
    // All windows are asked before the first is told, the order in which Windows ends a session.
    // SendMessageW waits for each answer, so the second pass begins only when the first is done.
    EnumWindows(tell, WM_QUERYENDSESSION);
    EnumWindows(tell, WM_ENDSESSION);
}

// Owns one run of the program and the file it reports to. Tests steer the run by its arguments and
// window messages, and read the results from the lines of the report.
class Runner {
public:
    // The arguments as they stand on the command line.
    explicit Runner(const QString& arguments) {
        const QString folder = QCoreApplication::applicationDirPath();
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        // The tests may run on another platform plugin; the program must choose its own to have
        // real windows.
        environment.remove(QStringLiteral("QT_QPA_PLATFORM"));
        // The program lies in a folder below the tests, so their folder goes first in PATH for it
        // to find the libraries there.
        environment.insert(QStringLiteral("PATH"), folder + u';' + environment.value(QStringLiteral("PATH")));
        m_process.setProcessEnvironment(environment);
        m_process.setProcessChannelMode(QProcess::ForwardedChannels);
        m_process.setProgram(folder + QStringLiteral("/test_application/vossik.exe"));
        // Native arguments reach the command line untouched. With setArguments() Qt would add
        // quotes of its own, and a test could not give broken or unusual text. The quoted path of
        // the report always comes first.
        m_process.setNativeArguments(u'"' + reportFile() + QStringLiteral("\" ") + arguments);
        m_process.start();
    }
    ~Runner() {
        // kill() does not wait. exitCode() does, so that the process has ended before its folder
        // is removed and the next test looks for a window.
        m_process.kill();
        exitCode();
    }

    QStringList report() const {
        // Empty until the program has made the file. It is read whole each time, so tests wait for
        // a number of lines or for a certain line.
        QFile file(reportFile());
        if (!file.open(QFile::ReadOnly))
            return {};
        return QString::fromUtf8(file.readAll()).split(u'\n', Qt::SkipEmptyParts);
    }
    bool reports(const QString& line) const {
        return soon([&] { return report().contains(line); });
    }
    // -1 when it does not end. Not with `waitForFinished`, within which Wine now and then calls a notifier
    // that Qt has deleted.
    int exitCode(int milliseconds = 180'000) {
        const bool hasEnded = soon(
            [&] {
                // QProcess learns of the end through the event loop, which nothing else runs here;
                // without this the state would stay at Running.
                QCoreApplication::processEvents();
                return m_process.state() == QProcess::NotRunning;
            },
            milliseconds);
        return hasEnded ? m_process.exitCode() : -1;
    }

private:
    QString reportFile() const { return m_folder.filePath(QStringLiteral("report.txt")); }

    // Declared before the process, hence destroyed after it, when nothing holds the report file
    // open any more.
    QTemporaryDir m_folder;
    QProcess m_process;
};

TEST(Vossik, ASecondStartBringsTheFirstToTheFront) {
    Runner first(QStringLiteral("show"));
    ASSERT_TRUE(first.reports(QStringLiteral("\"show\"")));
    const HWND window = runnerWindow();
    // Not both at once: Wine then loses the keyboard's focus, and with it the front, to the desktop.
    for (const bool isMinimized : {true, false}) {
        if (isMinimized)
            ShowWindow(window, SW_MINIMIZE);
        else
            SetWindowPos(window, nullptr, 9000, 9000, 0, 0, SWP_NOSIZE | SWP_NOZORDER);
        // The links end in 1 and then 0, so the line from the first round cannot pass for that of
        // the second.
        const QString link = QStringLiteral("tolvenarx://login?token=%1").arg(isMinimized);
        QElapsedTimer time;
        time.start();
        Runner second(link);
        EXPECT_EQ(second.exitCode(), 0);
        // Measured from before the start to the end of the second instance, so one that leaves at
        // once after handing over its link fails here.
        EXPECT_GE(time.elapsed(), 2900);
        EXPECT_TRUE(first.reports(link));
        // The link overtakes the posted wish to come to the front.
        EXPECT_TRUE(soon([&] {
            // In front, not minimized and on some display: the last two undo what each round did
            // to the window.
            return GetForegroundWindow() == window && !IsIconic(window) &&
                   MonitorFromWindow(window, MONITOR_DEFAULTTONULL);
        }));
    }
    PostMessageW(window, WM_CLOSE, 0, 0);
    EXPECT_EQ(first.exitCode(), 0);
}

TEST(Vossik, TellsTheUserWhenTheOtherInstanceHasNoWindow) {
    // Of the same title and class as the program's, but in a program of another name.
    class OtherProgramsWindow : public Win32Window {
    } other;
    ASSERT_TRUE(other.create(L"vossik", {0, 0}, {200, 200}));

    // An ACL without entries grants access to nobody, whereas a missing one would grant it to
    // everybody. The program then finds the mutex but may not open it.
    ACL nobody;
    InitializeAcl(&nobody, sizeof(nobody), ACL_REVISION);
    SECURITY_DESCRIPTOR descriptor;
    InitializeSecurityDescriptor(&descriptor, SECURITY_DESCRIPTOR_REVISION);
    SetSecurityDescriptorDacl(&descriptor, TRUE, &nobody, FALSE);
    SECURITY_ATTRIBUTES denied{sizeof(denied), &descriptor, FALSE};

    // The first round leaves the mutex open to the program, the second denies it. Both must lead
    // to the same message.
    for (SECURITY_ATTRIBUTES* access : {static_cast<SECURITY_ATTRIBUTES*>(nullptr), &denied}) {
        const HANDLE mutex = CreateMutexW(access, FALSE, L"Local\\TolvenarX_SingleInstance_vossik");
        Runner runner(QStringLiteral("show"));
        HWND box = nullptr;
        EXPECT_TRUE(soon([&] {
            // #32770 is the class of Windows dialogs, and 0xFFFF the id of the text in a message
            // box. The box is sought again on each try; until it is there the text stays empty and
            // does not match.
            box = FindWindowW(L"#32770", L"vossik");
            wchar_t text[200] = {};
            SendDlgItemMessageW(box, 0xFFFF, WM_GETTEXT, 200, reinterpret_cast<LPARAM>(text));
            return std::wstring(text) == L"Nembra is already starting, stopping, or running. Please wait a "
                                         L"moment and try again.";
        }));
        // The same as a press of OK, without which the program would wait in its message box.
        PostMessageW(box, WM_COMMAND, IDOK, 0);
        EXPECT_EQ(runner.exitCode(), 0);
        // The name must be free before the next round: CreateMutexW ignores the access given to it
        // when the mutex already exists.
        CloseHandle(mutex);
    }
}

TEST(Vossik, WaitsForAnInstanceThatHasStartedItInItsPlace) {
    const HANDLE mutex = CreateMutexW(nullptr, FALSE, L"Local\\TolvenarX_SingleInstance_vossik");
    // While this event exists beside the mutex, the program waits quietly instead of showing the
    // message box of the test above.
    const HANDLE sign = CreateEventW(nullptr, TRUE, FALSE, L"Local\\Succession_vossik.exe");
    Runner runner(QStringLiteral("show"));
    // Still running after five seconds, and without a box. Only when both handles are closed does
    // it go on to start the application.
    EXPECT_EQ(runner.exitCode(5000), -1);
    EXPECT_FALSE(FindWindowW(L"#32770", L"vossik"));
    CloseHandle(sign);
    CloseHandle(mutex);
    EXPECT_TRUE(runner.reports(QStringLiteral("\"show\"")));
}

TEST(Vossik, HandsOnItsArgumentsAndPowerEvents) {
    Runner runner(QStringLiteral("\"two words\" ") + QChar(0xD800) + QStringLiteral(" \u00e9"));
    // The lone surrogate has no UTF-8 form and arrives as an empty argument, so the one after it
    // keeps its place.
    ASSERT_TRUE(runner.reports(QStringLiteral("\"two words\" \"\" \"\u00e9\"")));
    // Sent, not posted, so each event is handled before the next. Four events give three lines, as
    // the change of power status is not passed on; with the line of arguments that makes four.
    for (const WPARAM event :
         {PBT_APMSUSPEND, PBT_APMPOWERSTATUSCHANGE, PBT_APMRESUMEAUTOMATIC, PBT_APMRESUMESUSPEND})
        SendMessageW(runnerWindow(), WM_POWERBROADCAST, event, 0);
    EXPECT_TRUE(soon([&] { return runner.report().size() == 4; }));
    EXPECT_EQ(runner.report().mid(1),
              (QStringList{QStringLiteral("systemWillSleep"), QStringLiteral("systemDidWake"),
                           QStringLiteral("systemDidWake")}));
}

TEST(Vossik, LoadsNoPluginsThatOtherProgramsName) {
    const QString foreign = QStringLiteral("C:/windows");
    // Set in the tests' own environment, which Runner copies, and removed at the end so that later
    // runs do not inherit it.
    qputenv("QT_PLUGIN_PATH", foreign.toUtf8());
    Runner runner(QStringLiteral("plugins"));
    EXPECT_TRUE(soon([&] { return runner.report().size() == 2; }));
    EXPECT_FALSE(runner.report().value(1).contains(foreign, Qt::CaseInsensitive));
    qunsetenv("QT_PLUGIN_PATH");
}

TEST(Vossik, PlacesItsWindowByTheResolutionOfTheDisplay) {
    struct Case {
        int dpi;
        const char* created;
        const char* smallest;
    };
    // At 144 dpi everything is 1.5 times as large: 1280x720 at 10, 10 becomes 1920x1080 at 15, 15,
    // and the smallest size of 800x600 becomes 1200x900. At 120 dpi the factor is 1.25, and 12.5
    // is cut to 12.
    for (const Case& c : {Case{144, "height=1080 minimized=false visible=false width=1920 x=15 y=15",
                               "height=900 minimized=false visible=false width=1200 x=100 y=100"},
                          Case{120, "height=900 minimized=false visible=false width=1600 x=12 y=12",
                               "height=750 minimized=false visible=false width=1000 x=100 y=100"}}) {
        QSettings desktop(QStringLiteral("HKEY_CURRENT_USER\\Control Panel\\Desktop"),
                          QSettings::NativeFormat);
        desktop.setValue(QStringLiteral("LogPixels"), c.dpi);
        // The registry must hold the value before the program starts and reads it.
        desktop.sync();
        Runner runner(QStringLiteral("get set get show set"));
        EXPECT_TRUE(soon([&] { return runner.report().size() == 5; }));
        // The first "set" moves the hidden window and answers true; the second comes after "show"
        // and is turned down with false.
        EXPECT_EQ(runner.report().mid(1),
                  (QStringList{QString::fromLatin1(c.created), QStringLiteral("true"),
                               QString::fromLatin1(c.smallest), QStringLiteral("false")}));
        desktop.remove(QStringLiteral("LogPixels"));
    }
}

// Wine scales all displays alike, but has windows that know of no scale. The picture is put into one of them,
// and so comes back from a display of another scale.
TEST(Vossik, FitsThePictureThatComesFromAnotherScale) {
    QSettings desktop(QStringLiteral("HKEY_CURRENT_USER\\Control Panel\\Desktop"), QSettings::NativeFormat);
    desktop.setValue(QStringLiteral("LogPixels"), 144);
    desktop.sync();
    Runner runner(QStringLiteral("show"));
    ASSERT_TRUE(soon([] { return IsWindowVisible(runnerWindow()); }));
    const HWND view = GetWindow(runnerWindow(), GW_CHILD), picture = GetWindow(view, GW_CHILD);
    ASSERT_TRUE(soon([&] { return IsWindowVisible(picture); }));
    SendMessageW(picture, WM_NULL, 0, 0); // its first size is settled
    // Only windows created under this setting know of no scale, so it is put back right after the
    // one that needs it.
    const auto before = SetThreadDpiAwarenessContext(DPI_AWARENESS_CONTEXT_UNAWARE);
    const HWND unscaled = CreateWindowW(L"STATIC", L"", WS_OVERLAPPEDWINDOW, 0, 0, 500, 500, nullptr, nullptr,
                                        nullptr, nullptr);
    SetThreadDpiAwarenessContext(before);
    SetParent(picture, unscaled);
    // Sent by hand after each change of parent, so the test does not depend on the system to send
    // it.
    SendMessageW(picture, WM_DPICHANGED_AFTERPARENT, 0, 0);
    SetParent(picture, view);
    SendMessageW(picture, WM_DPICHANGED_AFTERPARENT, 0, 0);
    EXPECT_TRUE(soon([&] {
        RECT room{}, taken{};
        GetWindowRect(view, &room);
        GetWindowRect(picture, &taken);
        return EqualRect(&room, &taken);
    }));
    DestroyWindow(unscaled);
    desktop.remove(QStringLiteral("LogPixels"));
}

TEST(Vossik, KeepsTheSizeThatAMaximizedWindowComesBackTo) {
    Runner runner(QStringLiteral("get show maximize get"));
    EXPECT_TRUE(soon([&] { return runner.report().size() == 3; }));
    // The two answers may differ in visibility alone: the size and place told for a maximized
    // window are those it will return to.
    EXPECT_EQ(runner.report().value(2), runner.report().value(1).replace(QStringLiteral("visible=false"),
                                                                         QStringLiteral("visible=true")));
}

TEST(Vossik, OpensTheMenuOfItsWindowByKeysAndMouse) {
    // The menu belongs to another process, so its state is read from the thread that owns the
    // window.
    const auto isMenuOpen = [] {
        GUITHREADINFO state{};
        state.cbSize = sizeof state;
        return GetGUIThreadInfo(GetWindowThreadProcessId(runnerWindow(), nullptr), &state) &&
               (state.flags & GUI_INMENUMODE);
    };
    Runner runner(QStringLiteral("show menu"));
    EXPECT_TRUE(soon(isMenuOpen));
    PostMessageW(runnerWindow(), WM_CANCELMODE, 0, 0);
    EXPECT_TRUE(soon([&] { return !isMenuOpen(); }));

    // Bit 29 of a key message says that Alt is held, which makes this Alt+Space. It goes to the
    // picture, the innermost window.
    constexpr LPARAM withAlt = 1 << 29;
    const HWND picture = GetWindow(GetWindow(runnerWindow(), GW_CHILD), GW_CHILD);
    PostMessageW(picture, WM_SYSKEYDOWN, VK_SPACE, withAlt);
    EXPECT_TRUE(soon(isMenuOpen));
}

TEST(Vossik, QuitsForAnInstallerAndWithItsConsoleWhateverIsOpen) {
    const int output = _dup(1), errors = _dup(2); // which the change of the console takes away
    FreeConsole();
    AllocConsole(); // else others would hear it too
    // The new console replaces the standard handles, so descriptors 1 and 2 are led back to where
    // the tests wrote before.
    _dup2(output, 1);
    _dup2(errors, 2);
    // Ctrl+C reaches every process on the console, the tests included. Returning TRUE marks it as
    // handled, which keeps them running.
    const PHANDLER_ROUTINE stay = [](DWORD) -> BOOL { return TRUE; };
    SetConsoleCtrlHandler(stay, TRUE);
    for (const bool isInstaller : {true, false}) {
        Runner runner(QStringLiteral("show ask"));
        // A window that is visible but disabled has a modal dialog open, so quitting is tried with
        // a question unanswered.
        EXPECT_TRUE(soon([] { return IsWindowVisible(runnerWindow()) && !IsWindowEnabled(runnerWindow()); }));
        if (isInstaller)
            askToQuit();
        else
            GenerateConsoleCtrlEvent(CTRL_C_EVENT, 0);
        EXPECT_EQ(runner.exitCode(), 0);
        EXPECT_TRUE(runner.report().contains(QStringLiteral("quit")));
    }
    SetConsoleCtrlHandler(stay, FALSE);
}

TEST(Vossik, ResizesByBordersOfItsOwnOnWindows7) {
    const RECT window{100, 100, 300, 300};
    struct Case {
        POINT point;
        LRESULT part;
    };
    // The borders are 8 pixels wide: with the left edge at 100, 107 is border and 108 is not; with
    // the right edge at 300, 292 is border and 291 is not. Where two borders meet, the corner
    // wins.
    for (const Case& c :
         {Case{{107, 292}, HTBOTTOMLEFT}, Case{{108, 291}, HTCLIENT}, Case{{107, 107}, HTTOPLEFT},
          Case{{292, 107}, HTTOPRIGHT}, Case{{292, 292}, HTBOTTOMRIGHT}, Case{{107, 200}, HTLEFT},
          Case{{292, 200}, HTRIGHT}, Case{{200, 107}, HTTOP}, Case{{200, 292}, HTBOTTOM}})
        EXPECT_EQ(FramelessHitTest(window, c.point), c.part) << c.point.x << ", " << c.point.y;
}

// These wait for the runner's real timer of 8 s.
TEST(Vossik, ShowsAWindowThatTheApplicationNeverShows) {
    QElapsedTimer time;
    time.start();
    Runner runner{QString()};
    EXPECT_TRUE(soon([] { return IsWindowVisible(runnerWindow()); }));
    // The window must not appear before the timer either, so the time counts from before the
    // start.
    EXPECT_GE(time.elapsed(), 8000);
}

TEST(Vossik, LeavesAWindowHiddenThatTheApplicationHid) {
    Runner runner(QStringLiteral("show hide get"));
    // The second line answers "get", which follows "hide", so the window has been hidden by then.
    // The 9 s that follow outlast the timer.
    ASSERT_TRUE(soon([&] { return runner.report().size() == 2; }));
    EXPECT_FALSE(soon([] { return IsWindowVisible(runnerWindow()); }, 9000));
}

} // namespace
} // namespace vossik
