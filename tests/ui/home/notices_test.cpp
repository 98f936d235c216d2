/*
 * Follows what the window tells the user about its connection, a pause of the service, a failed
 * start and an update. StatusNotices listens to the connection and online notifiers and shows
 * banners, while setServicePause puts a card over the page. Tests set a state, let the event loop
 * run and compare the complete list of visible texts, so a notice too many fails as well as one
 * missing. Several tests also watch where the keyboard goes, since a notice can take the focus
 * with it when it disappears.
 */
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/plain_error_sources.h"
#include "tests/support/seeded_random.h"
#include "ui/common/text_label.h"
#include "ui/common/title_bar.h"
#include "ui/home/startup_issue_screen.h"
#include "ui/home/status_notices.h"
#include "ui/home/update_dialog.h"

#include <QKeyEvent>
#include <gmock/gmock.h>

using namespace vossik;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

namespace {

// All texts that can be seen, from the top.
std::vector<std::string> texts(const QWidget& shown) {
    std::vector<std::string> texts;
    for (const auto* label : shown.findChildren<TextLabel*>())
        if (label->isVisible() && !label->text().isEmpty())
            texts.push_back(label->text().toStdString());
    return texts;
}

class Notices : public testing::Test {
protected:
    Notices() {
        showInLocale(window, {QStringLiteral("en"), {}});
        window.resize(900, 700);
        window.show();
    }

    // Notices are brought up to date in a later turn of the event loop, so this settles before
    // reading.
    std::vector<std::string> seen() {
        settle();
        return texts(window);
    }
    // The window becomes the owner of the widget, which stays there after the call. The texts are
    // taken from the widget alone, so earlier ones do not mix in.
    std::vector<std::string> show(QWidget* widget) {
        widget->setParent(&window);
        widget->resize(window.size());
        widget->show();
        return texts(*widget);
    }

    QWidget window;
    Notifier<bool> isOnline{true};
};

} // namespace

