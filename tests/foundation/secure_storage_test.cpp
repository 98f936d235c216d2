/*
 * Seals, opens and reseals secrets over a preferences file in a temporary folder, and checks both
 * what a read returns and what the raw entry holds afterwards. A test that starts from older data
 * writes p.json first and only then builds a client on that folder, usually with chosen facts
 * about the machine. A further client on the same folder is a later start, since only the file
 * passes between them. The sealed texts, the salt and the facts belong together, so a change to
 * one calls for new texts.
 */
#include "base/error.h"
#include "base/files.h"
#include "foundation/sealed_values.h"
#include "tests/foundation/test_client.h"
#include "tests/support/refused_file.h"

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

const StoredName& token = storedNames::authApiToken;
// The raw entry behind token: a name goes into the file with secure_ in front, just as the name
// other is kept as secure_other in a later test.
const QString tokenEntry = QStringLiteral("secure_auth_api_token");
const QString saltEntry = QStringLiteral("secure_install_salt_v2");
const QString marker = QStringLiteral("secure_encrypted_migration_v8");

} // namespace

class SecureStorageTest : public testing::Test {
protected:
    // Replaces the whole file, so it must come before the client that is to find these entries.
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
        TestClient client(folder, machine);
        EXPECT_EQ(client.read(token), QStringLiteral("token-é"));
        EXPECT_EQ(client.read(storedNames::deviceId), QStringLiteral("device-é"));
        EXPECT_EQ(client.read(storedNames::userId), text);
        await(client.preferences.flush());
        // A text in the third form stays exactly as it was; the two older ones must now carry that
        // form's prefix.
        EXPECT_EQ(client.stored(tokenEntry), thirdForm);
        EXPECT_TRUE(client.stored(QStringLiteral("secure_device_id"))->startsWith(thirdFormPrefix));
        EXPECT_TRUE(client.stored(QStringLiteral("secure_user_id"))->startsWith(thirdFormPrefix));
        EXPECT_EQ(client.read(storedNames::userId), text);
        EXPECT_EQ(client.journalled, QStringList());
    }
}

// Follows one file through six starts. Host and profile folder may both change while the firmware
// UUID stays, and without the UUID the host may go from B to C because profile P is still known. D
// and Q without the UUID match nothing, so the token reads as absent. The last start has the UUID
// back and opens it, so the failed start has destroyed nothing.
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
    const struct {
        MachineFacts facts;
        bool isKnown = true;
    } moves[] = {{machine},
                 {with("B", "P")},
                 {with("B", "P", false)},
                 {with("C", "P", false)},
                 {with("D", "Q", false), false}, // two changes at once leave nothing to go by
                 {with("D", "Q")}};
    // One value is read at every stop, and sealed anew there; the other only at the end.
    const StoredName& other = storedNames::deviceId;
    // By reference, as the first and last rows are told by their address in the array; a copy
    // would match neither.
    for (const auto& move : moves) {
        TestClient client(folder, move.facts);
        EXPECT_EQ(client.read(token).has_value(), move.isKnown) << move.facts.hostName.toStdString();
        if (&move == std::begin(moves))
            await(client.storage.write(other, QStringLiteral("device")));
        if (&move == std::end(moves) - 1)
            EXPECT_EQ(client.read(other), QStringLiteral("device"));
    }
}

// Host name and profile folder are the same at all five starts, so they must not be enough: the
// second start has a strange board and a strange system and reads nothing. The third has a new
// board but the known system. The last can change the system because its board was seen beside the
// first system at the third start.
TEST_F(SecureStorageTest, KeepsValuesOnANewMainboardButOpensNoCopyElsewhere) {
    const struct {
        const char* uuid;
        const char* systemId;
        bool isKnown = true;
    } moves[] = {
        {"first board", "first system"},
        {"other board", "other system", false}, // a machine of the same names, with a copy of the file
        {"second board", "first system"},
        {"", "first system"}, // at one start
        {"second board", "second system"}};
    for (const auto& move : moves) {
        MachineFacts facts = machine;
        facts.firmwareUuid = QString::fromLatin1(move.uuid);
        facts.systemId = QString::fromLatin1(move.systemId);
        TestClient client(folder, facts);
        if (&move == std::begin(moves))
            await(client.storage.write(token, QStringLiteral("token")));
        EXPECT_EQ(client.read(token).has_value(), move.isKnown) << move.uuid << ", " << move.systemId;
    }
}

