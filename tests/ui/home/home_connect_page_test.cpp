/*
 * Runs the home page on real settings in a temporary folder and looks at it as a user would,
 * through visible labels, buttons and keys. State goes in through setConnection, setNodes,
 * setUsage and setRouteMode; what the user wants comes out through callbacks, which the fixture
 * merely records in presses and selected. Opening, closing and filtering take later turns of the
 * event loop, so the tests call settle or runUntil before they look.
 */
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "ui/common/dialogs.h"
#include "ui/common/home_connect_button.h"
#include "ui/common/row_list.h"
#include "ui/common/text_fields.h"
#include "ui/home/connection_history_page.h"
#include "ui/home/home_screen.h"

#include <QMenu>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace vossik;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

ServerNode node(const QString& name, const QString& type = QStringLiteral("vless")) {
    return ServerNode({.name = name, .server = QStringLiteral("node.example"), .port = 443, .type = type});
}

class HomeConnectPageTest : public testing::Test {
protected:
    HomeConnectPageTest()
        : preferences(folder.filePath(QStringLiteral("preferences.json")), [](const QString&) {})
        , settings(preferences, clock, [](const QString&) {}, [](const QString&) {}) {
        showInLocale(window, {QStringLiteral("en"), {}});
        window.resize(1000, 720);
    }
    ~HomeConnectPageTest() override { settle(); } // the disk may still be at work

    // The window owns the page. Callbacks append to presses without a separator, so a latency test
    // followed by a refresh reads "testrefresh".
    HomeConnectPage* openPage() {
        auto* page =
            new HomeConnectPage({settings, airport, branding, {}, speeds, clock},
                                {.toggleConnection = [this] { presses += "toggle"; },
                                 .onSelect = [this](const ServerNode& chosen) { selected = chosen.name(); },
                                 .onRefresh = [this] { presses += "refresh"; },
                                 .onTestLatency = [this] { presses += "test"; }},
                                &window);
        page->resize(window.size());
        window.show();
        return page;
    }

    // Gives the whole text of the first visible label that contains the part, so a comparison also
    // shows what else stands in that label. Without a match the string is null.
    QString visibleText(const QString& part) {
        for (const auto* label : window.findChildren<TextLabel*>())
            if (label->isVisible() && label->text().contains(part))
                return label->text();
        return {};
    }
    std::vector<std::string> shownNodes() {
        std::vector<std::string> names;
        // Cards are numbered from 1 in the order shown, and the first one missing or hidden ends
        // the list.
        for (int i = 1;; ++i) {
            auto* row = window.findChild<ListRow*>(QStringLiteral("node_card_%1").arg(i));
            if (!row || !row->isVisible())
                return names;
            names.push_back(row->findChild<TextLabel*>()->text().toStdString());
        }
    }

    // The order of the members matters: preferences needs the folder, and settings needs
    // preferences and the clock. The window comes last and so goes first, together with the pages
    // that use the others.
    const QTemporaryDir folder;
    FakeClock clock;
    PreferencesStore preferences;
    SettingsService settings;
    AirportConfig airport;
    BrandingStore branding;
    Notifier<LiveSpeeds> speeds;
    std::string presses;
    QString selected;
    QWidget window;
};

} // namespace