TEST_F(Notices, FollowTheConnection) {
    Notifier<ConnectionState> core;
    int disconnects = 0;
    StatusNotices notices(&window, core, isOnline, [&] { ++disconnects; });
    EXPECT_THAT(seen(), IsEmpty());

    // The connection runs but the system proxy does not, so the user gets both addresses to enter
    // by hand, each with its own port.
    ConnectionState state{.isRunning = true,
                          .systemProxyDegradedError = QStringLiteral("policy"),
                          .socksPort = 21080,
                          .httpPort = 21081};
    core.set(state);
    EXPECT_THAT(seen(), ElementsAre("Connected — manual proxy setup needed",
                                    "System proxy is inactive or could not be verified. Connections are "
                                    "retained. Set your app proxy manually: HTTP\u00a0127.0.0.1:21081 · "
                                    "SOCKS\u00a0127.0.0.1:21080\nReason: policy"));

    // The banner's button closes it. A new node in the same connection does not bring it back.
    window.findChild<Banner*>()->findChild<QPushButton*>()->click();
    state.activeNode = ServerNode({.name = QStringLiteral("Tokyo")});
    core.set(state);
    EXPECT_THAT(seen(), IsEmpty()) << "closed for this connection";
    // An empty state ends the connection, and with it the memory that the banner was closed.
    core.set({});
    // A known technical cause is replaced by a sentence, whereas "policy" above was passed on word
    // for word.
    state.systemProxyDegradedError = QStringLiteral("system proxy observation=mismatch");
    core.set(state);
    EXPECT_THAT(seen().back(), testing::EndsWith("Reason: the system's proxy settings were changed"));

    // The port is still 21080 in the state; hasSocks alone takes the address out of the text.
    state.hasSocks = false;
    core.set(state);
    EXPECT_THAT(seen().back(), testing::Not(testing::HasSubstr("SOCKS"))) << "nobody listens there";

    // The proxy error is still set, but blocked traffic is more urgent and takes the place of that
    // banner.
    state.autoReconnectPending = true;
    state.isHoldingTraffic = true;
    core.set(state);
    EXPECT_THAT(seen(),
                ElementsAre("Kill switch active",
                            "VPN dropped. All traffic is blocked to prevent leaks while reconnecting…\n"
                            "Apps that ignore the system proxy cannot be blocked."));
    // The button of this banner does not close it but disconnects, through the callback given to
    // StatusNotices.
    window.findChild<Banner*>(QStringLiteral("kill_switch_banner"))->findChild<QPushButton*>()->click();
    EXPECT_EQ(disconnects, 1);

    core.set({.isConnecting = true, .isHoldingTraffic = true});
    EXPECT_THAT(seen(), IsEmpty()) << "the user changes the node";
    // Traffic is held with no attempt to reconnect under way, so the text asks the user to connect
    // instead of promising it.
    core.set({.isHoldingTraffic = true});
    EXPECT_THAT(seen(), testing::Contains(testing::HasSubstr("blocked to prevent leaks until you connect")));
    core.set({.lostProxyEntries = {QStringLiteral("Office VPN")}});
    EXPECT_THAT(seen().back(), testing::EndsWith("Please check them in Windows: Office VPN"));
    core.set({.isRunning = true, .standsInForTun = true});
    EXPECT_THAT(seen(), ElementsAre("TUN could not start. Only apps that use the system proxy go through the "
                                    "node."));
    core.set({.isRunning = true, .isNodeSilent = true});
    EXPECT_THAT(seen(), ElementsAre("This node does not respond. Try another one."));
    // The silent node is still set in core; being offline explains it and is shown in its place.
    isOnline.set(false);
    EXPECT_THAT(seen(), ElementsAre("Not connected to the internet"));
    // The computer is still offline, but a running attempt to reconnect goes before that.
    core.set({.autoReconnectPending = true});
    EXPECT_THAT(seen(), ElementsAre("Connection lost, reconnecting…"));
    // A banner that is already on display changes its language too.
    showInLocale(window, {QStringLiteral("zh"), {}});
    EXPECT_THAT(seen(), ElementsAre("连接已断开，正在自动重连…"));
    core.set({});
    // Being offline is not reported while there is no connection it could disturb.
    EXPECT_THAT(seen(), IsEmpty());
}

TEST_F(Notices, LeaveTheKeyboardWithThePageWhenTheyGo) {
    auto* page = new QWidget(&window);
    // StatusNotices finds the page by this name when it has to hand the keyboard back.
    page->setObjectName(pagesBelowBanners);
    new QPushButton(page);
    page->show();
    Notifier<ConnectionState> core({.autoReconnectPending = true});
    // The callback clears the state, so the banner goes away while its own button has the focus.
    StatusNotices notices(&window, core, isOnline, [&] { core.set({}); });
    settle();
    auto* disconnect = window.findChild<Banner*>()->findChild<QPushButton*>();
    disconnect->setFocus();
    disconnect->click();
    settle();
    // The focus goes to the page itself and not to its button, which the next key would press.
    EXPECT_EQ(window.focusWidget(), page) << "no key leads back, or the next one connects again";
}

