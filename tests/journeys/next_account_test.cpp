// Two people at one computer, one after the other.
#include "tests/journeys/client_life.h"
#include "tests/journeys/everything_stored.h"

namespace vossik {

// Lets one person use the client, collects texts that would give him away, and looks for them
// after he has signed out and again after a second person has signed in. The search covers the
// widgets of the window and the stored files, with sealed values opened. Before the sign-out the
// same search has to find the traces in the files, since finding nothing would otherwise prove
// nothing.
struct NextAccount : ClientLife {
    // All that the window has, whether or not it can be seen now.
    QByteArray everythingShown() const {
        QStringList texts;
        // Hidden widgets are among the children too. A widget without one of these properties adds
        // an empty text.
        for (const QWidget* widget : client->view.root().window()->findChildren<QWidget*>())
            for (const char* property : {"text", "placeholderText", "toolTip", "accessibleName"})
                texts += widget->property(property).toString();
        return texts.join(u'\n').toUtf8();
    }

    // Which of the texts that tell the first account are there.
    QList<QByteArray> tracesIn(const QByteArray& text) const {
        QList<QByteArray> found;
        for (const QByteArray& trace : traces)
            if (text.contains(trace))
                found += trace;
        return found;
    }
    // Passes for an empty list as well, so traces must be filled before.
    void expectNoTrace() const {
        EXPECT_THAT(tracesIn(everythingShown()), testing::IsEmpty());
        EXPECT_THAT(tracesIn(everythingStored(client->services)), testing::IsEmpty());
    }

    QList<QByteArray> traces;
};

TEST_F(NextAccount, FindsNothingOfTheOneBefore) {
    start();
    signIn();
    person->click("sidebar_customer_service");
    person->type("cs_chat_editor", QStringLiteral("It fails at my bank"));
    person->click("cs_chat_send_button");
    person->waitForText(QStringLiteral("Which node do you use?"));
    person->click("sidebar_nav_connect");
    connect();
    // No shorter connection is filed.
    const std::chrono::system_clock::time_point since = clock.now();
    runUntil([&] { return clock.now() - since > std::chrono::seconds(1); });
    const nlohmann::json state = service.control({{"report", true}}).at("state");
    const nlohmann::json& account = state.at("accounts").at(email);
    traces = {email, password, "my bank", "Hong Kong", "Tokyo", "hk.example.com"};
    // The uuid and the session tokens are not seen on the screen, so they are taken from the
    // service's report.
    traces += QByteArray::fromStdString(account.at("uuid"));
    for (const auto& [token, session] : state.at("sessions").items())
        traces += QByteArray::fromStdString(token);
    quit();

    // Without a network all of it is still there.
    service.control({{"fault", "status"}, {"status", 502}, {"times", -1}});
    start();
    person->waitForText(QStringLiteral("Hong Kong 01"));
    EXPECT_EQ(client->services.storage.settings.current().connectionHistory.size(), 1);
    // With one session there are eight traces, and seven of them must be found.
    EXPECT_THAT(tracesIn(everythingStored(client->services)), testing::SizeIs(traces.size() - 1))
        << "all but the password";
    // Also clears the fault, so the next start has its service again.
    quit();

    start();
    connect();
    const auto ownNodes = [this]() -> UserSubscriptionService& {
        return client->services.nodes.userSubscriptions;
    };
    // This node and the exit chosen below were added by the person himself and are not part of his
    // account, yet they have to go with him.
    await(ownNodes().import(QStringLiteral("trojan://own@192.0.2.9:443#Office")));
    const auto [own, exit] = ownNodes().nodes().first();
    await(ownNodes().selectChainExit(own.id, exit));
    person->click("sidebar_nav_profile");
    person->click("profile_change_password");
    person->waitFor("change_password_submit");
    // Typed but not sent, so that the password stands in a field of the window when the sign-out
    // comes.
    person->write(QString::fromUtf8(password));
    EXPECT_TRUE(await(client->startup->gate().logout()));
    person->waitFor("auth_submit_button");
    checkDisconnected();
    expectNoTrace();

    // Other nodes for the second person, or a "Hong Kong" found later could be his own.
    service.control({{"event", "change_nodes"},
                     {"nodes",
                      {{{"name", "Paris 01"},
                        {"address", "127.0.0.11"},
                        {"delay_ms", 1},
                        {"down", false},
                        {"link", "trojan://demo@{server}?sni=fr.example.com"}}}}});
    service.control({{"event", "add_account"}, {"email", "second@example.com"}, {"password", "other word"}});
    person->type("auth_email_field", QStringLiteral("second@example.com"));
    person->type("auth_password_field", QStringLiteral("other word"));
    person->press(Qt::Key_Return, QStringLiteral("\r"));
    person->waitForText(QStringLiteral("Paris 01"));
    EXPECT_FALSE(ownNodes().isChainEnabled()) << "it leads through the exit of another person";
    // The one left is that of the new account, and the imported one is gone.
    EXPECT_EQ(ownNodes().subscriptions().size(), 1);
    // Opens the pages that would show the former history and conversation.
    person->click("sidebar_connection_history");
    person->click("sidebar_customer_service");
    person->waitForText(QStringLiteral("How can we help you?"));
    expectNoTrace();
}

} // namespace vossik
