/*
 * Lays damaged preferences files in a temporary folder and checks that recovery moves them aside
 * and leaves a store that works. Where the move is impossible the store goes on in memory, and
 * where the damage remains out of reach the error is passed on. Store and recovery share the log,
 * whose lines the tests search, and the clock provides the time in the quarantine name.
 */
#include "foundation/preferences_recovery.h"

#include "base/error.h"
#include "base/files.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

class PreferencesRecoveryTest : public testing::Test {
protected:
    // The clock stands at 01:00:00.002, which gives the ending T01-00-00-002Z in quarantined. A
    // test that moved it before recovery would look for the wrong name.
    PreferencesRecoveryTest() { clock.setNow(std::chrono::sys_days(2026y / 5 / 11) + 1h + 2ms); }

    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("shared_preferences.json"));
    const QString quarantined = path + QStringLiteral(".corrupt-2026-05-11T01-00-00-002Z");
    FakeClock clock;
    QStringList lines;
    // Declared ahead of store and recovery, which are both built with it, and after lines, which
    // it fills.
    const LogLine log = [this](const QString& line) { lines += line; };
    PreferencesStore store{path, log};
    PreferencesRecovery recovery{store, folder.path(), clock, log};
};

} // namespace

class DamagedPreferences : public PreferencesRecoveryTest, public testing::WithParamInterface<const char*> {};

TEST_P(DamagedPreferences, AreMovedAsideOnce) {
    writeFileDurably(path, GetParam());
    writeFileDurably(folder.filePath(QStringLiteral("shared_preferences_2.json")), "{}");
    // Two calls overlap and a third comes later. All give the same path, and the single
    // "Quarantined" line shows that the file was moved once.
    const Task<std::optional<QString>> first = recovery.recoverPreferences();
    const Task<std::optional<QString>> second = recovery.recoverPreferences();
    EXPECT_EQ(await(first), quarantined);
    EXPECT_EQ(await(second), quarantined);
    EXPECT_EQ(await(recovery.recoverPreferences()), quarantined);
    EXPECT_EQ(lines.filter(QStringLiteral("Quarantined")).size(), 1);
    EXPECT_EQ(readFile(quarantined), GetParam());
    EXPECT_TRUE(store.keys().isEmpty());
    EXPECT_TRUE(await(store.write(QStringLiteral("a"), 1)));
    // The quarantined file, the new one from the write above, and shared_preferences_2.json, which
    // recovery has to leave in place.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files).size(), 3);
}

// An empty file, a byte order mark before a sound object, an array instead of an object, a byte
// that is not valid UTF-8, and an object cut short. The suite name is left empty on purpose, which
// the macro allows.
INSTANTIATE_TEST_SUITE_P(, DamagedPreferences,
                         testing::Values("", "\xEF\xBB\xBF{}", "[]", "{\"a\":\"\xFF\"}", "{"));

TEST_F(PreferencesRecoveryTest, LeavesASoundFileAlone) {
    writeFileDurably(path, R"({"device_id":"x"})");
    EXPECT_EQ(await(recovery.recoverPreferences()), std::nullopt);
    EXPECT_TRUE(lines.isEmpty());
    EXPECT_TRUE(hasExistingPreferencesData(store));
    // The file's one key goes, and with it the claim that there is earlier data.
    EXPECT_TRUE(await(store.remove(QStringLiteral("device_id"))));
    EXPECT_FALSE(hasExistingPreferencesData(store));
}

TEST_F(PreferencesRecoveryTest, ShowsTheFormOfTheDamageAndNoSecret) {
    // 24 bytes of JSON and 300 spaces make the 324 in the log, of which the preview shows 256.
    writeFileDurably(path, "{\"api_token\":\"abcdef\",\x01}" + QByteArray(300, ' '));
    await(recovery.recoverPreferences());
    const QString preview = lines.filter(QStringLiteral("Forensic preview")).value(0);
    EXPECT_TRUE(preview.startsWith(
        QStringLiteral(
            "[PrefsRecovery] Forensic preview of %1: totalBytes=324 previewBytes=256 hex=\"7b 22 61 ")
            .arg(path)))
        << preview.toStdString();
    // The secret keeps its first two letters and has a star for each of the other four, in the hex
    // as well as in the ASCII part. The control byte reads 01 in one and a dot in the other.
    EXPECT_TRUE(preview.contains(QStringLiteral("3a 22 61 62 2a 2a 2a 2a 22 2c 01 7d")));
    EXPECT_TRUE(preview.contains(QStringLiteral("ascii=\"{\"api_token\":\"ab****\",.} ")));
}

TEST_F(PreferencesRecoveryTest, GoesOnInMemoryWhereTheDiskOnlyReads) {
    writeFileDurably(path, "[]");
    // What lies in the way stops the move whoever runs the test.
    ASSERT_TRUE(QDir().mkpath(quarantined + QStringLiteral("/x")));
    // No path comes back because nothing was moved, but the failed move does not throw.
    EXPECT_EQ(await(recovery.recoverPreferences()), std::nullopt);
    EXPECT_TRUE(store.isInMemory());
    EXPECT_EQ(lines.filter(QStringLiteral("nothing will be kept")).size(), 1);
    EXPECT_TRUE(await(store.write(QStringLiteral("a"), 1)));
    // A reload must neither drop the value held in memory nor stumble over the damaged file, which
    // is still there.
    await(store.reload());
    EXPECT_EQ(store.readInteger(QStringLiteral("a")), 1);
    EXPECT_EQ(readFile(path), "[]");
}

TEST_F(PreferencesRecoveryTest, PassesOnWhatItCannotMendAndTriesAgain) {
    // The damaged file lies where nobody looks for it.
    PreferencesStore elsewhere(folder.filePath(QStringLiteral("a/b/shared_preferences.json")), log);
    // Recovery works on the outer folder while its store reads from a/b, so the damage is still
    // there afterwards.
    PreferencesRecovery hopeless(elsewhere, folder.path(), clock, log);
    writeFileDurably(folder.filePath(QStringLiteral("a/b/shared_preferences.json")), "[]");
    EXPECT_THROW(await(hopeless.recoverPreferences()), FormatError);
    ASSERT_TRUE(QFile::remove(folder.filePath(QStringLiteral("a/b/shared_preferences.json"))));
    // A failed attempt is not remembered, unlike a successful one: the same object looks again,
    // and a missing file counts as sound.
    EXPECT_EQ(await(hopeless.recoverPreferences()), std::nullopt);
}
