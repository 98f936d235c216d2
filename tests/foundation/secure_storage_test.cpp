#include "foundation/secure_storage.h"

#include "base/error.h"
#include "base/files.h"
#include "foundation/sealed_values.h"
#include "tests/support/async.h"
#include "tests/support/seeded_random.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vossik;

namespace {

// Made with the openssl command line from the salt 0, 1, … 31 and the facts below.
const QString salt = QStringLiteral("AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8=");
const QString thirdForm = QStringLiteral("ENCv3:BwcHBwcHBwcHBwcHvyDW9HTcIrmMyQsya8vCCDqR154aHBkt");
const QString secondForm = QStringLiteral("ENCv2:CQkJCQkJCQkJCQkJZHwxtZLYlZ+Cuk1qDwgGhf9OvU93OalzLQ==");
const QString firstForm =
    QStringLiteral("ENC:BQUFBQUFBQUFBQUFBQUFBVa5xhoCQhouZwrRNYHtw+gLwKa+clrbng9oJM4dLM7+rU0W/"
                   "F6ii2IOiwWzw27RR6JD4QmxDb/v2/A2nLKYaJWR9RELGHlNtzK53qthxmY=");

const MachineFacts machine = {.firmwareUuid = QStringLiteral("4C4C4544-0042-3510-8052-B4C04F435931"),
                              .hostName = QStringLiteral("DESK-A"),
                              .operatingSystem = QStringLiteral("windows"),
                              .operatingSystemVersion =
                                  QStringLiteral("\"Windows 10 Pro\" 10.0 (Build 19045)"),
                              .profileFolder = QStringLiteral("C:\\Users\\alice")};

const QString token = QStringLiteral("auth_api_token");
const QString tokenEntry = QStringLiteral("secure_auth_api_token");
const QString saltEntry = QStringLiteral("secure_install_salt_v2");
const QString marker = QStringLiteral("secure_encrypted_migration_v8");

Task<MachineFacts> given(MachineFacts facts) {
    co_return facts;
}

// One run of the client on a machine.
struct Client {
    Client(const QTemporaryDir& folder, const MachineFacts& facts = machine)
        : preferences(folder.filePath(QStringLiteral("p.json")), log)
        , storage(
              preferences, random, [facts] { return given(facts); },
              QStringLiteral("Tolvenar_HiddenVaultKy_q7_1958"), log,
              [this](const QString& category, const QString& message) {
                  journal += category + u' ' + message;
              }) {}
    ~Client() { settle(); }

    std::optional<QString> read(const QString& name) { return await(storage.read(name)); }
    std::optional<QString> stored(const QString& entry) { return preferences.readText(entry); }

    QStringList lines;
    QStringList journal;
    const LogLine log = [this](const QString& line) { lines += line; };
    SeededRandom random{1};
    PreferencesStore preferences;
    SecureStorageService storage;
};

} // namespace

class SecureStorageTest : public testing::Test {
protected:
    void store(const Json& values) {
        writeFileDurably(folder.filePath(QStringLiteral("p.json")), jsonBytes(values));
    }

    const QTemporaryDir folder;
};

TEST_F(SecureStorageTest, OpensAllFormsAndSealsTheOldOnesAnew) {
    const QString text = QStringLiteral("an identifier of more than thirty-two bytes: é");
    // Found before the migration has run, and written by an older release after it.
    for (const bool isMigrated : {false, true}) {
        store({{key(saltEntry), salt},
               {key(marker), isMigrated},
               {key(tokenEntry), thirdForm},
               {"secure_device_id", secondForm},
               {"secure_user_id", firstForm}});
        Client client(folder);
        EXPECT_EQ(client.read(token), QStringLiteral("token-é"));
        EXPECT_EQ(client.read(QStringLiteral("device_id")), QStringLiteral("device-é"));
        EXPECT_EQ(client.read(QStringLiteral("user_id")), text);
        settle();
        EXPECT_EQ(client.stored(tokenEntry), thirdForm);
        EXPECT_TRUE(client.stored(QStringLiteral("secure_device_id"))->startsWith(thirdFormPrefix));
        EXPECT_TRUE(client.stored(QStringLiteral("secure_user_id"))->startsWith(thirdFormPrefix));
        EXPECT_EQ(client.read(QStringLiteral("user_id")), text);
        EXPECT_EQ(client.journal, QStringList());
    }
}

