// A whole client as the product puts it together, on the stand-in service. Another one on the same folder is
// the next start.
#pragma once

#include "base/async/task_life.h"
#include "base/files.h"
#include "engine/engine.h"
#include "engine/view.h"
#include "shell/startup.h"
#include "standins/service/service.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_plugins.h"
#include "tests/support/fake_windows_settings.h"

#include <QFileInfo>
#include <QTcpServer>
#include <QTemporaryDir>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <mutex>

namespace vossik {

// For a connection beside those of other tests on this computer: nobody listens there, nor does the system
// give them to outgoing connections while the client is not connected.
struct FreePorts {
    FreePorts() {
        static int next = 10'000 + int(QCoreApplication::applicationPid() % 500) * 40;
        do {
            socks = next++;
            http = next++;
        } while (!isFree(socks) || !isFree(http));
    }
    static bool isFree(int port) { return QTcpServer().listen(QHostAddress::LocalHost, quint16(port)); }

    int socks = 0;
    int http = 0;
};

struct WholeClient {
    // The service has its own address and, behind it, these.
    WholeClient(const QString& folder, Clock& clock, const standin::Service& service,
                const QStringList& furtherAddresses = {},
                const QString& programFolder = QFileInfo(QStringLiteral(VLKCORE_full)).path() +
                                               QStringLiteral("/../.."))
        : services(
              {.programFolder = programFolder,
               .supportFolder = folder,
               .logFolder = folder + QStringLiteral("/logs"),
               .serviceAddresses = QStringList(QString::fromStdString(service.origin())) + furtherAddresses,
               .transportMode = service.isLegacy() ? ClientBootstrapTransportMode::legacy
                                                   : ClientBootstrapTransportMode::v3Required,
               .serviceRoot = QByteArray::fromStdString(service.rootCertificate()),
               .windowsSettings = &windowsSettings},
              fakes.plugins(), clock, random, [this](const QString& line) { print(line); }) {}
    ~WholeClient() {
        if (isLastOfProcess)
            return;
        finishRequests();
        startup.reset();
        await(services.storage.finishWriting());
        // It would end with the process; still running, it takes no other client.
        if (services.core.bindings.isLoaded())
            await(services.core.bindings.stop());
    }

    // As the runner starts it.
    void start() {
        startup.emplace(engine, services);
        startup->run();
        engine.beginFrames();
    }

    // Those that are under way, and what follows from them.
    void finishRequests() {
        for (settle(); services.road.connections.isLending(); settle())
            runUntil([this] { return !services.road.connections.isLending(); });
    }

    // Also from workers.
    void print(const QString& line) {
        {
            const std::lock_guard lock(printing);
            printed += line;
        }
        if (!breaksAt.isEmpty() && line.contains(breaksAt))
            throw StateError(QStringLiteral("nobody expects this"));
    }
    auto countPrinted(const char* part) {
        const std::lock_guard lock(printing);
        return printed.filter(QString::fromUtf8(part)).size();
    }
    bool hasPrinted(const char* part) { return countPrinted(part) > 0; }
    // The stages of the start in their order, without their times.
    QStringList stages() const {
        QStringList names;
        for (const QString& line : services.storage.trace.lines())
            names += line.section(QStringLiteral(" | "), 1);
        return names;
    }

    // The process ends with it, as that of a real client does: what is under way then is never finished.
    bool isLastOfProcess = false;

    const TaskLife life;
    std::mutex printing;
    QStringList printed;
    QString breaksAt; // a line that cannot be printed, for a failure that nothing foresees
    FakeWindowsSettings windowsSettings;
    FakePlugins fakes;
    SecureRandom random;
    View view{1280, 720};
    Engine engine{view, EngineProject(L"data")};
    ClientServices services;
    std::optional<Startup> startup;
};

// The service with an account, and a place for the client's files.
struct WholeClientTest : testing::Test {
    explicit WholeClientTest(const standin::ServiceOptions& options = {})
        : service(options) {
        clock.setNow(std::chrono::system_clock::now());
        service.control(
            {{"event", "add_account"}, {"email", "first@example.com"}, {"password", "pass word 1"}});
        keepNewsBack();
    }
    // The service answers when something has changed, which would hold up all who wait for the last answer.
    void keepNewsBack() {
        service.control(
            {{"fault", "status"}, {"for", "user.entitlement.watch"}, {"status", 503}, {"times", -1}});
    }
    void TearDown() override {
        client.reset();
        EXPECT_THAT(service.complaints(), testing::IsEmpty());
    }
    WholeClient& makeClient() {
        client.reset();
        client = std::make_unique<WholeClient>(folder.path(), clock, service);
        return *client;
    }

    void signIn() {
        makeClient().start();
        AuthGate& gate = client->startup->gate();
        passTimeUntil([&gate] { return gate.state().screen != AuthGate::Screen::checking; });
        await(client->services.account.auth.login(QStringLiteral("first@example.com"),
                                                  QStringLiteral("pass word 1")));
        await(gate.completeLogin());
        await(client->services.storage.settings.setLocalProxyPorts(ports.socks, ports.http));
        client->finishRequests();
    }

    // Lets virtual time pass, but not while an answer of the service is on its way.
    void passTimeUntil(const std::function<bool()>& condition) {
        const auto end = clock.steady() + std::chrono::hours(6);
        for (client->finishRequests(); !condition(); client->finishRequests()) {
            if (clock.steady() > end)
                throw TimeoutError(QStringLiteral("nothing came for hours"));
            clock.advance(std::chrono::milliseconds(500));
        }
    }

    QTemporaryDir folder;
    const FreePorts ports;
    FakeClock clock;
    standin::Service service;
    std::unique_ptr<WholeClient> client;
};

} // namespace vossik