TEST_F(HomeConnectPageTest, ShowsWhatTheConnectionDoesAndWhatThePressDoesThen) {
    HomeConnectPage* page = openPage();
    auto* button = window.findChild<HomeConnectButton*>();
    struct Case {
        HomeConnectionStatus connection;
        const char* title;
        const char* button;
        bool canPress;
        const char* detail;
    };
    // A message that repeats the title is not shown a second time; one that names the node is.
    // Both arrive with three dots and are shown with an ellipsis.
    const UiText sameAsTitle = QStringLiteral("Connecting..."), other = QStringLiteral("Connecting Tokyo...");
    // Connecting outweighs connected when both are set, and a message left over from connecting is
    // dropped once connected. While disconnecting the button is blocked, unless the cleanup can be
    // tried again.
    for (const auto& [connection, title, label, canPress, detail] :
         {Case{{}, "Disconnected", "Connect", true, ""},
          Case{{.state = {.isConnecting = true}, .message = sameAsTitle},
               "Connecting…",
               "Connecting…",
               false,
               ""},
          Case{{.state = {.isConnected = true, .isConnecting = true}, .message = other},
               "Connecting…",
               "Connecting…",
               false,
               "Connecting Tokyo…"},
          Case{{.state = {.isConnected = true}, .message = other}, "Connected", "Disconnect", true, ""},
          Case{{.state = {.isDisconnecting = true}}, "Disconnecting…", "Disconnecting…", false, ""},
          Case{{.state = {.isDisconnecting = true, .canRetryCleanup = true}},
               "Disconnecting…",
               "Retry",
               true,
               ""},
          Case{{.hasFailed = true, .message = QStringLiteral("No network\nTrace ID: connect-1")},
               "Connection failed",
               "Connect",
               true,
               "No network"}}) {
        page->setConnection(connection);
        EXPECT_NE(visibleText(QString::fromUtf8(title)), QString()) << title;
        EXPECT_EQ(button->text().toStdString(), label);
        EXPECT_EQ(button->isEnabled(), canPress) << title;
        // No case expects both words, so joining the two searches gives the one detail shown, or
        // nothing. After a failure the detail must be "No network" alone, without the trace line.
        EXPECT_EQ(visibleText(QStringLiteral("Tokyo")).toStdString() +
                      visibleText(QStringLiteral("network")).toStdString(),
                  detail);
    }
    EXPECT_EQ(visibleText(QStringLiteral("Trace ID")), u"Trace ID: connect-1");
    // The failed case was the last one, so the button reads "Connect" and can be pressed.
    button->click();
    EXPECT_EQ(presses, "toggle");
}

TEST(HomeConnectionStatus, IsBusyForAsLongAsTheUserCannotDoAnything) {
    const auto state = [](ConnectionStatus status, bool isBusy, bool isCleanupPending = false) {
        return homeConnectionStatus({.status = status, .isBusy = isBusy}, isCleanupPending).state;
    };
    EXPECT_EQ(state(ConnectionStatus::disconnected, false), HomeConnectState());
    // Busy while connected, as during a change of node, keeps isConnected and adds isConnecting;
    // the page then shows it as connecting.
    EXPECT_EQ(state(ConnectionStatus::connected, true),
              (HomeConnectState{.isConnected = true, .isConnecting = true}));
    // A pending cleanup is what turns the blocked disconnecting state into one that offers a
    // retry.
    EXPECT_EQ(state(ConnectionStatus::disconnecting, true, true),
              (HomeConnectState{.isDisconnecting = true, .canRetryCleanup = true}));
}

TEST_F(HomeConnectPageTest, ThePickerFindsAndChoosesNodes) {
    await(settings.toggleFavoriteNode(QStringLiteral("B")));
    await(settings.toggleFavoriteNode(QStringLiteral("D")));
    HomeConnectPage* page = openPage();
    HomeNodes nodes{.nodes = {node(QStringLiteral("A")), node(QStringLiteral("B")),
                              node(QStringLiteral("C"), QStringLiteral("trojan")),
                              node(QStringLiteral("D"))}};
    nodes.current = nodes.nodes[0];
    nodes.isAccessUnavailable = true; // an older list still counts
    page->setNodes(nodes);
    page->openNodePicker();
    settle();
    // Favourites B and D come first, then the others in the order given. The current node A is not
    // moved to the top.
    EXPECT_THAT(shownNodes(), ElementsAre("B", "D", "A", "C"));
    EXPECT_EQ(visibleText(QStringLiteral("available")), u"4 nodes available");

    QLineEdit& search = window.findChild<SearchField*>()->editor();
    // isHeld marks the event as an automatic repeat, which is what a key that stays down sends.
    const auto pressEnter = [](QLineEdit& field, bool isHeld) {
        QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier, {}, isHeld);
        QApplication::sendEvent(&field, &enter);
    };
    // With an untouched search neither a repeated nor a fresh Enter may take the first node.
    for (const bool isHeld : {true, false}) {
        pressEnter(search, isHeld);
        EXPECT_EQ(selected, QString()) << "he has not chosen anything yet";
    }
    for (const char16_t* text : {u"a", u"  TRO ", u" d "}) {
        search.setText(QString::fromUtf16(text));
        // Typing does not filter at once: right after each text all four nodes are still there.
        EXPECT_EQ(shownNodes().size(), 4u);
    }
    // The last text, " d ", is the one that counts; it finds "D" without regard to blanks and
    // case.
    runUntil([&] { return shownNodes().size() == 1; });
    EXPECT_THAT(shownNodes(), ElementsAre("D"));

    window.findChild<ListRow*>(QStringLiteral("node_card_1"))->click();
    EXPECT_EQ(selected, u"D");
    settle();
    // Choosing a node closes the picker.
    EXPECT_FALSE(window.findChild<SearchField*>());
    page->openNodePicker();
    settle();
    EXPECT_THAT(shownNodes(), ElementsAre("D")) << "the search was forgotten";
    selected.clear();
    QLineEdit& next = window.findChild<SearchField*>()->editor();
    EXPECT_EQ(next.selectedText(), u" d ") << "what is typed now takes its place";
    // The list still shows D, because the event loop has not run since the text changed. A fresh
    // Enter must therefore search for "C" itself and not take the first card on display.
    next.setText(QStringLiteral("C"));
    pressEnter(next, true);
    EXPECT_EQ(selected, QString()) << "the key that opened the picker";
    pressEnter(next, false);
    EXPECT_EQ(selected, u"C") << "the first result, however soon he presses Enter";
}

