// The settings of a running client, changed as its user changes them.
#include "tests/shell/whole_client.h"

#include "shell/root_shell.h"
#include "ui/common/text_fields.h"
#include "ui/common/text_label.h"

#include <QAbstractButton>

namespace vossik {

using namespace std::chrono_literals;

// Drives a whole client through its widgets, which the helpers find by object name below the top
// window. The lookup is made anew on every call, so a page that was opened or rebuilt in between
// does no harm. A test signs in first, then opens the settings, then presses what the opened page
// holds.
struct SettingsPagesTest : WholeClientTest {
    QWidget& root() const { return *client->view.root().window(); }
    // A missing button ends only this helper, not the test that called it; the failure names the
    // button. The click runs its slots at once, and the requests they begin are finished before
    // the next step.
    void press(const char* name) {
        auto* button = root().findChild<QAbstractButton*>(QString::fromLatin1(name));
        ASSERT_TRUE(button) << name;
        button->click();
        client->finishRequests();
    }
    void type(const char* field, int number) const {
        root().findChild<FormTextField*>(QString::fromLatin1(field))->setText(QString::number(number));
    }
    void openSettings() {
        press("sidebar_settings");
        clock.advance(100ms);
    }
    void connect() {
        client->services.connection.controller.toggleConnection().detach();
        waitUntilConnected();
    }
    // Both conditions are needed: the status is what the client shows, the running core is what
    // carries the connection. The clock is a fake one, so it has to be moved on while waiting.
    void waitUntilConnected() {
        passTimeUntil([this] {
            return client->services.connection.controller.shown().status == ShellConnectionState::connected &&
                   client->services.tunnel.coreService.state().isRunning;
        });
    }
    // Where the core takes connections.
    std::vector<std::string> listeners() const {
        std::vector<std::string> places;
        const std::optional<Json> core = client->services.core.capabilities.presentCapabilities();
        for (const Json& listener : (*core)["inbound_family"]["active_listeners"])
            places.push_back(listener["addr"].get<std::string>() + ":" + listener["port"].dump());
        return places;
    }
};

TEST_F(SettingsPagesTest, ReachTheConnection) {
    signIn();
    const auto usesSystemProxy = [this] {
        return client->windowsSettings.machine.values[InternetSetting::ProxyEnable].asNumber() == 1;
    };
    connect();
    EXPECT_TRUE(usesSystemProxy());
    openSettings();
    press("settings_tunnel_mode_proxyOnly");
    waitUntilConnected();
    EXPECT_EQ(client->services.tunnel.coreService.state().activeTunnelMode, TunnelMode::proxyOnly);
    EXPECT_FALSE(usesSystemProxy());

    const FreePorts others;
    press("settings_configure_ports");
    type("local_ports_socks", others.socks);
    type("local_ports_http", others.http);
    press("local_ports_save");
    waitUntilConnected();
    // The core may name its two listeners in any order. An exact match also shows that the former
    // ports are closed.
    EXPECT_THAT(listeners(), testing::UnorderedElementsAre("127.0.0.1:" + std::to_string(others.socks),
                                                           "127.0.0.1:" + std::to_string(others.http)));

    press("settings_lan_share");
    press("lan_exposure_switch");
    press("lan_exposure_save");
    // After the ports were saved it was enough to wait. Here the test takes the connection down
    // and up itself before it looks for the new address; the ports stay as chosen above.
    await(client->services.tunnel.coreService.disconnect());
    connect();
    EXPECT_THAT(listeners(), testing::UnorderedElementsAre("0.0.0.0:" + std::to_string(others.socks),
                                                           "0.0.0.0:" + std::to_string(others.http)));
}

TEST_F(SettingsPagesTest, ShowTheLogToWhomTheServiceLetsSeeIt) {
    signIn();
    openSettings();
    press("settings_tools");
    const QString log = folder.filePath(QStringLiteral("logs/debug.log.enc"));
    // Sends the press straight to the label, as a label has no click() to call. The requests are
    // finished once, after the last tap.
    const auto tap = [this](const char* label, int times) {
        for (int i = 0; i < times; ++i) {
            auto* text = root().findChild<TextLabel*>(QString::fromLatin1(label));
            QMouseEvent event(QEvent::MouseButtonPress, {}, text->mapToGlobal(QPointF()), Qt::LeftButton,
                              Qt::LeftButton, {});
            QCoreApplication::sendEvent(text, &event);
        }
        client->finishRequests();
    };
    // Three taps on the subtitle open nothing by themselves. They do so only after five taps on
    // the title.
    tap("tools_subtitle", 3);
    EXPECT_FALSE(root().findChild<QWidget*>(QStringLiteral("debug_access_dialog")));
    tap("tools_title", 5);
    tap("tools_subtitle", 3);
    // A refused code leaves the dialog open, so the second one can be typed into the same field.
    // Until a code is accepted no log file exists.
    type("debug_access_code", 654321);
    press("debug_access_verify");
    EXPECT_FALSE(client->services.storage.debugLog.isEnabled().value());
    EXPECT_FALSE(QFileInfo::exists(log));
    type("debug_access_code", 123456);
    press("debug_access_verify");
    ASSERT_TRUE(client->services.storage.debugLog.isEnabled().value());

    client->services.log(QStringLiteral("[Test] a line to read"));
    clock.advance(5s);
    client->finishRequests();
    // The line is on the page in plain text but cannot be found as such in the file.
    EXPECT_FALSE(readFile(log).contains("a line to read"));
    EXPECT_TRUE(root().findChild<QPlainTextEdit*>()->toPlainText().contains(u"a line to read"));
    EXPECT_FALSE(root().findChild<QWidget*>(QStringLiteral("tools_crash_tests"))) << "with a core for users";
    // Logging out waits on the fake clock, so the task is kept and time passes until it has
    // finished.
    const Task<bool> leaving = client->startup->gate().logout();
    passTimeUntil([&leaving] { return leaving.isFinished(); });
    EXPECT_FALSE(client->services.storage.debugLog.isEnabled().value()) << "it outlives the account";
}

} // namespace vossik
