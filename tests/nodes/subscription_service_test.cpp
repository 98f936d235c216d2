/*
 * Drives the subscription service through a client with a scripted backend, and checks what is
 * fetched, cached, stored and given back. A test sets the next answer in client->raw or, after
 * useAddress, in client->web.answer, then awaits a fetch and compares node names. What has to
 * survive a restart is tested by closing one client at the end of a block and starting another,
 * while the clock and the stored data belong to the fixture. The two tests at the end need no
 * client: they pass answers straight to the functions that read content.
 */
#include "base/error_as.h"
#include "base/regex.h"
#include "foundation/crypto.h"
#include "nodes/subscription_content_reader.h"
#include "tests/nodes/nodes_client.h"

namespace vossik {

using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

struct SubscriptionServiceTest : NodesTest {
    // A subscription at an address of its own, which only older installations still have.
    static void useAddress(NodesClient& client) {
        // Has to run before the first fetch, since the tests that call it count on the download
        // going through client.web.
        await(client.preferences.write(QStringLiteral("cached_subscription_url"),
                                       QStringLiteral("https://sub.example.com/clash")));
        await(client.preferences.write(QStringLiteral("cached_subscription_airport_id"),
                                       QStringLiteral("one")));
    }
    // Gives "none" on success, otherwise the type name, a space and the text, so that one string
    // checks both the class and the message. What isn't a std::exception passes through and fails
    // the test.
    template <class T>
    static QString failureOf(Task<T> task) {
        try {
            await(std::move(task));
            return QStringLiteral("none");
        } catch (const std::exception&) {
            return errorTypeName(std::current_exception()) + u' ' + errorText(std::current_exception());
        }
    }
    // Call it only after the block of the former client has ended. The new client has fetched
    // nothing, so the names it gives come from storage and not from memory.
    QStringList storedNames() {
        const auto client = start(); // the next start, which asks nobody
        return namesOf(await(client->nodes.getCachedNodes(true)));
    }
};

TEST_F(SubscriptionServiceTest, SharesOneRequestUnlessANewOneIsForced) {
    const auto client = start();
    // Holds the answer back until complete(), so that all four fetches below are made while none
    // of them can have finished.
    client->answered.emplace();
    const auto first = client->nodes.fetchNodes();
    const auto second = client->nodes.fetchNodes();
    const auto forced = client->nodes.fetchNodes(true);
    const auto alsoForced = client->nodes.fetchNodes(true);
    runUntil([&] { return client->calls == 1; });
    client->answered->complete();
    EXPECT_EQ(await(first), await(second));
    EXPECT_EQ(namesOf(await(forced)), QStringList(QStringLiteral("A")));
    await(alsoForced);
    // Four fetches, two requests: the unforced pair shares one and the forced pair another. A
    // forced fetch may not be satisfied by a request that was made before it, but two forced ones
    // may share.
    EXPECT_EQ(client->calls, 2);

    // Unforced and with nodes at hand, so it is answered from the cache and the count stays at 2.
    await(client->nodes.fetchNodes());
    EXPECT_EQ(client->calls, 2);
    EXPECT_THAT(client->everyLine().toStdString(), Not(HasSubstr("secret-password")));
}

TEST_F(SubscriptionServiceTest, AsksAgainWhenThereWereNoNodesAndKeepsTheFormerOnes) {
    const auto client = start();
    client->raw.clear();
    // An empty list is a valid result here, not an exception, but it must not count as a cached
    // one: the next fetch is unforced and still has to reach the service to find A.
    EXPECT_TRUE(await(client->nodes.fetchNodes()).isEmpty());
    client->raw = nodeLink(QStringLiteral("A"));
    EXPECT_EQ(namesOf(await(client->nodes.fetchNodes())), QStringList(QStringLiteral("A")));

    // A page instead of a list doesn't replace the nodes. The forced fetch returns the former A,
    // and only fetchFailure() tells that it went wrong.
    client->raw = QStringLiteral("<html>Please log in");
    EXPECT_EQ(namesOf(await(client->nodes.fetchNodes(true))), QStringList(QStringLiteral("A")));
    const auto* empty = errorAs<SubscriptionEmpty>(client->nodes.fetchFailure());
    ASSERT_TRUE(empty);
    EXPECT_EQ(empty->answer, EmptySubscription::webPage);
}

TEST_F(SubscriptionServiceTest, StoresOfManyListsTheLastAlone) {
    {
        const auto client = start();
        // Each pass is a whole forced fetch, so four lists come to be stored in quick succession.
        // An earlier write that landed after the last one would leave A, B or C behind.
        for (const char* name : {"A", "B", "C", "D"}) {
            client->raw = nodeLink(QString::fromLatin1(name));
            await(client->nodes.fetchNodes(true));
        }
        // Storing can go on after fetchNodes() has returned, so the pending work is run out before
        // the client is destroyed.
        settle();
    }
    EXPECT_EQ(storedNames(), QStringList(QStringLiteral("D")));
}

TEST_F(SubscriptionServiceTest, KeepsTheLatencyOfNodesThatAreStillThere) {
    const auto client = start();
    // The latency is written through the list that was returned and expected in the next one, so
    // the probe results have to be shared with the nodes the service keeps.
    await(client->nodes.fetchNodes()).first().probeResults().latencyMs = 42;
    // The first link differs from the former one in its name only and has to be recognised as the
    // same node. The second has another host, so it must start without a latency.
    client->raw = nodeLink(QStringLiteral("Renamed")) +
                  nodeLink(QStringLiteral("New"), QStringLiteral("b.example.com"));
    const QList<ServerNode> nodes = await(client->nodes.fetchNodes(true));
    EXPECT_EQ(namesOf(nodes), QStringList({QStringLiteral("Renamed"), QStringLiteral("New")}));
    EXPECT_EQ(nodes[0].probeResults().latencyMs, 42);
    EXPECT_FALSE(nodes[1].probeResults().latencyMs);
}

TEST_F(SubscriptionServiceTest, AsksAnewWhenTheServiceNamesAnotherVersion) {
    const auto client = start();
    client->nodes.notifySubscriptionVersion(QStringLiteral("1"));
    await(client->nodes.fetchNodes());
    client->raw = nodeLink(QStringLiteral("B"));
    QString told;
    // The callback writes into told, which is declared before listening and therefore destroyed
    // after it.
    const Subscription listening =
        client->nodes.observeVersion([&](const QString& version) { told = version; });
    client->nodes.notifySubscriptionVersion(QStringLiteral("2"));
    EXPECT_EQ(told, QStringLiteral("2"));
    // A new version discards nothing by itself: the cached A is still given out. It only makes the
    // next unforced fetch ask again, which then brings B.
    EXPECT_EQ(namesOf(await(client->nodes.getCachedNodes(true))), QStringList(QStringLiteral("A")));
    EXPECT_EQ(namesOf(await(client->nodes.fetchNodes())), QStringList(QStringLiteral("B")));

    told.clear();
    // Version 2 has been fetched by now, so naming it again must not reach the observer.
    client->nodes.notifySubscriptionVersion(QStringLiteral("2"));
    EXPECT_TRUE(told.isEmpty());
    client->raw = QStringLiteral("<html>Sign in to the hotel's network</html>");
    EXPECT_EQ(namesOf(await(client->nodes.fetchNodes(true))), QStringList(QStringLiteral("B")));
    // The same version a third time, but the forced fetch before it brought only a web page. A
    // failed fetch has to make the version news again, or observers would never hear that a retry
    // is due.
    client->nodes.notifySubscriptionVersion(QStringLiteral("2"));
    EXPECT_EQ(told, QStringLiteral("2")) << "its nodes could not be had the last time";

    // A link whose user part names an expired subscription isn't a node but a notice about the
    // account. Unlike the web page above, it makes the fetch throw instead of falling back to B.
    client->raw = QStringLiteral("trojan://x@subscription-expired@127.0.0.1:9#x");
    EXPECT_THROW(await(client->nodes.fetchNodes(true)), SubscriptionUnavailable);
    client->nodes.notifySubscriptionVersion(QStringLiteral("3"));
    EXPECT_EQ(told, QStringLiteral("3")) << "the user has renewed his plan";
}

TEST_F(SubscriptionServiceTest, WaitsLongerAfterEachRefusal) {
    const auto client = start();
    useAddress(*client);
    client->web.answer = [](const auto&) { return HttpResponse{.status = 429}; };
    // No nodes are known yet, so there is nothing to fall back to and the error reaches the
    // caller. The pattern wants a wait of 1 to 999 seconds, never 0.
    const QString failure = failureOf(client->nodes.fetchNodes());
    EXPECT_TRUE(regex(u"^Error Rate limited; retry in [1-9]\\d{0,2}s$").match(failure).hasMatch())
        << failure.toStdString();
    // Even a forced fetch is refused during the wait, and without a request: the count below stays
    // at 1.
    EXPECT_THAT(failureOf(client->nodes.fetchNodes(true)).toStdString(),
                HasSubstr("Subscription temporarily unavailable; retry in "));
    EXPECT_EQ(client->web.requests.size(), 1);
    clock.advance(300s);
    client->web.answer = [](const auto&) { return HttpResponse{.status = 200, .body = "trojan://p@h:1#C"}; };
    EXPECT_EQ(namesOf(await(client->nodes.fetchNodes())), QStringList(QStringLiteral("C")));
    EXPECT_FALSE(client->nodes.fetchFailure());
    // The gate has failed before the fetch begins. C is still returned because it was fetched
    // before, while fetchFailure(), cleared by the success above, is set again.
    client->answered.emplace().fail(std::make_exception_ptr(StateError(QStringLiteral("no answer"))));
    EXPECT_EQ(namesOf(await(client->nodes.fetchNodes(true))), QStringList(QStringLiteral("C")));
    EXPECT_TRUE(client->nodes.fetchFailure());
}

TEST_F(SubscriptionServiceTest, DownloadsAgainWhenWhatTheServerConfirmsIsGone) {
    const auto client = start();
    useAddress(*client);
    // Answers 304 to whoever sends the tag v1 and the full list to everyone else, so a fetch gets
    // nodes from a 304 only if it still has them cached.
    client->web.answer = [&](const HttpRequest& request) {
        const bool isKnown =
            request.headers.contains(std::pair(QStringLiteral("If-None-Match"), QStringLiteral("v1")));
        if (isKnown && client->web.requests.size() == 3)
            clock.setNow(clock.now() + 40min); // the answer takes until what is cached has expired
        return isKnown ? HttpResponse{.status = 304}
                       : HttpResponse{.status = 200,
                                      .headers = {{QStringLiteral("etag"), QStringLiteral("v1")}},
                                      .body = "trojan://p@h:1#C"};
    };
    await(client->nodes.fetchNodes());
    client->nodes.notifySubscriptionVersion(QStringLiteral("1"));
    // The first fetch is request 1. Version 2 makes request 2, whose 304 is met from the cache.
    // Version 3 makes request 3, during which the cache expires, so its 304 confirms a list that
    // is gone and request 4 has to download it without the tag.
    for (const QString& version : {QStringLiteral("2"), QStringLiteral("3")}) {
        client->nodes.notifySubscriptionVersion(version);
        EXPECT_EQ(namesOf(await(client->nodes.fetchNodes())), QStringList(QStringLiteral("C")));
    }
    EXPECT_EQ(client->web.requests.size(), 4);
}

TEST_F(SubscriptionServiceTest, GivesStoredNodesOnlyToTheSessionTheyBelongTo) {
    {
        const auto client = start();
        await(client->nodes.fetchNodes());
    }
    EXPECT_EQ(storedNames(), QStringList(QStringLiteral("A")));
    {
        const auto client = start();
        // Set before anything is read, so the stored nodes are first looked at under a token they
        // weren't stored for.
        client->token = QStringLiteral("another");
        EXPECT_TRUE(await(client->nodes.getCachedNodes(true)).isEmpty());
    }
    // This client has its usual token again, so an empty list means that the entry is gone and not
    // merely withheld.
    EXPECT_EQ(storedNames(), QStringList()); // they were removed
}

TEST_F(SubscriptionServiceTest, FindsStoredNodesThatCouldNotBeReadAtFirst) {
    {
        const auto client = start();
        await(client->nodes.fetchNodes());
    }
    const auto client = start();
    // The same client asks twice, first without a readable key. That failure must neither be
    // remembered as "nothing stored" nor delete the entry, or the second call would find 0 nodes
    // instead of 1.
    for (const bool isReadable : {false, true}) {
        client->isKeyReadable = isReadable;
        EXPECT_EQ(await(client->nodes.getCachedNodes(true)).size(), isReadable ? 1 : 0);
    }
}

TEST_F(SubscriptionServiceTest, CountsNodesAsOldWhenTheClockWasSetBackSince) {
    {
        const auto client = start();
        await(client->nodes.fetchNodes());
    }
    // The stored list now dates from 24 hours in the future. Its negative age must not pass for
    // fresh: A may still be shown from the cache, but an unforced fetch has to ask and get B.
    clock.setNow(clock.now() - 24h);
    const auto client = start();
    client->raw = nodeLink(QStringLiteral("B"));
    EXPECT_EQ(namesOf(await(client->nodes.getCachedNodes(true))), QStringList(QStringLiteral("A")));
    EXPECT_EQ(namesOf(await(client->nodes.fetchNodes())), QStringList(QStringLiteral("B")));
}

TEST_F(SubscriptionServiceTest, TakesBackWhatItWroteForAnAccountThatLeftMeanwhile) {
    {
        const auto client = start();
        await(client->nodes.fetchNodes());
    }
    {
        const auto client = start();
        client->raw = nodeLink(QStringLiteral("B"));
        const auto entry = QStringLiteral("secure_subscription_nodes_snapshot");
        await(client->storage.ensureInitialized());
        // Can be dereferenced because the client of the first block has stored a list under this
        // entry.
        const QString before = *client->preferences.readText(entry);
        await(client->nodes.fetchNodes(true));
        // Stops as soon as B has replaced A in the preferences, and the session moves on right
        // after that. The write then belongs to a session that is over, and A has to be put back,
        // not just B deleted.
        runUntil([&] { return client->preferences.readText(entry) != before; });
        client->session.advance();
    }
    EXPECT_EQ(storedNames(), QStringList(QStringLiteral("A")));
}

TEST_F(SubscriptionServiceTest, ForgetsTheNodesOfAnotherAirport) {
    const auto client = start();
    await(client->nodes.fetchNodes());
    client->airport.setCurrentAirportId(QStringLiteral("two"));
    // The list is still the newest one fetched, but it came from the former airport. It must not
    // be shown, nor satisfy the unforced fetch below.
    EXPECT_TRUE(await(client->nodes.getCachedNodes(true)).isEmpty());
    client->raw = nodeLink(QStringLiteral("B"));
    EXPECT_EQ(namesOf(await(client->nodes.fetchNodes())), QStringList(QStringLiteral("B")));
}

TEST(SubscriptionContent, TellsWhatAnAnswerWithoutNodesIs) {
    using enum EmptySubscription;
    // Pairs an answer with the kind expected for it. Blank text counts as nothing, and a
    // well-formed list whose only proxy has an unsupported type is told apart from an answer that
    // is no list at all.
    const std::pair<const char*, EmptySubscription> cases[] = {
        {" \n", nothing},
        {"<!DOCTYPE html><html>Please log in", webPage},
        {R"({"message": "no such user"})", jsonAnswer},
        {"\xEF\xBF\xBD\xEF\xBF\xBD", unreadable},
        {"ssr://c29tZXRoaW5n", unsupportedNodes},
        {"c3NyOi8vYzI5dFpYUm9hVzVu", unsupportedNodes},
        {"proxies:\n  - {name: a, type: snell, server: h, port: 1}\n", unsupportedNodes}};
    for (const auto& [text, kind] : cases) {
        // Only emptyAnswer matters here, so both callbacks ignore what they are given.
        const auto content = await(
            readSubscriptionContent(QString::fromUtf8(text), {}, [](const auto&) {}, [](const auto&) {}));
        EXPECT_EQ(content.emptyAnswer, kind) << text;
    }
}

TEST(SubscriptionContent, SeesWhenAnAccountGetsNoNodes) {
    using enum SubscriptionAccessReason;
    // Flags may be words or numbers: "Yes" and 1 count as set, 0 doesn't, so the second case is
    // decided by its other field. Without flags the links in raw decide, also when they are Base64
    // with a line break at the end. An ordinary link gives no reason.
    const std::pair<Json, std::optional<SubscriptionAccessReason>> cases[] = {
        {{{"subscription_expired", "Yes"}}, expired},
        {{{"subscription_expired", 0}, {"quota_exceeded", 1}}, quotaExceeded},
        {{{"raw", "ss://x@traffic-exceeded@127.0.0.1:9#over"}}, quotaExceeded},
        {{{"raw", QString::fromLatin1(QByteArray("vless://subscription-expired@127.0.0.1:9#x").toBase64() +
                                      "\r\n")}},
         expired},
        {{{"raw", "ss://x"}}, std::nullopt}};
    for (const auto& [answer, reason] : cases)
        EXPECT_EQ(unavailableReason(answer), reason) << answer;
}

} // namespace vossik
