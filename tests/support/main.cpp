// Entry of every test program: one application object, no display needed.
#include "base/async/task.h"
#include "base/error.h"
#include "tests/support/async.h"

#include <QApplication>
#include <QTimer>
#include <gmock/gmock.h>
#ifdef Q_OS_WIN
#include <windows.h>
#endif
#if __has_feature(thread_sanitizer)
#include "tests/support/thread_sanitizer.h"
#endif

namespace vossik {

// A test ends with all that it started, and fails when a task failed and nobody looked.
class TaskWatch : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override {
        setUnobservedFailureHandler([](std::exception_ptr failure) {
            ADD_FAILURE() << "Nobody looked at this failure of a task: "
                          << errorTypeName(failure).toStdString() << ": " << errorText(failure).toStdString();
        });
    }
    void OnTestEnd(const testing::TestInfo&) override { settle(); }
};

// Notices stay until the test has looked, however long that takes on a busy machine. A test that sets their
// time to 0 sees them go, and so does one that needs the place where they stand.
class NoticeHold : public QObject {
    bool eventFilter(QObject* watched, QEvent* event) override {
        return event->type() == QEvent::Timer && watched->parent() &&
               watched->parent()->objectName() == u"app_feedback_toast" &&
               static_cast<QTimer*>(watched)->interval() > 0 && !qApp->property("noticesGo").toBool();
    }
};

} // namespace vossik

// The fonts that Qt keeps to its end: fontconfig holds their parts by offsets, which the check for leaks
// cannot follow.
extern "C" const char* __lsan_default_suppressions();
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libfontconfig";
}

int main(int argc, char** argv) {
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    vossik::NoticeHold noticeHold;
    application.installEventFilter(&noticeHold);
    testing::InitGoogleMock(&argc, argv);
    testing::UnitTest::GetInstance()->listeners().Append(new vossik::TaskWatch);
    const int exitCode = RUN_ALL_TESTS();
#ifdef Q_OS_WIN // as the program ends: see runner/windows/entry_windows.cpp
    fflush(nullptr);
    TerminateProcess(GetCurrentProcess(), UINT(exitCode));
#endif
    return exitCode;
}