TEST_F(HomeConnectPageTest, ThePickerSaysWhyThereAreNoNodes) {
    HomeConnectPage* page = openPage();
    page->setNodes({.isAccessUnavailable = true,
                    .errorMessage = QStringLiteral("Traffic used up"),
                    .traceId = QStringLiteral("nodes-1")});
    page->openNodePicker();
    settle();
    EXPECT_EQ(visibleText(QStringLiteral("used up")), u"Traffic used up\nTrace ID: nodes-1");
    auto* retry = window.findChild<QPushButton*>(QStringLiteral("node_load_retry"));
    // The button gets the focus first because the loading state takes it away, and the focus must
    // not leave the dialog with it.
    retry->setFocus();
    retry->click();
    EXPECT_EQ(presses, "refresh");
    page->setNodes({.isLoading = true, .isAccessUnavailable = true});
    settle();
    // isAncestorOf does not count the barrier itself, so the focus has to be on something inside
    // it.
    EXPECT_TRUE(window.findChild<DialogBarrier*>()->isAncestorOf(window.focusWidget()))
        << "the keyboard went with the button";
    page->setNodes({.isAccessUnavailable = true});

    page->setUsage({.planId = 3, .expiresAt = 1});
    settle();
    // An expired plan explains the empty list better than a general failure, so this sentence is
    // shown.
    EXPECT_NE(visibleText(QStringLiteral("Your subscription has expired")), QString());
    EXPECT_EQ(visibleText(QStringLiteral("used up")), QString());
    EXPECT_EQ(visibleText(QStringLiteral("available")), u"0 nodes available");
}

TEST_F(HomeConnectPageTest, ThePickerOffersWhatCanBeDoneWithTheNodes) {
    HomeConnectPage* page = openPage();
    HomeNodes nodes{.nodes = {node(QStringLiteral("A"))}};
    page->setNodes(nodes);
    page->openNodePicker();
    settle();
    auto* more = window.findChild<AppButton*>(QStringLiteral("node_action_more"));
    more->click();
    // The click returns while the menu is open; a menu with an event loop of its own would stop
    // the test here.
    auto* menu = window.findChild<QMenu*>();
    EXPECT_FALSE(menu->findChild<QAction*>(QStringLiteral("node_picker_menu_smart_connect"))->isEnabled());
    menu->findChild<QAction*>(QStringLiteral("node_picker_menu_test_latency"))->trigger();
    EXPECT_EQ(presses, "test");
    menu->close();

    nodes.isTestingLatency = true;
    page->setNodes(nodes);
    settle();
    EXPECT_TRUE(more->isBusy());
    // A running latency test does not block refreshing.
    window.findChild<AppButton*>(QStringLiteral("node_picker_action_refresh_nodes"))->click();
    EXPECT_EQ(presses, "testrefresh");
}