TEST_F(Notices, APauseOfTheServiceStaysAboveAllElse) {
    // This button has the focus before the pause begins and is the one to get it back at the end.
    auto* page = new QPushButton(&window);
    page->show();
    page->setFocus();
    Notifier<ConnectionState> core;
    StatusNotices notices(&window, core, isOnline, [] {});
    notices.setServicePause(ServicePauseRecord{.reason = QStringLiteral("fraud"),
                                               .message = QStringLiteral("Call us"),
                                               .scope = QStringLiteral("airport"),
                                               .scopeTarget = QStringLiteral("tokyo")});
    auto* card = window.findChild<ServicePausedCard*>();
    EXPECT_THAT(texts(*card), ElementsAre("🛑", "Service paused", "Call us", "Airport lockdown: tokyo"));
    // A widget made later lies above its older siblings, so the card has to raise itself and take
    // the focus back.
    auto* later = new QPushButton(&window);
    later->show();
    later->setFocus();
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    QCoreApplication::sendEvent(card, &escape);
    // Neither Escape nor the card's button ends a pause of the whole service.
    card->findChild<QPushButton*>()->click();
    settle();
    EXPECT_TRUE(card->isVisible());
    // Children are painted in the order of this list, so a higher index lies further up.
    EXPECT_GT(window.children().indexOf(card), window.children().indexOf(later));
    EXPECT_EQ(window.focusWidget(), card) << "what lies below has the keyboard";
    // An empty pause removes the card at once, without waiting for the event loop.
    notices.setServicePause({});
    EXPECT_FALSE(window.findChild<ServicePausedCard*>());
    EXPECT_EQ(window.focusWidget(), page) << "no key would lead on";
}

TEST_F(Notices, APauseOfOneNodeLeavesTheOthersInReachOnceItIsRead) {
    Notifier<ConnectionState> core;
    StatusNotices notices(&window, core, isOnline, [] {});
    const ServicePauseRecord pause{
        .scope = QStringLiteral("node"), .scopeTarget = QStringLiteral("a:1"), .isForOneNode = true};
    const auto isCovered = [this] {
        const auto* card = window.findChild<ServicePausedCard*>();
        return card && card->isVisible();
    };
    notices.setServicePause(pause);
    // For a single node the button puts the card away, since the other nodes can still be used.
    window.findChild<ServicePausedCard*>()->findChild<QPushButton*>()->click();
    settle();
    notices.setServicePause(pause); // it still holds
    EXPECT_FALSE(isCovered());
    // Clearing the pause also forgets that it was read, so the same record counts as new
    // afterwards.
    notices.setServicePause({});
    notices.setServicePause(pause); // he has tried that node again
    EXPECT_TRUE(isCovered());
}

TEST_F(Notices, APauseThatTakesANewerClientLeavesItsOfferInReach) {
    auto* offer = new DialogBarrier(&window, false, [] {});
    // The offer is open before the pause arrives, and needsCoreUpdate keeps the card beneath it.
    offer->open(new QPushButton);
    Notifier<ConnectionState> core;
    StatusNotices notices(&window, core, isOnline, [] {});
    notices.setServicePause(ServicePauseRecord{.reason = QStringLiteral("fraud"),
                                               .scope = QStringLiteral("airport"),
                                               .incidentId = QStringLiteral("inc-7"),
                                               .needsCoreUpdate = true});
    const auto* card = window.findChild<ServicePausedCard*>();
    EXPECT_THAT(
        texts(*card),
        ElementsAre("🛑", "Service paused",
                    "Account protection enabled. Please contact support to verify your identity. Update "
                    "the client core to release this policy.",
                    "Airport lockdown", "Incident ID: inc-7"));
    EXPECT_LT(window.children().indexOf(card), window.children().indexOf(offer));
    EXPECT_EQ(window.focusWidget(), offer) << "no key would reach it";
}

TEST_F(Notices, APauseOfTheServiceLeavesTheWaysOut) {
    setTitleBar(window, [] { return new QPushButton; });
    setTitleBarHeight(window, 40);
    auto* tab = new QPushButton(&window); // of the page's own title bar
    // The button lies within the 40 pixels that the title bar takes at the top.
    tab->setGeometry(0, 0, 100, 40);
    tab->show();
    Notifier<ConnectionState> core;
    StatusNotices notices(&window, core, isOnline, [] {});
    notices.setServicePause(ServicePauseRecord{.reason = QStringLiteral("fraud")});
    // The kill switch sets in after the card is up, and its banner must still come out on top.
    core.set({.autoReconnectPending = true, .isHoldingTraffic = true});
    settle();
    const QWidget* disconnect = window.findChild<Banner*>()->findChild<QPushButton*>();
    // childAt gives the topmost widget at a point, so this proves that a click would reach the
    // button.
    EXPECT_EQ(window.childAt(disconnect->mapTo(&window, disconnect->rect().center())), disconnect);
    const QWidget* title = window.childAt(tab->geometry().center());
    EXPECT_NE(title, tab);
    // The card brings a title bar of its own, which covers the tab of the page below.
    EXPECT_EQ(title->parentWidget(), window.findChild<ServicePausedCard*>());
}

