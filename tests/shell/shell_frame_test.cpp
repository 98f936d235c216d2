/*
 * Tests the frame around the pages: its tabs, sub-pages, way back, banners, theme button and close
 * button. The fixture builds a frame from empty pages inside a real root widget, with fake time
 * and a fake window manager. Tests press buttons by object name, then move the clock where a
 * switch takes time, or call settle() where posted events must run. What happened is read from the
 * frame, the settings, the breadcrumbs or the calls noted by the window manager.
 */
#include "shell/shell_frame.h"

#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_plugins.h"
#include "ui/common/app_style.h"
#include "ui/common/notices.h"
#include "ui/common/root_app.h"
#include "ui/common/title_bar.h"

#include <QAbstractButton>
#include <QLineEdit>
#include <QMouseEvent>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

class ShellFrameTest : public testing::Test {
protected:
    // The settings are loaded before a frame exists that reads them. The root is shown with a
    // fixed size of 1000 by 700, since visibility, focus and geometry mean little in a hidden
    // window.
    ShellFrameTest() {
        await(settings.init());
        root.resize(1000, 700);
        root.show();
        frame = openFrame();
        settle();
    }

    // Runs what is still posted while the members it may refer to are alive.
    ~ShellFrameTest() override { settle(); }

    // Puts a new frame on the root's screen and returns it without settling, so a caller can look
    // at the state before the first layout. The pages show the kinds of offer: tabs, sub-pages
    // with a button, sub-pages without one, and customer service, whose button depends on a
    // condition that is asked again when the config changes.
    ShellFrame* openFrame() {
        const auto make = [](Navigation&) { return new QWidget; };
        using enum ShellPage::Offer;
        ShellPages pages{
            {ShellTab::connect, {"Home", QStringLiteral("Home"), make, asTab, "connect"}},
            {ShellTab::invite, {"Invite", QStringLiteral("Invite"), make, asTab, "invite"}},
            {ShellTab::profile, {"Profile", QStringLiteral("Profile"), make, asTab, "profile"}},
            {ShellSubPage::tools, {"Tools", QStringLiteral("Tools"), make}},
            {ShellSubPage::checkout, {"Checkout", QStringLiteral("Checkout"), make}},
            {ShellSubPage::connectionHistory,
             {"ConnectionHistory", QStringLiteral("History"), make, asButton, "connection_history"}},
            {ShellSubPage::customerService,
             {"CustomerService", QStringLiteral("Support"), make, asButton, "customer_service", Icon::support,
              [this] { return airport.current() && airport.current()->features.isCustomerServiceEnabled; }}}};
        auto* opened =
            new ShellFrame(std::move(pages), {settings, airport, branding, {}, breadcrumbs, window, clock});
        root.setScreen(opened);
        return opened;
    }

    QAbstractButton* button(const char* name) const {
        return frame->findChild<QAbstractButton*>(QString::fromLatin1(name));
    }
    void press(const char* name) const { button(name)->click(); }
    // Looks for the accessible name, as the Back button is not known here by an object name. The
    // list is fetched before the first click, so pages that change during the click do not disturb
    // the loop.
    void pressBack() const {
        for (auto* button : frame->findChildren<QAbstractButton*>())
            if (button->accessibleName() == QStringLiteral("Back"))
                button->click();
        settle();
    }

    // The order of the members matters: the folder must exist before the preferences name a file
    // in it, and the root comes after the services it refers to, so it is destroyed before them.
    const QTemporaryDir folder;
    FakeClock clock;
    PreferencesStore preferences{folder.filePath(QStringLiteral("preferences.json")), [](const QString&) {}};
    SettingsService settings{preferences, clock, [](const QString&) {}, [](const QString&) {}};
    AirportConfig airport;
    BrandingStore branding;
    Breadcrumbs breadcrumbs{clock};
    FakeWindowManager window;
    RootApp root{settings, airport, branding};
    ShellFrame* frame;
};

} // namespace