TEST_F(SecureStorageTest, ReplacesADamagedSaltAndKeepsWhatItSealed) {
    // Forty Base64 characters make 30 bytes and the last group adds one, which leaves the salt a
    // byte short of 32.
    const QString damaged = salt.first(40) + QStringLiteral("Hg=="); // 31 bytes
    store({{key(saltEntry), damaged}, {key(tokenEntry), thirdForm}, {key(marker), true}});
    QString replaced;
    {
        TestClient client(folder, machine);
        // Started but not awaited, so that the file can be looked at between the steps of the
        // repair.
        const Task<std::optional<QString>> reading = client.storage.read(token);
        // A crash at any moment leaves the damaged salt, or the record that keeps both it and the new one.
        runUntil([&] {
            const Json file = parseJsonOrThrow(readFile(folder.filePath(QStringLiteral("p.json"))));
            EXPECT_TRUE(textOf(member(file, key(saltEntry))) == damaged ||
                        member(file, "storage_salt_recovery_v1"));
            return reading.isFinished();
        });
        EXPECT_EQ(await(reading), std::nullopt);
        EXPECT_EQ(client.journalled,
                  QStringList(QStringLiteral(
                      "secure_storage.decrypt key=secure_auth_api_token stage=v3-fallback-exhausted")));
        // What cannot be opened reads as absent, yet its sealed text stays in the file.
        EXPECT_EQ(client.stored(tokenEntry), thirdForm);
        replaced = *client.stored(saltEntry);
        EXPECT_NE(replaced, damaged);
        await(client.storage.write(token, QStringLiteral("new")));
        // A number in place of the salt's text is the second damage, done after a value was sealed
        // with the new salt.
        await(client.preferences.write(saltEntry, 1));
    }
    // The next damage costs nothing, since the salt lies in the recovery record too.
    TestClient client(folder, machine);
    EXPECT_EQ(client.read(token), QStringLiteral("new"));
    EXPECT_EQ(client.stored(saltEntry), replaced);
}

// The file is missing when the store is made and comes back only while the machine facts are being
// gathered. The storage must then take the salt from the file; with a fresh one written over it,
// the token could no longer be opened.
TEST_F(SecureStorageTest, KeepsTheSaltOfAFileThatComesLate) {
    store({{key(saltEntry), salt}, {key(tokenEntry), thirdForm}, {key(marker), true}});
    const QString path = folder.filePath(QStringLiteral("p.json"));
    const QString away = folder.filePath(QStringLiteral("away"));
    ASSERT_TRUE(QFile::rename(path, away));
    const LogLine log = [](const QString&) {};
    PreferencesStore preferences(path, log);
    SeededRandom random(1);
    SecureStorageService storage(
        preferences, random,
        [&] {
            // Later calls find nothing to move and fail without effect, so the result is not
            // looked at.
            QFile::rename(away, path);
            return given(machine);
        },
        log, [](const QString&, const QString&) {});
    EXPECT_EQ(await(storage.read(token)), QStringLiteral("token-é"));
    EXPECT_EQ(preferences.readText(saltEntry), salt);
}

// The same kind of damage has two outcomes: chainProxyEnabled throws, while userId reads as
// absent.
TEST_F(SecureStorageTest, ArchivesValuesOfAWrongTypeOnce) {
    store({{"secure_chain_proxy_enabled", 1}, {"secure_user_id", 2}});
    TestClient client(folder, machine);
    for (int i = 0; i < 2; ++i) {
        try {
            client.read(storedNames::chainProxyEnabled);
            FAIL() << "a number read as a text";
        } catch (const StateError& error) {
            EXPECT_EQ(error.message(), QStringLiteral("protected storage field unreadable"));
        }
        EXPECT_EQ(client.read(storedNames::userId), std::nullopt);
    }
    // Four reads of two damaged entries log two lines, one for each entry.
    EXPECT_EQ(client.lines.filter(QStringLiteral("Invalid preference type archived")).size(), 2);
    EXPECT_EQ(client.preferences.readInteger(QStringLiteral("secure_user_id")), 2);
}

TEST_F(SecureStorageTest, SealsWhatOlderReleasesLeftInTheClear) {
    // The length is given because a C string would end at the leading zero byte, and 0xFF never
    // occurs in UTF-8, so these bytes would not survive being treated as plain text.
    const QByteArray bytes("\x00\xFF", 2);
    store({{key(tokenEntry), "plain"}, {"user_subscriptions", "[1]"}, {"secure_other", "open"}});
    {
        TestClient client(folder, machine);
        EXPECT_EQ(client.read(token), QStringLiteral("plain"));
        EXPECT_EQ(client.read(storedNames::userSubscriptions), QStringLiteral("[1]"));
        EXPECT_EQ(client.read({QStringLiteral("other")}), QStringLiteral("open"));
        await(client.storage.writeBytes(storedNames::masterKey, bytes));
    }
    const QByteArray file = readFile(folder.filePath(QStringLiteral("p.json")));
    EXPECT_FALSE(file.contains("plain") || file.contains("[1]")) << file.toStdString();
    TestClient client(folder, machine);
    EXPECT_EQ(await(client.storage.readBytes(storedNames::masterKey)), bytes);
    await(client.storage.remove(token));
    EXPECT_FALSE(await(client.storage.containsKey(token)));
}

TEST_F(SecureStorageTest, NeverReportsAnUnwrittenSecretAsStored) {
    TestClient client(folder, machine);
    await(client.storage.write(token, QStringLiteral("old")));
    const QString path = folder.filePath(QStringLiteral("p.json"));
    ASSERT_TRUE(refuseFile(path));
    EXPECT_THROW(await(client.storage.write(token, QStringLiteral("new"))), StateError);
    EXPECT_THROW(await(client.storage.remove(token)), StateError);
    // Neither refused change may show: the read gives what the file last accepted.
    EXPECT_EQ(client.read(token), QStringLiteral("old"));
}