TEST_F(HomeConnectPageTest, ThePickerGivesTheKeyboardBackAndEndsWithItsPage) {
    HomeConnectPage* page = openPage();
    page->setNodes({.nodes = {node(QStringLiteral("A"))}});
    auto* route = window.findChild<QPushButton*>(QStringLiteral("home_selected_route"));
    // The route button has the focus before it opens the picker, and it has to get it back when a
    // node is chosen.
    route->setFocus();
    route->click();
    settle();
    window.findChild<ListRow*>(QStringLiteral("node_card_1"))->click();
    settle();
    EXPECT_EQ(window.focusWidget(), route);

    route->click();
    settle();
    // The picker is open at this moment and must vanish with the page whose nodes it shows.
    delete page;
    settle();
    EXPECT_FALSE(window.findChild<SearchField*>());
}

TEST_F(HomeConnectPageTest, ShowsTheRouteModeThatHoldsAlsoWhenAnotherWasRefused) {
    HomeConnectPage* page = openPage();
    page->setRouteMode({.mode = RouteMode::global});
    // The click would check "rule" by itself, but no setRouteMode confirms it, so "global" must
    // stay checked.
    window.findChild<QPushButton*>(QStringLiteral("route_mode_rule"))->click();
    EXPECT_TRUE(window.findChild<QPushButton*>(QStringLiteral("route_mode_global"))->isChecked());
}

TEST(NodeListState, TellsAnOpenPickerOnceOfManyChanges) {
    NodeListState state;
    int revisions = 0;
    QObject::connect(&state, &NodeListState::listRevised, [&] { ++revisions; });
    const auto changeTenTimes = [&] {
        // isConnected flips with each round, so none of the calls can be passed over as no change.
        for (int i = 0; i < 10; ++i)
            state.change([&](NodeListContent& content) { content.isConnected = i % 2; });
        settle();
    };
    changeTenTimes();
    EXPECT_EQ(revisions, 0);
    state.setOpen(true);
    changeTenTimes();
    // Opening and ten changes together make one signal, and the ten made while closed add none
    // later.
    EXPECT_EQ(revisions, 1);
}

TEST_F(HomeConnectPageTest, TheHistoryRemovesWhatWasSwipedAlsoWhenItHasMoved) {
    const auto record = [](const QString& name, int day) {
        return ConnectionHistoryRecord{.date = QDateTime(QDate(2026, 1, day), QTime(8, 0)), .node = name};
    };
    await(settings.addConnectionHistory(record(QStringLiteral("Old"), 1)));
    await(settings.addConnectionHistory(record(QStringLiteral("New"), 2)));
    // At 420 pixels the window is narrow enough for the history to use its mobile cards.
    window.resize(420, 700);
    auto* page = new ConnectionHistoryPage(settings, &window);
    page->resize(window.size());
    window.show();
    settle();

    auto* card = window.findChild<QWidget*>(QStringLiteral("connection_history_mobile_card_Old"));
    // Stops the test here, because the lambda below uses the card without asking.
    ASSERT_TRUE(card);
    const auto send = [&](QEvent::Type type, double x, Qt::MouseButtons buttons) {
        QMouseEvent event(type, {x, 20}, card->mapToGlobal(QPointF(x, 20)),
                          type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton, buttons, Qt::NoModifier);
        QCoreApplication::sendEvent(card, &event);
    };
    // The pointer goes 260 pixels to the left in two moves, far enough for the card to be removed
    // on release.
    send(QEvent::MouseButtonPress, 300, Qt::LeftButton);
    send(QEvent::MouseMove, 250, Qt::LeftButton);
    send(QEvent::MouseMove, 40, Qt::LeftButton);
    send(QEvent::MouseButtonRelease, 40, Qt::NoButton);
    runUntil([&] { return settings.current().connectionHistory.size() == 1; });
    // The count alone would not show which record went; New must be the one left.
    EXPECT_EQ(settings.current().connectionHistory.first().node, u"New");
    EXPECT_FALSE(window.findChild<DialogBarrier*>()) << "what was swiped was pressed too";
}
