/*
 * Tests the subscriptions a user adds himself, and the node among them that can be chosen as the
 * exit of a chain. Entries are added through client->personal or written to storage as an older
 * release would have left them, and downloads are answered by client->web.answer. Several tests
 * end one client and start another to see what is restored. The rule behind the chain tests is
 * that a connection fails rather than go out without the chosen exit.
 */
#include "base/files.h"
#include "tests/nodes/nodes_client.h"
#include "tests/support/refused_file.h"

namespace vossik {

struct UserSubscriptionServiceTest : NodesTest {
    // The id serves as the name too. addedAt comes from the system's clock, not from the one of
    // the fixture.
    static UserSubscription subscription(const QString& id, const QString& url) {
        return {.id = id, .url = url, .name = id, .addedAt = QDateTime::currentDateTime()};
    }
    static QStringList idsOf(const UserSubscriptionService& service) {
        QStringList ids;
        for (const UserSubscription& subscription : service.subscriptions())
            ids += subscription.id;
        return ids;
    }
    // Gives the code of the failure, or "none" when resolving succeeds, whether or not it found an
    // exit. Other exceptions pass through and fail the test.
    static std::string chainFailure(UserSubscriptionService& service, const OutboundChainCapabilities& core) {
        try {
            await(service.resolveChainExit(core));
            return "none";
        } catch (const ChainProxyException& failure) {
            return failure.code.toStdString();
        }
    }

