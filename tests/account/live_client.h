// A client's way from its account services to the stand-in service and back, all of it real. Another one on
// the same folder is the next start.
#pragma once

#include "account/auth_api.h"
#include "account/device_manager.h"
#include "account/identity_actions.h"
#include "tests/api/service_client.h"
#include "tests/support/fake_clock.h"

#include <gmock/gmock.h>

namespace vossik {

struct LiveClient : ServiceClient {
    using ServiceClient::ServiceClient;
    ~LiveClient() { waitUntilQuiet(); }

    // As the start of the client does it; false without a network and without a kept configuration.
    bool start() {
        await(storage.ensureInitialized());
        const bool isReady = !await(airportService.ensureConfig());
        await(devices.initialize());
        return isReady;
    }

    AccountSession session{generation, api, preferences, clock, [] {}};
    IdentityActions actions{identity, records, sealed, generation, airport, clock, random, log};
    AuthApi auth{actions, api, identity, session, generation, airport, storage, preferences};
    DeviceManager devices{{.calls = api,
                           .storage = storage,
                           .installation = installation,
                           .fingerprint = fingerprint,
                           .clock = clock,
                           .random = random,
                           .notifySubscriptionVersion = [](const QString&) {},
                           .log = log,
                           .print = log}};
};

// The service with two accounts, and a place for the client's files.
struct LiveTest : testing::Test {
    LiveTest() {
        clock.setNow(std::chrono::system_clock::now());
        for (const char* email : {"first@example.com", "second@example.com"})
            service.control({{"event", "add_account"}, {"email", email}, {"password", "pass word 1"}});
    }
    void TearDown() override { EXPECT_THAT(service.complaints(), testing::IsEmpty()); }

    std::unique_ptr<LiveClient> start() {
        auto client = std::make_unique<LiveClient>(folder.path(), clock, service, trust);
        client->start();
        return client;
    }
    static Json login(LiveClient& client, const QString& email = QStringLiteral("first@example.com")) {
        return await(client.auth.login(email, QStringLiteral("pass word 1")));
    }
    int requests(const char* action) {
        return service.control({{"report", true}}).at("calls").value(action, 0);
    }

    QTemporaryDir folder;
    FakeClock clock;
    standin::Service service;
    // Reading the system's certificates takes longer than all else that a start does.
    SecureSocketContextProvider trust{[](const QString&) {},
                                      QByteArray::fromStdString(service.rootCertificate())};
};

} // namespace vossik
