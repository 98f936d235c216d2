/*
 * Puts the store through files in a temporary folder: types over several runs, damaged content,
 * refused saves and key names of older files. A write shows in memory at once, and its task later
 * tells whether the disk took it, so tests await that task or detach it and wait for a later one.
 * Several tests change the file behind the store's back to see when it reads again and when it
 * writes.
 */
#include "foundation/preferences_store.h"

#include "base/error.h"
#include "base/files.h"
#include "tests/support/async.h"
#include "tests/support/refused_file.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vossik;

class PreferencesStoreTest : public testing::Test {
protected:
    const QTemporaryDir folder;
    // Nothing in the fixture makes the folder "a", so a first save has to create it.
    const QString path = folder.filePath(QStringLiteral("a/shared_preferences.json"));
    QStringList lines;
    const LogLine log = [this](const QString& line) { lines += line; };
    const QString name = QStringLiteral("name");
};

TEST_F(PreferencesStoreTest, KeepsTypesOverRuns) {
    {
        PreferencesStore store(path, log);
        await(store.open());
        // The detached writes are not waited for one by one. Awaiting the last is enough, since
        // the second store below finds them all in the file.
        store.write(QStringLiteral("bool"), true).detach();
        store.write(QStringLiteral("integer"), 1).detach();
        store.write(QStringLiteral("real"), 1.0).detach();
        store.write(QStringLiteral("gone"), 1).detach();
        store.write(QStringLiteral("texts"), QStringList({QStringLiteral("ä"), QString()})).detach();
        store.remove(QStringLiteral("gone")).detach();
        EXPECT_TRUE(await(store.write(QStringLiteral("text"), QStringLiteral("true"))));
    }
    PreferencesStore store(path, log);
    await(store.open());
    EXPECT_EQ(store.readBool(QStringLiteral("bool")), true);
    EXPECT_EQ(store.readInteger(QStringLiteral("integer")), 1);
    EXPECT_EQ(store.readText(QStringLiteral("text")), QStringLiteral("true"));
    EXPECT_EQ(store.readStringList(QStringLiteral("texts")), QStringList({QStringLiteral("ä"), QString()}));
    EXPECT_EQ(store.readBool(QStringLiteral("gone")), std::nullopt);
    // Reading does not convert: the text "true" is no bool, and 1.0 is no integer, so the file
    // must keep the two kinds of number apart.
    EXPECT_THROW(store.readBool(QStringLiteral("text")), TypeError);
    EXPECT_THROW(store.readInteger(QStringLiteral("real")), TypeError);
}

TEST_F(PreferencesStoreTest, ReadsAndMendsTextLists) {
    PreferencesStore store(path, log);
    store.write(name, {"a", 1, true}).detach();
    // Reading turns the other entries into texts and also mends the stored value, as the next
    // check shows.
    EXPECT_EQ(store.readStringList(name),
              QStringList({QStringLiteral("a"), QStringLiteral("1"), QStringLiteral("true")}));
    EXPECT_EQ(jsonText(*store.value(name)), QStringLiteral(R"(["a","1","true"])"));
    EXPECT_FALSE(store.readStringList(QStringLiteral("none")));
    store.write(name, "a").detach();
    // A single text is not taken for a list of one, while a missing name gives no value and no
    // error.
    EXPECT_THROW(store.readStringList(name), TypeError);
    // Detached saves may still be under way, and they should end before the store and the folder
    // go.
    await(store.flush());
}

TEST_F(PreferencesStoreTest, NeverReplacesADamagedFile) {
    for (const QByteArray content : {"", "\xEF\xBB\xBF{}", "[]", "{\"a\":"}) {
        writeFileDurably(path, content);
        PreferencesStore store(path, log);
        EXPECT_THROW(await(store.open()), FormatError) << content.toStdString();
        // The refused write leaves no trace in memory or in the file. Once the file is gone, the
        // same store opens and writes normally.
        EXPECT_FALSE(await(store.write(name, 1)));
        EXPECT_FALSE(store.contains(name));
        EXPECT_EQ(readFile(path), content);
        QFile::remove(path);
        await(store.open());
        EXPECT_TRUE(await(store.write(name, 1)));
    }
}

TEST_F(PreferencesStoreTest, LosesOnlyTheValueThatCannotBeRead) {
    // Half of a surrogate pair becomes U+FFFD. 1e400 lies beyond the range of a double, so that
    // entry is dropped, and name after it survives.
    writeFileDurably(path, R"({"cut":"a\ud83c","huge":1e400,"name":1})");
    writeFileDurably(path + QStringLiteral(".AbCdEf"), "left by a killed save");
    writeFileDurably(path + QStringLiteral(".backup"), "made by the user");
    PreferencesStore store(path, log);
    await(store.open());
    EXPECT_EQ(store.keys(), QStringList({QStringLiteral("cut"), name}));
    EXPECT_EQ(store.readText(QStringLiteral("cut")), QStringLiteral(u"a\uFFFD"));
    // The preferences and the .backup remain. The file with the six-letter ending was swept away
    // by open().
    EXPECT_EQ(QDir(QFileInfo(path).path()).entryList(QDir::Files).size(), 2);
}

