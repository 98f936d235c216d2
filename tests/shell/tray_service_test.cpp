/*
 * Tests which items the tray menu offers and whose callbacks they run. Two sets of callbacks
 * compete: those given at the start, with show and quit only, and those of a signed-in account,
 * which add connect and disconnect. The fake tray holds the menu that was last set and sends
 * clicks and events back to the service. Tests compare the menu as text and the names that the
 * callbacks noted in done.
 */
#include "shell/tray_service.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_plugins.h"

#include <gtest/gtest.h>

namespace vossik {

struct TrayServiceTest : testing::Test {
    // The items' keys, "|" for a separator.
    QString menu() const {
        QStringList keys;
        for (const TrayMenuItem& item : tray.menu)
            keys += item.type == TrayMenuItemType::Separator ? QStringLiteral("|") : item.key;
        return keys.join(u' ');
    }
    // Finds the item by its key but sends its id, as a tray would. It returns right after sending,
    // because the click may replace the menu that the loop runs over.
    void click(const char* key) {
        for (const TrayMenuItem& item : tray.menu)
            if (item.key == QLatin1StringView(key))
                return tray.menuClicks.emit(item.id);
        ADD_FAILURE() << "no " << key;
    }
    std::function<void()> note(const char* name) {
        return [this, name] { done += QString::fromLatin1(name); };
    }

    FakeClock clock;
    FakeTray tray;
    BrandingStore branding;
    QStringList done;
    // Declared last, so that it is built after the tray, branding and clock it uses and destroyed
    // before them.
    TrayService service{tray, branding, QStringLiteral("/assets"), clock};
};

TEST_F(TrayServiceTest, OffersTheConnectionToWhomeverIsSignedIn) {
    service.initAtStart({.onShow = note("show"), .onQuit = note("quit")});
    EXPECT_EQ(menu(), QStringLiteral("show | quit"));
    EXPECT_EQ(tray.toolTip, QStringLiteral("vossik - Disconnected"));

    service.init({note("account show"), note("account quit"), note("connect"), note("disconnect")});
    EXPECT_EQ(menu(), QStringLiteral("show | connect | quit"));
    click("connect");
    // A connection that is lost but not yet taken down offers both: to connect anew or to
    // disconnect. Once it is connected, only disconnect is left.
    service.setConnection(false, true);
    EXPECT_EQ(menu(), QStringLiteral("show | connect disconnect | quit")) << "it is lost";
    service.setConnection(true, true);
    EXPECT_EQ(menu(), QStringLiteral("show | disconnect | quit"));
    EXPECT_EQ(tray.toolTip, QStringLiteral("vossik - Connected"));
    click("disconnect");
    // A left click on the tray icon shows the window through the account's callback, not the one
    // from the start.
    tray.events.emit(TrayEvent::LeftPress);
    EXPECT_EQ(done, (QStringList{QStringLiteral("connect"), QStringLiteral("disconnect"),
                                 QStringLiteral("account show")}));

    // Leaving brings back the start's callbacks along with its menu: quit now notes "quit" and no
    // longer "account quit".
    service.leaveAccount();
    EXPECT_EQ(menu(), QStringLiteral("show | quit"));
    click("quit");
    EXPECT_EQ(done.last(), QStringLiteral("quit"));
}

// The window may be ready long after somebody is signed in.
TEST_F(TrayServiceTest, KeepsTheAccountsMenuWhenTheStartIsLate) {
    service.init({note("show"), note("account quit"), note("connect"), note("disconnect")});
    // The start comes second here and must not replace what the account has set, neither the items
    // nor the callback behind quit.
    service.initAtStart({.onShow = note("show"), .onQuit = note("quit")});
    EXPECT_EQ(menu(), QStringLiteral("show | connect | quit"));
    click("quit");
    EXPECT_EQ(done, QStringList(QStringLiteral("account quit")));
}

} // namespace vossik