TEST_F(SecureStorageTest, KeepsValuesWhenTheMachineChangesItsNames) {
    store({{key(saltEntry), salt}, {key(tokenEntry), thirdForm}});
    const auto with = [](const char* host, const char* profile, bool hasUuid = true) {
        MachineFacts facts = machine;
        facts.hostName = QString::fromLatin1(host);
        facts.profileFolder = QString::fromLatin1(profile);
        if (!hasUuid)
            facts.firmwareUuid.clear();
        return facts;
    };
    const MachineFacts moves[] = {
        machine,        with("B", "P"), with("B", "P", false), with("C", "P", false),
        with("C", "P"), with("D", "Q"), with("E", "Q", false), // two changes at once: nothing left to go by
        with("E", "Q")};
    // The first value is read at every stop, and sealed anew there; the other only at the end.
    for (const MachineFacts& facts : moves) {
        const bool isKnown = !(facts.hostName == u"E" && facts.firmwareUuid.isEmpty());
        Client client(folder, facts);
        if (facts.hostName == u"DESK-A")
            await(client.storage.write(QStringLiteral("device_id"), QStringLiteral("device")));
        EXPECT_EQ(client.read(token), isKnown ? std::optional(QStringLiteral("token-é")) : std::nullopt);
    }
    Client client(folder, moves[7]);
    EXPECT_EQ(client.read(QStringLiteral("device_id")), QStringLiteral("device"));
}

TEST_F(SecureStorageTest, ReplacesADamagedSaltAndKeepsWhatItSealed) {
    const QString damaged = salt.first(40) + QStringLiteral("Hg=="); // 31 bytes
    store({{key(saltEntry), damaged}, {key(tokenEntry), thirdForm}, {key(marker), true}});
    QString replaced;
    {
        Client client(folder);
        EXPECT_EQ(client.read(token), std::nullopt);
        EXPECT_EQ(client.journal,
                  QStringList(QStringLiteral(
                      "secure_storage.decrypt key=secure_auth_api_token stage=v3-fallback-exhausted")));
        EXPECT_EQ(client.stored(tokenEntry), thirdForm);
        replaced = *client.stored(saltEntry);
        EXPECT_NE(replaced, damaged);
        await(client.storage.write(token, QStringLiteral("new")));
        await(client.preferences.write(saltEntry, 1));
    }
    // The next damage costs nothing, since the salt lies in the recovery record too.
    Client client(folder);
    EXPECT_EQ(client.read(token), QStringLiteral("new"));
    EXPECT_EQ(client.stored(saltEntry), replaced);
}

TEST_F(SecureStorageTest, ArchivesValuesOfAWrongTypeOnce) {
    store({{"secure_chain_proxy_enabled", 1}, {"secure_user_id", 2}});
    Client client(folder);
    for (int i = 0; i < 2; ++i) {
        try {
            client.read(QStringLiteral("chain_proxy_enabled"));
            FAIL() << "a number read as a text";
        } catch (const StateError& error) {
            EXPECT_EQ(error.message(), QStringLiteral("protected storage field unreadable"));
        }
        EXPECT_EQ(client.read(QStringLiteral("user_id")), std::nullopt);
    }
    EXPECT_EQ(client.lines.filter(QStringLiteral("Invalid preference type archived")).size(), 2);
    EXPECT_EQ(client.preferences.readInteger(QStringLiteral("secure_user_id")), 2);
}

TEST_F(SecureStorageTest, SealsWhatOlderReleasesLeftInTheClear) {
    const QByteArray bytes("\x00\xFF", 2);
    store({{key(tokenEntry), "plain"}, {"user_subscriptions", "[1]"}, {"secure_other", "open"}});
    {
        Client client(folder);
        EXPECT_EQ(client.read(token), QStringLiteral("plain"));
        EXPECT_EQ(client.read(QStringLiteral("user_subscriptions")), QStringLiteral("[1]"));
        EXPECT_EQ(client.read(QStringLiteral("other")), QStringLiteral("open"));
        await(client.storage.writeBytes(QStringLiteral("security_master_key"), bytes));
    }
    const QByteArray file = readFile(folder.filePath(QStringLiteral("p.json")));
    EXPECT_FALSE(file.contains("plain") || file.contains("[1]")) << file.toStdString();
    Client client(folder);
    EXPECT_EQ(await(client.storage.readBytes(QStringLiteral("security_master_key"))), bytes);
    await(client.storage.remove(token));
    EXPECT_FALSE(await(client.storage.containsKey(token)));
}

TEST_F(SecureStorageTest, NeverReportsAnUnwrittenSecretAsStored) {
    Client client(folder);
    await(client.storage.write(token, QStringLiteral("old")));
    const QString path = folder.filePath(QStringLiteral("p.json"));
    ASSERT_TRUE(QFile::remove(path) && QDir().mkpath(path + QStringLiteral("/x")));
    EXPECT_THROW(await(client.storage.write(token, QStringLiteral("new"))), StateError);
    EXPECT_THROW(await(client.storage.remove(token)), StateError);
    EXPECT_EQ(client.read(token), QStringLiteral("old"));
}