    // A core that can do the chaining. Tests pass {} instead for one that advertises nothing.
    const OutboundChainCapabilities chainingCore{.schemaVersion = QStringLiteral("1.0"),
                                                 .supported = true,
                                                 .configField = QStringLiteral("proxySettings.tag"),
                                                 .maxHops = 2,
                                                 .tcp = true,
                                                 .failClosed = true};
};

TEST_F(UserSubscriptionServiceTest, LosesNothingThatIsStored) {
    {
        const auto client = start();
        // Written before this client has used its personal subscriptions. The 7 is no subscription
        // and has to be skipped without taking "old" down with it.
        await(client->storage.write(
            storedNames::userSubscriptions,
            QStringLiteral(
                R"([7, {"id": "old", "url": "https://x", "addedAt": "2024-05-06T07:08:09.123456"}])")));
    }
    const auto client = start();
    // Adding has to load what is stored first, or saving the new entry would overwrite "old".
    await(client->personal.add(subscription(QStringLiteral("new"), QStringLiteral("https://y"))));
    EXPECT_EQ(idsOf(client->personal), QStringList({QStringLiteral("old"), QStringLiteral("new")}));
    EXPECT_THAT(client->lines,
                testing::Contains(QStringLiteral("[UserSubscriptionService] loaded 1 subscription(s), "
                                                 "skipped 1 malformed entry")));
    // The whole list was written again, so "old" is now first, its missing fields are filled in
    // and its time is cut from .123456 to .123.
    const Json stored = *parseJson(*await(client->storage.read(storedNames::userSubscriptions)));
    EXPECT_EQ(stored[0], *parseJson(QStringLiteral(R"({"id": "old", "url": "https://x", "name": "",
        "addedAt": "2024-05-06T07:08:09.123", "lastUpdatedAt": null, "nodeCount": 0})")));
}

TEST_F(UserSubscriptionServiceTest, UsesTheExitOfAnOlderReleaseAlthoughTheDiskIsFull) {
    const auto client = start();
    // The exit is kept in the subscription itself here and has to be taken over from there,
    // although the result can't be saved.
    await(
        client->storage.write(storedNames::userSubscriptions,
                              QStringLiteral(R"([{"id": "old", "url": "https://x", "chainExitNodeKey": "key",
                                                    "addedAt": "2024-05-06T07:08:09.123456"}])")));
    const QString file = folder.filePath(QStringLiteral("preferences.json"));
    ASSERT_TRUE(QFile::remove(file) && QDir().mkdir(file)); // nothing can be written there any more
    await(client->personal.ensureInitialized());
    EXPECT_TRUE(client->personal.isChainExitActive());
    // Leaving throws because it can't be saved, but the chain has to be off in memory all the
    // same.
    EXPECT_THROW(await(client->personal.leaveChain()), Error);
    EXPECT_FALSE(client->personal.isChainExitActive()) << "the next user would go out through it";
    ASSERT_TRUE(QDir().rmdir(file));
    // The chain is already off in memory, yet this call must still write, or the next start would
    // find it on.
    await(client->personal.leaveChain());
    EXPECT_EQ(await(client->storage.read(storedNames::chainProxyEnabled)), QStringLiteral("false"));
}

TEST_F(UserSubscriptionServiceTest, KeepsTheNodesWhenARefreshFails) {
    const auto client = start();
    await(client->personal.add(subscription(QStringLiteral("a"), QStringLiteral("https://a.example.com"))));
    // This address is itself a link, with a space in front, and yields its node without a
    // download.
    await(client->personal.add(subscription(QStringLiteral("b"), QStringLiteral(" trojan://p@h:1#B"))));
    HttpResponse answer{.status = 200, .body = "trojan://p@h:1#A"};
    // Captures answer by reference, so assigning to it later changes what the next request gets.
    client->web.answer = [&](const auto&) { return answer; };
    await(client->personal.refreshAll());
    // One node from each subscription. Both point to p@h:1, so equal nodes of different
    // subscriptions aren't merged.
    EXPECT_EQ(client->personal.nodes().size(), 2);
    for (const HttpResponse& none :
         {HttpResponse{.status = 500, .body = "<html>"},
          HttpResponse{.status = 200, .body = "<html>Welcome to our hotel. Your room number, please."}}) {
        answer = none;
        EXPECT_THROW(await(client->personal.refreshAll()), Error);
        EXPECT_EQ(client->personal.nodes().size(), 2);
    }
    // A blank answer keeps the nodes as well, but unlike an error or a page it doesn't throw.
    answer = {.status = 200, .body = " \n"};
    await(client->personal.refreshAll());
    EXPECT_EQ(client->personal.nodes().size(), 2);
    EXPECT_EQ(client->personal.subscriptions()[0].nodeCount, 1);

    // Removed while its nodes are on their way.
    answer = {.status = 200, .body = "trojan://p@h:1#A"};
    // Both are started before either is awaited. The refresh must not bring back the nodes of a
    // subscription removed meanwhile, so only the one of "b" is left.
    const auto refresh = client->personal.refresh(QStringLiteral("a"));
    const auto removal = client->personal.remove(QStringLiteral("a"));
    await(refresh);
    await(removal);
    EXPECT_EQ(client->personal.nodes().size(), 1);
}

TEST_F(UserSubscriptionServiceTest, FindsTheChosenExitAgainOrRefusesToConnect) {
    {
        const auto client = start();
        await(
            client->personal.add(subscription(QStringLiteral("a"), QStringLiteral("https://a.example.com"))));
        // With no exit chosen there is nothing to resolve, so even a core without chaining gets an
        // empty result, not a failure.
        EXPECT_FALSE(await(client->personal.resolveChainExit({})));
        client->web.answer = [](const auto&) {
            return HttpResponse{.status = 200, .body = "trojan://p@h:1#A\ntuic://u:p@h:2#B"};
        };
        const QList<ServerNode> nodes = await(client->personal.refresh(QStringLiteral("a")));
        // nodes[1] is the tuic one, which can't be an exit. The refused choice must not switch the
        // chain on.
        EXPECT_THROW(await(client->personal.selectChainExit(QStringLiteral("a"), nodes[1])),
                     ChainProxyException);
        EXPECT_FALSE(client->personal.isChainExitActive());
        await(client->personal.selectChainExit(QStringLiteral("a"), nodes[0]));
    }
    const auto client = start();
    client->web.answer = [](const auto&) { return HttpResponse{.status = 502}; };
    // The core is judged before the nodes are fetched: the download would fail too, but the code
    // names the core.
    EXPECT_EQ(chainFailure(client->personal, {}), "chain_core_unsupported");
    EXPECT_EQ(chainFailure(client->personal, chainingCore), "chain_exit_unavailable");
    client->web.answer = [](const auto&) {
        // A has moved from first to second place and another trojan node follows it, so it has to
        // be found by what it is, not by its position.
        return HttpResponse{.status = 200, .body = "tuic://u:p@h:2#B\ntrojan://p@h:1#A\ntrojan://p@h:3#C"};
    };
    const QString file = folder.filePath(QStringLiteral("preferences.json"));
    const QByteArray content = readFile(file);
    ASSERT_TRUE(refuseFile(file)); // connecting needs nothing of it
    EXPECT_EQ(await(client->personal.resolveChainExit(chainingCore))->name(), QStringLiteral("A"));
    QDir(file).removeRecursively();
    writeFileDurably(file, content);
    EXPECT_TRUE(client->personal.isChainExitActive());
    await(client->personal.disableChain());
    EXPECT_FALSE(await(client->personal.resolveChainExit(chainingCore)));
}

TEST_F(UserSubscriptionServiceTest, LetsTheUserTurnOffAChainWhoseSwitchIsUnreadable) {
    {
        const auto client = start();
        // A value that can't be decrypted leaves open whether the chain was on, so it counts as on
        // and connecting is refused.
        await(client->preferences.write(QStringLiteral("secure_chain_proxy_enabled"),
                                        QStringLiteral("ENCv2:AAAA")));
        EXPECT_EQ(chainFailure(client->personal, chainingCore), "chain_exit_unavailable")
            << "it may have been on";
        EXPECT_TRUE(client->personal.isChainEnabled());
        await(client->personal.disableChain());
    }
    // The client is a temporary that lives until the end of this expression, and so through the
    // await. It finds the switch off because disableChain() replaced the unreadable value.
    EXPECT_FALSE(await(start()->personal.resolveChainExit(chainingCore)));
}

} // namespace vossik