TEST_F(PreferencesStoreTest, KeepsTheNamesThatOlderReleasesGave) {
    // Whether names carry a prefix, here "old.", is worked out from the other keys in the file.
    // The first three cases keep old.name, the first even though a plain settings_x stands beside
    // the prefixed salt. In the fourth, settings_x occurs in both forms and the plain name is
    // used.
    const struct {
        const char* file;
        const char* afterwards;
    } cases[] = {
        {R"({"old.name":1,"old.secure_install_salt_v2":"s","settings_x":2})",
         R"({"old.name":3,"old.secure_install_salt_v2":"s","settings_x":2})"},
        {R"({"old.name":1,"old.settings_x":2})", R"({"old.name":3,"old.settings_x":2})"},
        {R"({"old.name":1,"old.secure_x":"s"})", R"({"old.name":3,"old.secure_x":"s"})"},
        {R"({"name":1,"old.settings_x":2,"settings_x":2})",
         R"({"name":3,"old.settings_x":2,"settings_x":2})"},
        {R"({"name":1})", R"({"name":3})"},
    };
    for (const auto& [file, afterwards] : cases) {
        writeFileDurably(path, file);
        PreferencesStore store(path, log);
        const Task<bool> early = store.write(name, 2); // before anybody knows the file
        EXPECT_TRUE(await(early));
        await(store.reload());
        EXPECT_EQ(store.readInteger(name), 2) << file;
        EXPECT_TRUE(store.keys().contains(name));
        EXPECT_TRUE(await(store.remove(name)));
        EXPECT_FALSE(store.contains(name));
        // No old.name is left at this point, so the prefix has to be remembered from before the
        // removal.
        EXPECT_TRUE(await(store.write(name, 3)));
        // Compares the whole text, since a value saved under the wrong name would stand beside the
        // old one as a second entry.
        EXPECT_EQ(readFile(path), afterwards);
    }
}

TEST_F(PreferencesStoreTest, ReadsAgainAfterTroubleBeforeItWrites) {
    PreferencesStore store(path, log);
    ASSERT_TRUE(await(store.write(name, QStringLiteral("A"))));
    ASSERT_TRUE(refuseFile(path));
    EXPECT_FALSE(await(store.write(name, QStringLiteral("B"))));
    // The disk had the change all the same.
    ASSERT_TRUE(QDir(path).removeRecursively());
    writeFileDurably(path, R"({"name":"B"})");
    // Before it saves another key the store must read the file again. If it relied on its memory,
    // it would write "A" back over "B".
    EXPECT_TRUE(await(store.write(QStringLiteral("other"), 1)));
    EXPECT_EQ(store.readText(name), QStringLiteral("B"));
}

TEST_F(PreferencesStoreTest, UndoesWhatTheDiskRefuses) {
    PreferencesStore store(path, log);
    ASSERT_TRUE(await(store.write(name, 1)));
    // A folder in its place is a file that cannot be replaced, whoever runs the test.
    ASSERT_TRUE(refuseFile(path));
    // The new value can be read before the disk has answered, and the failure then brings the old
    // one back.
    const Task<bool> failed = store.write(name, 2);
    EXPECT_EQ(store.readInteger(name), 2);
    EXPECT_FALSE(await(failed));
    EXPECT_EQ(store.readInteger(name), 1);
    EXPECT_TRUE(lines.value(0).contains(path));
    EXPECT_FALSE(await(store.remove(name)));
    // There is nothing to remove and so nothing to save, which counts as success even while the
    // disk refuses.
    EXPECT_TRUE(await(store.remove(QStringLiteral("never there"))));
    ASSERT_TRUE(QDir(path).removeRecursively());
    // With the folder gone there is no file at all, so name can come just from memory: saving one
    // key has to write the whole set.
    EXPECT_TRUE(await(store.write(QStringLiteral("other"), 3)));
    await(store.reload());
    EXPECT_EQ(store.readInteger(name), 1);
}

TEST_F(PreferencesStoreTest, WritesOnlyWhatTheDiskDoesNotHave) {
    PreferencesStore store(path, log);
    // Gives true if the write replaced the file and false if the store found it up to date. Either
    // way the write itself must report success.
    const auto isWrittenFor = [&](const Json& value) {
        // Replaced by each write, so that a mark in it goes.
        QFile file(path);
        EXPECT_TRUE(!file.exists() || (file.open(QIODevice::Append) && file.write(" ") == 1));
        // Closing brings the added space to the disk before the store looks at the file. Trailing
        // space is valid JSON, so the content stays the same.
        file.close();
        EXPECT_TRUE(await(store.write(name, value)));
        return !readFile(path).endsWith(' ');
    };
    EXPECT_TRUE(isWrittenFor(1.0));
    EXPECT_FALSE(isWrittenFor(1.0));
    EXPECT_TRUE(isWrittenFor(1)); // which is read differently
    await(store.reload());
    // After the reload the store knows the file's content from reading it, and an equal value
    // causes no save.
    EXPECT_FALSE(isWrittenFor(1));
    ASSERT_TRUE(refuseFile(path));
    EXPECT_FALSE(await(store.write(name, 2)));
    // The file has it all the same, but nobody knows whether it stays.
    ASSERT_TRUE(QDir(path).removeRecursively());
    writeFileDurably(path, R"({"name":2})");
    EXPECT_TRUE(isWrittenFor(2));
    EXPECT_FALSE(isWrittenFor(2));
    // The store still holds 2, but the file has changed since, so an equal value must be saved
    // after all. Even the damaged file is replaced here, whereas a store that has yet to read its
    // file refuses.
    for (const char* others : {R"({"name":1})", "{"}) {
        writeFileDurably(path, others);
        EXPECT_TRUE(await(store.write(name, 2)));
        EXPECT_EQ(readFile(path), R"({"name":2})") << others;
    }
}