// Invite is pressed at 0 ms and profile at 50 ms, while the first switch is still under way. At
// 100 ms the tab is invite.
TEST_F(ShellFrameTest, SwitchesOneTabAtATime) {
    press("sidebar_nav_invite");
    clock.advance(50ms);
    press("sidebar_nav_profile");
    clock.advance(50ms);
    EXPECT_EQ(frame->tab(), ShellTab::invite);
    EXPECT_TRUE(button("sidebar_nav_invite")->isChecked()) << "the tab that was refused stands as chosen";
    // A second more shows that the refused press was dropped and not merely put off.
    clock.advance(1s);
    EXPECT_EQ(frame->tab(), ShellTab::invite);

    press("sidebar_connection_history");
    EXPECT_EQ(frame->subPage(), ShellSubPage::connectionHistory);
    // While a sub-page is open its tab does not stand as chosen, though it is still the tab below.
    EXPECT_FALSE(button("sidebar_nav_invite")->isChecked());
    press("sidebar_nav_invite"); // leads back to its own page
    clock.advance(90ms);
    EXPECT_EQ(frame->subPage(), ShellSubPage::none);
    // The history page stands second of three. A crumb for the refused press would have come
    // before it and moved it on.
    ASSERT_EQ(breadcrumbs.entries().size(), 3u);
    EXPECT_EQ(breadcrumbs.entries()[1].message, u"ConnectionHistory");
}

TEST_F(ShellFrameTest, FitsTheWidthOfTheWindow) {
    struct Case {
        int width;
        bool isWide;
    };
    // 960 is the first wide width and 959 the last narrow one. The narrow case comes last because
    // the check after the loop needs a narrow window.
    for (const auto& [width, isWide] : {Case{960, true}, Case{959, false}}) {
        root.resize(width, 700);
        settle();
        EXPECT_EQ(button("sidebar_nav_invite")->isVisible(), isWide) << width;
        EXPECT_EQ(button("mobile_nav_invite")->isVisible(), !isWide) << width;
    }
    frame->openSubPage(ShellSubPage::tools);
    EXPECT_FALSE(button("mobile_nav_invite")->isVisible()) << "a sub-page fills a narrow window";
}

TEST_F(ShellFrameTest, StandsWhereItBelongsBeforeItIsPainted) {
    frame = openFrame();
    // Delivers only the posted calls of this frame. settle() would also run layout events and so
    // hide a frame that first appears in the wrong place.
    QCoreApplication::sendPostedEvents(frame, QEvent::MetaCall); // shows it
    const auto* header = frame->findChild<ShellHeader*>();
    const auto* page = frame->findChild<QWidget*>(pagesBelowBanners);
    EXPECT_EQ(frame->size(), root.size());
    EXPECT_EQ(header->width(), root.width());
    // The page takes what the header leaves: in a root of 1000 by 700 it begins at the header's
    // height and reaches down to 700.
    EXPECT_EQ(page->geometry(), QRect(0, header->height(), root.width(), root.height() - header->height()));
}

TEST_F(ShellFrameTest, MovesPagesBelowBanners) {
    setTitleBarHeight(root, ShellHeader::usualHeight);
    auto* banner = new Banner(&AppPalette::warning, Icon::warning, QStringLiteral("The node is silent"));
    showAbovePages(frame, banner);
    settle();
    // Page and banner may have different parents, so their positions are compared in the root's
    // coordinates.
    const auto top = [this](const QWidget* widget) { return widget->mapTo(&root, QPoint()).y(); };
    const auto* page = frame->findChild<QWidget*>(QStringLiteral("page_content_connect"));
    const int below = top(page);
    EXPECT_GE(below, top(banner) + banner->height());
    // Deleting the banner is enough to take it away; after the next layout the page moves up
    // again.
    delete banner;
    settle();
    EXPECT_LT(top(page), below);
}

