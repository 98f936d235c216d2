// Under Wine it would say nothing more and take long.
#include "base/files.h"
#include "foundation/identifiers.h"
#include "proxy_config/own_link_parsers.h"
#include "tests/support/rounds.h"
#include "tests/tunnel/tunnel_bench.h"
#include "tunnel/egress/egress_records.h"

#include <QFileInfo>
#include <QProcess>
#include <iostream>

namespace vossik {
namespace {

constexpr const char* folderOfChild = "VOSSIK_TEST_SWITCHES_IN";

// A client that goes from one node to the other until it is killed.
struct SwitchingClient final : TunnelBench {
    SwitchingClient()
        : TunnelBench(builtCoreFolder(), qEnvironmentVariable(folderOfChild)) {
        knownNodes = {morvane("Oslo"), morvane("Bergen")};
    }
    void TestBody() override {}

    static ServerNode morvane(const char* name) {
        return *fromLinkMorvane(
            QStringLiteral("morvane://secret@127.0.0.1:443?sni=a#%1").arg(QLatin1String(name)));
    }
    std::optional<Json> read(const char* file) const {
        const QString path = home + QStringLiteral("/vlk-rt/") + QString::fromLatin1(file);
        return QFileInfo::exists(path) ? std::optional(parseJsonOrThrow(readFile(path))) : std::nullopt;
    }
    QString coreState() const {
        const Json slot = read("standin-egress.json").value_or(Json());
        return textOf(member(slot, "state")).value_or(QStringLiteral("clean"));
    }
    // The node that the core went to last, as the files tell that the former client has left.
    std::optional<QString> expected() const {
        std::optional<Json> choice = read("transactional-egress/transactional-egress-selected-node-v1.json");
        if (coreState() == QStringLiteral("committed"))
            choice = read("transactional-egress/transactional-egress-intent-v1.json").value()["entries"][0];
        for (const ServerNode& node : knownNodes)
            if (choice && textOf(member(*choice, "stable_node_id")) == stableNodeId(node, *scope))
                return node.name();
        return std::nullopt;
    }

    void live() {
        control({{"transactional_egress", {{"enabled", true}}}});
        const std::optional<QString> wanted = expected();
        const bool isRecovered = finish(service->recoverTransactionalEgress(knownNodes));
        const bool isClean = !read("transactional-egress/transactional-egress-intent-v1.json") &&
                             coreState() == QStringLiteral("clean");
        const QString chosen = settings.current().lastUsedNode;
        std::cout << (!isRecovered                  ? "not recovered"
                      : !isClean                    ? "not clean"
                      : wanted && chosen != *wanted ? "another node"
                                                    : "settled")
                  << std::endl;
        for (int i = 0;; ++i) {
            const ServerNode node = knownNodes[i % 2];
            const ConnectResult result = finish(service->connect({.node = node,
                                                                  .connectionSessionId = QString::number(i),
                                                                  .wish = wishes.add(ConnectOrigin::client),
                                                                  .traceId = randomUuid(random)}));
            if (i == 0)
                await(service->writeDurableSelection(node));
            std::cout << (result.switchOutcome || i == 0 ? "switched" : "began anew") << std::endl;
        }
    }
};

TEST(KilledSwitch, IsSettledByTheNextStart) {
    if (qEnvironmentVariableIsSet(folderOfChild)) {
        SwitchingClient().live();
        return;
    }
    const QTemporaryDir home;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QString::fromUtf8(folderOfChild), home.path());
    SeededRandom random{1};
    for (int round = 0; round < roundsOr(8); ++round) {
        QProcess child;
        child.setProcessEnvironment(environment);
        child.start(QCoreApplication::applicationFilePath(),
                    {QStringLiteral("--gtest_filter=KilledSwitch.*")});
        QByteArray told;
        while (told.count("switched") < 2) {
            ASSERT_TRUE(child.waitForReadyRead(-1)) << told.toStdString();
            told += child.readAllStandardOutput();
        }
        EXPECT_TRUE(told.contains("\nsettled\n")) << round << ": " << told.toStdString();
        EXPECT_FALSE(told.contains("began anew")) << round;
        std::this_thread::sleep_for(std::chrono::microseconds(random.below(100'000)));
        child.kill();
        child.waitForFinished();
    }
}

} // namespace
} // namespace vossik
