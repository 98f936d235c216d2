#include "api/security_initializer.h"
#include "tests/api/airport_start.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

class SecurityInitializerTest : public AirportTest {
protected:
    std::optional<QString> initialize() {
        const auto task = subject.initialize();
        while (!task.isFinished()) {
            settle();
            client.clock.advance(100ms);
        }
        return await(task);
    }
    bool hasStage(const char* text) const {
        return std::ranges::any_of(
            trace.lines(), [text](const QString& line) { return line.contains(QString::fromUtf8(text)); });
    }

    std::function<Task<>()> doing(const char* name) {
        return [this, name] {
            done += QString::fromUtf8(name);
            return nextTurn();
        };
    }

    QStringList done;
    Start start{*this};
    std::function<Task<IdentityKey>(bool)> ensureKey = [](bool) -> Task<IdentityKey> {
        co_return IdentityKey{QStringLiteral("k1"), QByteArray(32, 'k'), 0};
    };
    KeyManager keys{[this](bool isForced) { return ensureKey(isForced); }, client.clock, client.log};
    Breadcrumbs breadcrumbs{client.clock};
    StartupTrace trace{client.clock, breadcrumbs, client.log, client.log};
    SecurityInitializer subject{{client.storage, start.subject, keys, doing("devices"), doing("logs"),
                                 doing("reports"), folder.path(), trace, client.clock, client.log}};
};

} // namespace

TEST_F(SecurityInitializerTest, BringsEverythingUpAndTidiesLater) {
    const auto makeFile = [this](const char* name, std::chrono::hours age) {
        QFile file(folder.filePath(QString::fromUtf8(name)));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        ASSERT_TRUE(
            file.setFileTime(utcDateTime(client.clock.now() - age), QFileDevice::FileModificationTime));
    };
    makeFile("tolvenar_a.tmp", 25h);
    makeFile("tolvenar_b.tmp", 23h);
    makeFile("other.tmp", 25h);
    EXPECT_EQ(initialize(), std::nullopt);
    EXPECT_TRUE(hasStage("security.v3_key_lifecycle.ready"));
    EXPECT_EQ(done, QStringList(QStringLiteral("devices")));
    client.clock.advance(3s);
    settle();
    EXPECT_EQ(done,
              QStringList({QStringLiteral("devices"), QStringLiteral("logs"), QStringLiteral("reports")}));
    EXPECT_EQ(QDir(folder.path()).entryList({QStringLiteral("*.tmp")}),
              QStringList({QStringLiteral("other.tmp"), QStringLiteral("tolvenar_b.tmp")}));
}

TEST_F(SecurityInitializerTest, GoesOnWithoutAKeyButNotWithoutAnAirport) {
    const Completer<IdentityKey> never;
    ensureKey = [&never](bool) { return never.task(); };
    EXPECT_EQ(initialize(), std::nullopt);
    EXPECT_TRUE(hasStage("security.encrypted_http.timeout | elapsed_ms=8"));

    ensureKey = [](bool) -> Task<IdentityKey> {
        co_return IdentityKey{QStringLiteral("k"), QByteArray(16, 'k'), 0};
    };
    EXPECT_EQ(initialize(), std::nullopt);
    EXPECT_TRUE(hasStage("error=Master key must be 32 bytes"));

    start.airport.clearConfig();
    answer = [](const HttpRequest&) { return page(403, "{}"); };
    EXPECT_EQ(initialize(), QStringLiteral("V3 bootstrap failed: airportDisabled"));
    EXPECT_TRUE(hasStage("result=airportDisabled failure=airportInactive"));
}

} // namespace vossik