TEST_F(ShellFrameTest, GivesTheKeyboardBackToWhatLedAway) {
    // A field inside the page stands for whatever had the keyboard when the user went to a
    // sub-page.
    auto* row = new QLineEdit(frame->findChild<QWidget*>(QStringLiteral("page_content_connect")));
    row->show();
    row->setFocus();
    frame->openSubPage(ShellSubPage::tools);
    EXPECT_NE(root.focusWidget(), row);
    pressBack();
    EXPECT_EQ(root.focusWidget(), row);
}

TEST_F(ShellFrameTest, GoesBackAStepAtATime) {
    std::vector<ShellSubPage> left;
    QObject::connect(frame, &ShellFrame::subPageLeft, [&](ShellSubPage page) { left.push_back(page); });
    frame->openSubPage(ShellSubPage::checkout);
    auto* page = new QWidget(frame);
    int steps = 1;
    // The handler answers true while it has a step of its own to take back. With steps at 1 the
    // first Back gives 1 > 0 and the sub-page stays; the second gives 0 > 0, so the frame closes
    // the sub-page.
    frame->addBackHandler(page, [&] { return steps-- > 0; });
    pressBack();
    EXPECT_EQ(frame->subPage(), ShellSubPage::checkout);
    pressBack();
    EXPECT_EQ(frame->subPage(), ShellSubPage::none);
    EXPECT_THAT(left, testing::ElementsAre(ShellSubPage::checkout));

    // With steps at 1 again the handler would hold the next sub-page open if it were still asked.
    // Deleting the widget it was added for must end it.
    steps = 1;
    delete page;
    frame->openSubPage(ShellSubPage::tools);
    pressBack();
    EXPECT_EQ(frame->subPage(), ShellSubPage::none) << "a page that is gone kept the other open";
}

TEST_F(ShellFrameTest, OffersWhatTheAirportOffers) {
    const auto offerService = [this](bool isOffered) {
        AirportProfile profile;
        profile.features.isCustomerServiceEnabled = isOffered;
        airport.setConfig(profile);
    };
    EXPECT_FALSE(button("sidebar_customer_service")->isVisible());
    // Hiding the button is not enough: a direct call for a page that is not offered must be
    // refused too.
    frame->openSubPage(ShellSubPage::customerService);
    EXPECT_EQ(frame->subPage(), ShellSubPage::none);
    offerService(true);
    press("sidebar_customer_service");
    EXPECT_EQ(frame->subPage(), ShellSubPage::customerService);
    // Withdrawing the offer also closes the page that is open at that moment.
    offerService(false);
    EXPECT_EQ(frame->subPage(), ShellSubPage::none);
}

TEST_F(ShellFrameTest, TurnsTheThemeToTheOtherBrightness) {
    press("sidebar_theme_toggle");
    settle();
    EXPECT_EQ(settings.current().themeMode, AppThemeMode::light);
    // The button's text follows the setting with some delay. The second press waits until the
    // button knows of the light theme, so that it turns back to dark.
    runUntil([&] { return button("sidebar_theme_toggle")->toolTip() == u"Theme: Light Mode"; });
    press("sidebar_theme_toggle");
    settle();
    EXPECT_EQ(settings.current().themeMode, AppThemeMode::dark);
}

TEST_F(ShellFrameTest, ClosesAMaximizedWindowFromTheCornerOfTheScreen) {
    // The case that must not close comes first, since the noted calls are never cleared between
    // the rounds.
    for (const bool isMaximized : {false, true}) {
        window.maximized = isMaximized;
        // The last pixel of the top row, x = 999 in a root 1000 wide. In a maximized window the
        // pointer stops there, so the close button has to reach that far.
        const QPoint corner(root.width() - 1, 0);
        QWidget* hit = root.childAt(corner);
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, hit->mapFrom(&root, corner), root.mapToGlobal(corner), Qt::LeftButton,
                              Qt::LeftButton, Qt::NoModifier);
            QApplication::sendEvent(hit, &event);
        }
        EXPECT_EQ(window.calls.contains(QStringLiteral("close")), isMaximized);
    }
}
