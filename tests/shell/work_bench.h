// The work behind the pages, with a service, a core and a connection that do as the test says.
#pragma once

#include "shell/account_data.h"
#include "shell/connection_actions.h"
#include "shell/node_loader.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/plain_error_sources.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>
#include <gmock/gmock.h>

namespace vossik {

// Notes what it is asked to connect and reaches no server. A test sets the fields directly to
// choose what the code under test sees.
struct PlayedConnection final : NodeConnection {
    std::optional<ServerNode> node;
    QStringList connects;
    std::optional<Json> pending;
    bool isConnecting = false;

    Task<> connectNode(ServerNode wanted) override {
        // The name is taken before the next line moves the node away.
        connects += wanted.name();
        node = std::move(wanted);
        co_return;
    }
    std::optional<ServerNode> connectedNode() const override { return node; }
    // Set by the test alone; connectNode() does not touch it.
    bool isBusy() const override { return isConnecting; }
    Task<std::optional<Json>> takePendingReconnect(std::function<bool()> isWelcome) override {
        // A welcome reconnect is handed out once, as the exchange empties the field. If
        // isWelcome() says no, it stays for a later call.
        co_return isWelcome() ? std::exchange(pending, std::nullopt) : std::nullopt;
    }
};

// Members are built from top to bottom and destroyed in reverse, so each stands below those it
// refers to: the settings below the preferences, clock and log, the error display below its
// sources.
class ShellWorkTest : public testing::Test {
protected:
    ShellWorkTest() {
        await(settings.init());
        airport.setCurrentAirportId(QStringLiteral("AIRPORT_1"));
    }
    ~ShellWorkTest() override { settle(); }

    static ServerNode node(const QString& name) {
        // Nodes differ only in name and server: "a" gets the server "a.example".
        return ServerNode({.name = name,
                           .server = name + QStringLiteral(".example"),
                           .port = 443,
                           .type = QStringLiteral("vless"),
                           .credential = QStringLiteral("p"),
                           .settings = {{"uuid", "p"}}});
    }
    static QList<ServerNode> nodesNamed(const QStringList& names) {
        QList<ServerNode> nodes;
        for (const QString& name : names)
            nodes += node(name);
        return nodes;
    }
    QStringList shownNodes() const {
        QStringList names;
        // A list that was never set reads as an empty one here.
        for (const ServerNode& node : nodes.shown().nodes.value_or(QList<ServerNode>()))
            names += node.name();
        return names;
    }

    const QTemporaryDir folder;
    FakeClock clock;
    SeededRandom random{1};
    QStringList logged;
    const LogLine log = [this](const QString& line) { logged += line; };
    PreferencesStore preferences{folder.filePath(QStringLiteral("preferences.json")), log};
    SettingsService settings{preferences, clock, log, log};
    SessionGeneration session;
    AirportConfig airport;
    PlainErrorSources errorSources;
    ErrorDisplay errors{errorSources, clock, random};
    NodeList nodes;
    QStringList notices; // "error: text"
    ShellNotices noticeStream;
    // Declared after the stream and the notices, so that it stops listening before either is gone.
    Subscription noticeWatch = noticeStream.listen([this](const ShellNotice& notice) {
        // The number of the kind is the index, so the order must be that of the enum: 3 gives
        // "error: ".
        const char* kinds[] = {"success: ", "info: ", "warning: ", "error: "};
        notices += QString::fromLatin1(kinds[int(notice.kind)]) + notice.text.in(nullptr);
    });
};

} // namespace vossik
