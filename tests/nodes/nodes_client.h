// The services of this folder over real storage, with a service and web servers that answer as a test tells.
#pragma once

#include "nodes/subscription_service.h"
#include "nodes/user_subscription_service.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace vossik {

struct FakeWeb final : HttpClient {
    std::vector<HttpRequest> requests;
    std::function<HttpResponse(const HttpRequest&)> answer;

    Task<HttpResponse> send(HttpRequest request) override {
        requests.push_back(request);
        HttpResponse response = answer(request);
        response.url = request.url;
        co_return response;
    }
};

inline QString nodeLink(const QString& name, const QString& host = QStringLiteral("a.example.com")) {
    return QStringLiteral("trojan://secret-password@%1:443#%2\n").arg(host, name);
}

inline QStringList namesOf(const QList<ServerNode>& nodes) {
    QStringList names;
    for (const ServerNode& node : nodes)
        names += node.name();
    return names;
}

// Another one on the same folder is the next start.
struct NodesClient {
    explicit NodesClient(const QString& folder, FakeClock& clock)
        : folder(folder)
        , clock(clock) {
        airport.setCurrentAirportId(QStringLiteral("one"));
    }
    ~NodesClient() { settle(); }

    static Task<MachineFacts> machine() { co_return MachineFacts{.hostName = QStringLiteral("DESK")}; }

    Task<Json> readSubscription() {
        ++calls;
        if (answered)
            co_await answered->task();
        co_return Json{{"raw", raw}};
    }
    Task<std::optional<KeyBundle>> readKeyBundle() {
        if (!isKeyReadable)
            throw StateError(QStringLiteral("protected storage field unreadable"));
        co_return KeyBundle{.scope = {airport.effectiveAirportId(), QStringLiteral("device")},
                            .accountOwner = QStringLiteral("7"),
                            .sessionToken = token};
    }
    QString everyLine() const { return lines.join(u'\n'); }

    const QString folder;
    FakeClock& clock;
    QStringList lines;
    const LogLine log = [this](const QString& line) { lines += line; };
    const LogLine silent = [](const QString&) {};
    SeededRandom random{1};
    PreferencesStore preferences{folder + QStringLiteral("/preferences.json"), log};
    SecureStorageService storage{preferences, random, machine, log, [](const QString&, const QString&) {}};
    AirportConfig airport;
    SessionGeneration session;
    FakeWeb web;

    QString raw = nodeLink(QStringLiteral("A"));
    QString token = QStringLiteral("token");
    bool isKeyReadable = true;
    int calls = 0;
    std::optional<Completer<>> answered; // set: the service answers when it is completed

    AccountBoundList accountBound;
    SubscriptionService nodes{{.accountBound = accountBound,
                               .readSubscription = [this](bool) { return readSubscription(); },
                               .readKeyBundle = [this] { return readKeyBundle(); },
                               .http = web,
                               .storage = storage,
                               .preferences = preferences,
                               .session = session,
                               .airport = airport,
                               .clock = clock,
                               .random = random,
                               .supportFolder = folder,
                               .log = log,
                               .print = silent}};
    UserSubscriptionService personal{storage, web, clock, log, silent};
};

struct NodesTest : testing::Test {
    std::unique_ptr<NodesClient> start() { return std::make_unique<NodesClient>(folder.path(), clock); }

    QTemporaryDir folder;
    FakeClock clock;
};

} // namespace vossik
