// A client on its user's computer, with the real service stand-in and the real core, from one start to the
// next.
#pragma once

#include "tests/journeys/person.h"
#include "tests/shell/whole_client.h"

#include <QLabel>
#include <QNetworkAccessManager>
#include <QNetworkProxy>
#include <QNetworkReply>
#include <QTcpSocket>

namespace vossik {

class ClientLife : public testing::Test {
protected:
    explicit ClientLife(const standin::ServiceOptions& options = {})
        : service(options) {
        service.control({{"event", "add_account"}, {"email", email}, {"password", password}});
    }
    void TearDown() override {
        if (client)
            quit();
        EXPECT_THAT(service.complaints(), testing::IsEmpty());
    }

    void start() {
        client = std::make_unique<WholeClient>(folder.path(), clock, service);
        client->fakes.windowManager.ready.complete();
        client->start();
        QWidget* const window = client->view.root().window();
        window->resize(1000, 720);
        window->show();
        person.emplace(*window);
    }

    // By the menu in the system's tray.
    void quit() {
        for (const TrayMenuItem& item : client->fakes.tray.menu)
            if (item.key == u"quit")
                client->fakes.tray.menuClicks.emit(item.id);
        runUntil([this] { return client->fakes.windowManager.calls.contains(QStringLiteral("close")); });
        EXPECT_FALSE(isListening());
        // Asks for news of the account as long as it gets answers, where the process would just end.
        service.control(
            {{"fault", "status"}, {"for", "user.entitlement.watch"}, {"status", 503}, {"times", -1}});
        const nlohmann::json state = service.control({{"report", true}}).at("state");
        for (const auto& [name, account] : state.at("accounts").items())
            service.control(
                {{"event", "change_account"}, {"email", name}, {"set", nlohmann::json::object()}});
        person.reset();
        client.reset();
        service.control({{"clear_faults", true}});
    }

    void enterAccount() {
        person->type("auth_email_field", QString::fromUtf8(email));
        person->type("auth_password_field", QString::fromUtf8(password));
        person->press(Qt::Key_Return, QStringLiteral("\r"));
    }
    void signIn() {
        enterAccount();
        // The nodes are there.
        person->waitFor("home_selected_route");
        person->waitForText(QStringLiteral("Hong Kong 01"));
        await(client->services.storage.settings.setLocalProxyPorts(ports.socks, ports.http));
    }

    void connect() {
        person->click("home_connect_button");
        person->waitForText(QStringLiteral("Connected"));
        checkConnected();
    }

    // What the screen says, what the core says, and what a program on this computer finds.
    void checkConnected() {
        EXPECT_TRUE(person->sees(QStringLiteral("Connected")));
        EXPECT_EQ(client->services.tunnel.coreService.state().phase(), ConnectionPhase::connected);
        EXPECT_TRUE(isListening());
    }
    void waitUntilDisconnected() {
        runUntil([this] {
            return client->services.tunnel.coreService.state().phase() == ConnectionPhase::disconnected;
        });
    }
    // Several may end the connection at once, each after the other.
    void checkDisconnected() {
        waitUntilDisconnected();
        EXPECT_FALSE(person->sees(QStringLiteral("Connected")));
        EXPECT_FALSE(isListening());
    }
    bool isListening() const {
        QTcpSocket socket;
        socket.connectToHost(QHostAddress::LocalHost, quint16(ports.http));
        return socket.waitForConnected();
    }

    // For programs on this computer.
    QNetworkProxy proxy() const {
        return {QNetworkProxy::HttpProxy, QStringLiteral("127.0.0.1"), quint16(ports.http)};
    }
    // As a browser would.
    QByteArray load(const QUrl& page) const {
        QNetworkAccessManager network;
        network.setProxy(proxy());
        const std::unique_ptr<QNetworkReply> reply(network.get(QNetworkRequest(page)));
        runUntil([&reply] { return reply->isFinished(); });
        return reply->readAll();
    }

    static constexpr const char* email = "first@example.com";
    static constexpr const char* password = "pass word 1";
    QTemporaryDir folder;
    SystemClock clock;
    standin::Service service;
    const FreePorts ports;
    std::unique_ptr<WholeClient> client;
    std::optional<Person> person;
};

} // namespace vossik