TEST_F(Notices, TheStartSaysWhatKeepsIt) {
    const auto title = [&](const StartupIssue& issue) {
        // The first visible text of the screen is its title.
        return show(new StartupIssueScreen(issue, [] {})).front();
    };
    // While checks are running the unreachable server is not yet named as the cause.
    EXPECT_EQ(title({.areChecksRunning = true, .isServerUnreachable = true}),
              "Environment checks are still running");
    EXPECT_EQ(title({.isServerUnreachable = true}), "Couldn't reach the server");
    EXPECT_EQ(title({}), "Environment checks failed");
}

namespace {

// Lets each link pass and records the one to be opened, so no browser starts.
class Links : public DownloadLinks {
public:
    std::optional<QUrl> allowedDownloadUrl(const QString& link) const override { return QUrl(link); }
    bool openOutside(const QUrl& link) override {
        opened = link.toString();
        return true;
    }
    QString opened;
};

} // namespace

TEST_F(Notices, ARequiredUpdateCannotBePutOff) {
    Links links;
    PlainErrorSources sources;
    FakeClock clock;
    SeededRandom random(1);
    ErrorDisplay errors(sources, clock, random);
    auto* page = new QWidget(&window);
    AppUpdate update{.isRequired = true,
                     .version = QStringLiteral("2.1"),
                     .downloads = {{QStringLiteral("Installer"), QStringLiteral("https://a.example/x")},
                                   {QStringLiteral("Mirror"), QStringLiteral("https://b.example/x")}}};
    // Reads the buttons in the order they were made, which shows both the choices and whether
    // "Later" is among them.
    const auto buttons = [&] {
        std::vector<std::string> names;
        for (const auto* button : window.findChild<UpdateDialog*>()->findChildren<QPushButton*>())
            names.push_back(button->text().toStdString());
        return names;
    };

    // The dialog is there as soon as the call returns; the task goes on until the dialog ends.
    auto dialog = showUpdateDialog(page, update, links, errors);
    EXPECT_THAT(buttons(), ElementsAre("Installer", "Mirror"));
    EXPECT_THAT(texts(window), Contains("This update is required"));
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    QCoreApplication::sendEvent(window.findChild<DialogBarrier*>(), &escape);
    // The last button here is "Mirror". It opens its link, but a required update keeps the dialog
    // up.
    window.findChild<UpdateDialog*>()->findChildren<QPushButton*>().last()->click();
    settle();
    EXPECT_FALSE(dialog.isFinished());
    EXPECT_EQ(links.opened, u"https://b.example/x");
    // Deleting the page is what ends a required dialog here; if it did not, the await below would
    // never return.
    delete page;
    await(std::move(dialog));

    page = new QWidget(&window);
    update.isRequired = false;
    // A download without a label gets "Download" as its text.
    update.downloads.first().label.clear();
    dialog = showUpdateDialog(page, update, links, errors);
    EXPECT_THAT(buttons(), ElementsAre("Download", "Mirror", "Later"));
    EXPECT_THAT(texts(window), Not(Contains("This update is required")));
    links.opened.clear();
    QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
    // Enter right after opening must not start a download, because the key may have been meant for
    // what had the focus before.
    QCoreApplication::sendEvent(window.focusWidget(), &enter);
    EXPECT_EQ(links.opened, QString()) << "he was typing when it opened";
    // The update is optional now, so the last button is "Later", and it ends the task.
    window.findChild<UpdateDialog*>()->findChildren<QPushButton*>().last()->click();
    await(std::move(dialog));
}
