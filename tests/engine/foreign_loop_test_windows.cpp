// Qt inside a message loop that knows nothing of it, as the runner has one.
#include "base/async/clock.h"
#include "engine/engine.h"
#include "engine/plugins/deep_links.h"
#include "engine/plugins/plugins.h"
#include "engine/plugins/register_plugins.h"
#include "engine/plugins/window_manager.h"
#include "engine/system.h"
#include "engine/view.h"
#include "engine/view_controller.h"
#include <QPointer>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryDir>
#include <QTimer>
#include <gtest/gtest.h>
#include <thread>

namespace vossik {

// False when it took longer than three minutes.
static bool runLoopUntil(const std::function<bool()>& done) {
    // A timer without a window puts WM_TIMER into the queue of this thread, so GetMessageW wakes
    // up even when nothing else arrives.
    const UINT_PTR limit = SetTimer(nullptr, 0, 180'000, nullptr);
    bool inTime = true;
    MSG message;
    // The condition is looked at before each wait, so it is noticed only after a message. What
    // changes it must therefore come through this loop.
    while (inTime && !done() && GetMessageW(&message, nullptr, 0, 0) > 0) {
        // Only the limit's own timer message ends the wait: it has no window and carries the id
        // that SetTimer returned. Timers of Qt or of a window pass through.
        inTime = message.hwnd || message.message != WM_TIMER || message.wParam != limit;
        TranslateMessage(&message);
        DispatchMessageW(&message);
    }
    KillTimer(nullptr, limit);
    return inTime;
}

namespace {

// All that the application needs of an event loop, started at once.
struct LoopWork {
    LoopWork() {
        QTimer::singleShot(20, &context, [this] { timer = true; });
        // The call is queued from another thread but runs in the thread of context, so the loop
        // has to be woken from outside and the flag needs no lock.
        worker = std::thread([this] {
            QMetaObject::invokeMethod(&context, [this] { wokenByWorker = true; }, Qt::QueuedConnection);
        });
        // Without a port the system picks a free one, so serverPort() can be read only after
        // listening.
        server.listen(QHostAddress::LocalHost);
        QObject::connect(&server, &QTcpServer::newConnection,
                         [this] { server.nextPendingConnection()->write("x"); });
        QObject::connect(&socket, &QTcpSocket::readyRead, [this] { received = true; });
        socket.connectToHost(QHostAddress::LocalHost, server.serverPort());
        // deleteLater() is called from a queued call, so the deletion is ordered during event
        // handling and the loop has to come round to carry it out.
        QMetaObject::invokeMethod(&context, [this] { deletedLater->deleteLater(); }, Qt::QueuedConnection);
    }
    // The join comes before the members are destroyed, so the worker can no longer use context.
    // Destroying a thread that is still joinable would end the program.
    ~LoopWork() { worker.join(); }

    // deletedLater is a QPointer, which turns null by itself once the object is gone.
    bool isDone() const { return timer && wokenByWorker && received && !deletedLater; }

    QObject context;
    std::thread worker;
    QTcpServer server;
    QTcpSocket socket;
    QPointer<QObject> deletedLater = new QObject;
    bool timer = false;
    bool wokenByWorker = false;
    bool received = false;
};

// A window as the runner makes it, with an application library in it that shows it.
struct RunnerWindow {
    RunnerWindow() {
        WNDCLASSW windowClass{};
        windowClass.lpfnWndProc = handleMessage;
        windowClass.lpszClassName = L"RunnerWindow";
        // The result is not looked at: the next RunnerWindow in the same process finds the name
        // already registered and can use it.
        RegisterClassW(&windowClass);
        window = CreateWindowExW(0, windowClass.lpszClassName, L"", WS_OVERLAPPEDWINDOW, 10, 10, 900, 700,
                                 nullptr, nullptr, nullptr, nullptr);
        // Messages sent while the window is being created come before this line. handleMessage
        // then finds no runner and leaves them to DefWindowProcW.
        SetWindowLongPtrW(window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(this));
        EngineProject project(L"test_application/data");
        project.entryArguments = {folder.filePath(QStringLiteral("report")).toStdString(), "show"};
        controller = std::make_unique<ViewController>(900, 700, project);
        // The plugins must be registered before a loop runs, because the application starts in it
        // and needs them.
        registerRunnerPlugins(*controller->engine());
        SetParent(controller->view()->nativeWindow(), window);
    }
    ~RunnerWindow() {
        // If the window was closed earlier, the pointer is already null. Otherwise DestroyWindow
        // delivers WM_DESTROY before it returns, so the controller goes while this object is still
        // whole.
        if (window)
            DestroyWindow(window);
    }

    static LRESULT CALLBACK handleMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
        auto* runner = reinterpret_cast<RunnerWindow*>(GetWindowLongPtrW(window, GWLP_USERDATA));
        // The controller sees a message first, and a result from it ends the handling. This is how
        // a prevented close never reaches DefWindowProcW, which would destroy the window.
        if (runner && runner->controller)
            if (const auto result =
                    runner->controller->handleTopLevelWindowProc(window, message, wparam, lparam))
                return *result;
        // The controller is released while its parent window still exists. Clearing window keeps
        // the destructor from destroying it twice and tells a test that it has closed.
        if (runner && message == WM_DESTROY) {
            runner->controller.reset();
            runner->window = nullptr;
        }
        return DefWindowProcW(window, message, wparam, lparam);
    }

    QTemporaryDir folder;
    HWND window = nullptr;
    std::unique_ptr<ViewController> controller;
};

} // namespace

TEST(ForeignLoop, DrivesTimersWorkersSocketsAndDeferredDeletes) {
    const LoopWork work;
    EXPECT_TRUE(runLoopUntil([&] { return work.isDone(); }));
}

TEST(ForeignLoop, DrivesThemWhileAMenuIsOpen) {
    RunnerWindow runner;
    ShowWindow(runner.window, SW_SHOW);
    const LoopWork work;
    // TrackPopupMenu runs a message loop of its own, so runLoopUntil cannot watch the work. This
    // timer has to fire inside that loop and closes the menu when all is done.
    QTimer poll;
    QObject::connect(&poll, &QTimer::timeout, [&] {
        if (work.isDone())
            EndMenu();
    });
    poll.start(10);
    // A plain Windows timer closes the menu after three minutes even if nothing of Qt runs, so a
    // failure shows in the last check and not as a hang.
    SetTimer(runner.window, 1, 180'000, [](HWND, UINT, UINT_PTR, DWORD) { EndMenu(); });
    const HMENU menu = CreatePopupMenu();
    AppendMenuW(menu, MF_STRING, 1, L"Item");
    TrackPopupMenu(menu, 0, 50, 50, 0, runner.window, nullptr);
    DestroyMenu(menu);
    EXPECT_TRUE(work.isDone());
}

TEST(ForeignLoop, ShowsTheApplicationAndTellsItOfAPreventedClose) {
    RunnerWindow runner;
    // The window was created hidden, so it becomes visible only when the application shows it.
    ASSERT_TRUE(runLoopUntil([&] { return IsWindowVisible(runner.window); }));
    WindowManager& manager = runner.controller->engine()->plugins().windowManager;
    int requests = 0;
    const auto subscription =
        manager.events.listen([&](WindowEvent event) { requests += event == WindowEvent::Close; });
    manager.setPreventClose(true);
    PostMessageW(runner.window, WM_CLOSE, 0, 0);
    EXPECT_TRUE(runLoopUntil([&] { return requests == 1; }));
    EXPECT_TRUE(IsWindow(runner.window));

    manager.setPreventClose(false);
    PostMessageW(runner.window, WM_CLOSE, 0, 0);
    EXPECT_TRUE(runLoopUntil([&] { return !runner.window; }));
}

TEST(ForeignLoop, HoldsTheEndOfTheSessionUntilTheApplicationIsReady) {
    RunnerWindow runner;
    SystemClock clock;
    int finished = 0;
    auto& beforeSessionEnds = runner.controller->engine()->plugins().windowManager.beforeSessionEnds;
    beforeSessionEnds = [&]() -> Task<> {
        // The inner lambda captures nothing and gets its references as parameters, which are kept
        // with the coroutine. Captures would live in the lambda object, which may be gone when the
        // task resumes.
        return [](Clock& clock, int& finished) -> Task<> {
            co_await clock.sleep(std::chrono::milliseconds(300));
            ++finished;
        }(clock, finished);
    };
    EXPECT_TRUE(SendMessageW(runner.window, WM_QUERYENDSESSION, 0, ENDSESSION_LOGOFF));
    // FALSE means that the session goes on, so the task must not run. With TRUE below,
    // SendMessageW returns only after the 300 ms have passed, which is why finished can be checked
    // right after it.
    SendMessageW(runner.window, WM_ENDSESSION, FALSE, ENDSESSION_LOGOFF); // another program has refused
    EXPECT_EQ(finished, 0);
    SendMessageW(runner.window, WM_ENDSESSION, TRUE, ENDSESSION_LOGOFF);
    EXPECT_EQ(finished, 1);

    const Completer<> never;
    // This task never finishes, so the message returns only because the wait for it has a limit.
    beforeSessionEnds = [&] { return never.task(); };
    SendMessageW(runner.window, WM_ENDSESSION, TRUE, 0); // comes back
    // The function refers to locals that are destroyed before runner, so it is removed before they
    // go.
    beforeSessionEnds = nullptr;
}

TEST(ForeignLoop, TakesTheLoginLinkOfASecondStart) {
    RunnerWindow runner;
    QStringList links;
    const auto subscription = runner.controller->engine()->plugins().deepLinks.links.listen(
        [&](const QString& link) { links << link; });
    // Of the arguments of the second start only the link arrives, and it comes through the message
    // loop, not during the call.
    handOverLink(runner.window, {"--verbose", "tolvenarx://login?token=t&airport=a"});
    EXPECT_TRUE(runLoopUntil([&] { return !links.isEmpty(); }));
    EXPECT_EQ(links, QStringList{QStringLiteral("tolvenarx://login?token=t&airport=a")});
}

} // namespace vossik
