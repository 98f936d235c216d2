/*
 * Tests when the client offers an update, how long it keeps quiet after the user put one off, and
 * what it tells somebody who asks. The fixture sets the service's answer to the update check, then
 * open() creates the offers over a real window and lets the first check run. Time is moved by
 * hours on a fake clock. Dialogs are counted as children of the window, so one that was closed
 * must be really deleted before the next count.
 */
#include "shell/update_offers.h"

#include "tests/account/account_bench.h"
#include "tests/foundation/no_core.h"
#include "tests/support/fake_plugins.h"
#include "tests/support/plain_error_sources.h"
#include "ui/home/update_dialog.h"

#include <QLabel>
#include <QPushButton>

namespace vossik {

using namespace std::chrono_literals;

struct UpdateOffersTest : AccountBench {
    UpdateOffersTest() {
        calls.answers[check] = {
            {"has_update", true},
            {"latest_version", "2.4.0"},
            {"download_urls", {{{"name", "Installer"}, {"url", "https://localhost/vossik.exe"}}}}};
        window.show();
    }
    // As the pages of somebody who is signed in open.
    void open() {
        // Built here and not with the fixture, so that a test can change the answer or record a
        // skip before the first check.
        offers.emplace(UpdateOffers::Services{updates, fakes.urlLauncher, errors, clock}, &window);
        pass(2s);
    }
    void pass(std::chrono::seconds time) {
        clock.advance(time);
        settle();
    }
    qsizetype dialogs() const { return window.findChildren<UpdateDialog*>().size(); }
    // The last button of the dialog is the one that puts the update off. Deferred deletions are
    // sent by hand, as the closed dialog would otherwise still be found and counted.
    void putOff() {
        window.findChild<UpdateDialog*>()->findChildren<QPushButton*>().last()->click();
        settle();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    const QString check = QStringLiteral("app.check_update");
    NoCore core;
    AppRuntimeInfo runtimeInfo{{QStringLiteral("2.0.0"), QStringLiteral("1"), {}}, core, logLine};
    UpdateService updates{{.calls = calls,
                           .preferences = client.preferences,
                           .clock = clock,
                           .runtimeInfo = runtimeInfo,
                           .machine = [] { return TestInstallation::machine(QStringLiteral("DESK")); },
                           .log = logLine}};
    PlainErrorSources sources;
    ErrorDisplay errors{sources, clock, client.random};
    FakePlugins fakes;
    QWidget window;
    // Declared after the window and the services it uses, so it is destroyed before them.
    std::optional<UpdateOffers> offers;
};

TEST_F(UpdateOffersTest, LeaveTheUserAloneForADayWithWhatHePutOff) {
    open();
    ASSERT_EQ(dialogs(), 1);
    putOff();
    // After 18 hours the day is not over, so no dialog comes by itself, but asking by hand shows
    // one at once. Putting that off starts a new day, which the 30 hours outlast.
    pass(18h);
    EXPECT_EQ(dialogs(), 0);
    offers->checkForUpdatesManually();
    settle();
    ASSERT_EQ(dialogs(), 1);
    putOff();
    pass(30h);
    EXPECT_EQ(dialogs(), 1);
}

TEST_F(UpdateOffersTest, AskAgainSoonWhenTheServiceWasAway) {
    calls.refuse(check, 5000);
    open();
    // The first check has failed by now. The service answers again, and the offer must come within
    // six minutes instead of at the next regular check.
    calls.failures.clear();
    pass(6min);
    EXPECT_EQ(dialogs(), 1);
}

TEST_F(UpdateOffersTest, ARequiredUpdateIsOfferedOnceAndAtOnce) {
    // A skip recorded just before would silence an ordinary update, but a required one is shown
    // all the same. Twelve hours later there is still one dialog: later checks do not lay a second
    // over it.
    await(updates.recordSkip());
    calls.answers[check]["force_update"] = true;
    open();
    EXPECT_EQ(dialogs(), 1);
    pass(12h);
    EXPECT_EQ(dialogs(), 1);
}

TEST_F(UpdateOffersTest, TellWhoeverAsksHowItWent) {
    calls.answers[check] = {{"has_update", false}};
    open();
    // Asks by hand and looks for the exact text among the labels in the window, wherever the
    // message is placed. Both outcomes, no update and a failed check, must be told.
    const auto isTold = [this](const char* text) {
        offers->checkForUpdatesManually();
        settle();
        return std::ranges::any_of(window.findChildren<QLabel*>(), [text](const QLabel* label) {
            return label->text() == QString::fromUtf8(text);
        });
    };
    EXPECT_TRUE(isTold("Already up to date"));
    calls.refuse(check, 5000);
    EXPECT_TRUE(isTold("Could not check for updates. Please try again later."));
}

} // namespace vossik
