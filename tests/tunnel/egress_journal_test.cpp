#include "base/files.h"
#include "tests/support/async.h"
#include "tunnel/egress/durable_file.h"
#include "tunnel/egress/egress_journal.h"

#include <QDir>
#include <QFileInfo>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vossik {
namespace {

using enum EgressIntentPhase;

EgressIntent intentOf(const QString& operation) {
    const QString digest(64, u'a');
    return {.phase = pending,
            .operationId = operation,
            .stableNodeId = digest,
            .accountScope = digest,
            .airportScope = digest,
            .scopeId = QStringLiteral("sha256:") + digest,
            .configFingerprint = QStringLiteral("hmac-sha256:") + digest,
            .dialAddress = {},
            .generation = {}};
}

struct EgressJournalTest : testing::Test {
    QString textOfFailure(const Task<>& task) {
        try {
            await(task);
            return {};
        } catch (const Error& error) {
            return error.typeName() + QStringLiteral(": ") + error.text();
        }
    }
    void writeLedger(const Json& intent) const {
        writeFileDurably(ledger, jsonBytes({{"entries", Json::array({intent})}, {"schema_version", 1.0}}));
    }

    QTemporaryDir home;
    const QString folder = home.filePath(QStringLiteral("vlk-rt/transactional-egress"));
    const QString ledger = folder + QStringLiteral("/transactional-egress-intent-v1.json");
    EgressJournal journal{folder};
};

TEST_F(EgressJournalTest, FollowsASwitchFromStepToStep) {
    const EgressIntent first = intentOf(QStringLiteral("first"));
    EXPECT_TRUE(await(journal.readIntents()).empty());
    await(journal.queueAppend(first));
    await(journal.queueAppend(intentOf(QStringLiteral("second"))));
    const QString mismatch = QStringLiteral("StateError: egress intent replacement identity mismatch");
    EXPECT_EQ(textOfFailure(journal.queueReplace(first.at(committed, 7))), mismatch)
        << "it leaves out a step";
    await(journal.queueReplace(first.at(armed, 7)));
    EXPECT_EQ(textOfFailure(journal.queueReplace(first.at(committed, 8))), mismatch) << "another generation";
    EgressIntent elsewhere = first.at(committed, 7);
    elsewhere.dialAddress = QStringLiteral("192.0.2.1");
    EXPECT_EQ(textOfFailure(journal.queueReplace(elsewhere)), mismatch) << "another address";
    await(journal.queueReplace(first.at(committed, 7)));
    EXPECT_EQ(await(journal.findIntent(QStringLiteral("first"))), first.at(committed, 7));
    EXPECT_EQ(textOfFailure(journal.queueAppend(first)),
              QStringLiteral("StateError: duplicate egress intent operation_id"));

    EXPECT_EQ(textOfFailure(journal.queueRemove(first)),
              QStringLiteral("StateError: refusing to clear a different egress intent"));
    await(journal.queueRemove(first.at(committed, 7)));
    EXPECT_TRUE(QFileInfo::exists(ledger));
    await(journal.queueRemove(intentOf(QStringLiteral("second"))));
    EXPECT_EQ(QDir(folder).entryList(QDir::Files),
              QStringList{QStringLiteral("transactional-egress-intent-v1.json.lock")});
}

TEST_F(EgressJournalTest, ReadsWhatOlderClientsWroteAndNothingElse) {
    Json old = intentOf(QStringLiteral("old")).toJson();
    old["schema_version"] = 1;
    old.erase("dial_address");
    writeLedger(old);
    await(journal.queueAppend(intentOf(QStringLiteral("new"))));
    EXPECT_EQ(parseJsonOrThrow(readFile(ledger))["entries"][0], intentOf(QStringLiteral("old")).toJson());

    struct Case {
        const char* key;
        Json value;
        const char* message;
    };
    for (const Case& c : {Case{"schema_version", 3, "unsupported egress intent schema"},
                          Case{"phase", "done", "unknown egress intent phase"},
                          Case{"phase", "armed", "unsupported egress intent schema"},
                          Case{"more", 1, "unsupported egress intent schema"},
                          Case{"operation_id", "a b", "invalid egress intent operation_id"},
                          Case{"scope_id", std::string("sha256:") + std::string(64, 'A'),
                               "egress intent scope_id must be a SHA-256 value"},
                          Case{"protocol_scope", "other", "unsupported egress protocol scope"},
                          Case{"dial_address", "01.2.3.4", "invalid egress intent dial_address"}}) {
        Json changed = intentOf(QStringLiteral("x")).toJson();
        changed[c.key] = c.value;
        writeLedger(changed);
        EXPECT_EQ(textOfFailure(journal.queueAppend(intentOf(QStringLiteral("y")))),
                  QStringLiteral("FormatError: ") + QString::fromUtf8(c.message));
    }
    await(journal.putLedgerAside());
    EXPECT_TRUE(await(journal.readIntents()).empty());
    EXPECT_FALSE(QDir(folder).entryList({QStringLiteral("*.damaged")}).isEmpty());
}

// Each journal works like that of another process: they meet at the locks of the files alone.
TEST_F(EgressJournalTest, LosesNothingWhenTwoClientsWrite) {
    EgressJournal other(folder);
    std::vector<Task<>> writing;
    for (int i = 0; i < 16; ++i)
        writing.push_back((i % 2 ? journal : other).queueAppend(intentOf(QString::number(i))));
    for (const Task<>& task : writing)
        await(task);
    EXPECT_EQ(await(journal.readIntents()).size(), 16);

    const DurableFile held(ledger);
    EXPECT_TRUE(
        textOfFailure(other.queueAppend(intentOf(QStringLiteral("late"))))
            .startsWith(QStringLiteral("FileSystemError: transactional egress lock acquisition failed, "
                                       "path = '") +
                        ledger));
}

TEST_F(EgressJournalTest, KeepsTheChosenNodeUntilAnotherIsChosen) {
    const QString digest(64, u'b');
    const SelectedNodeRecord first{digest, digest, digest, QStringLiteral("sha256:") + digest};
    SelectedNodeRecord second = first;
    second.stableNodeId = QString(64, u'c');
    await(journal.storeSelectedNode(first));
    await(journal.storeSelectedNode(second));
    EXPECT_EQ(textOfFailure(journal.dropSelectedNode(first)),
              QStringLiteral("StateError: selected-node record changed before removal"));
    EXPECT_EQ(await(journal.fetchSelectedNode()), second);
    await(journal.dropSelectedNode(second));
    EXPECT_EQ(await(journal.fetchSelectedNode()), std::nullopt);
    const QString file = folder + QStringLiteral("/transactional-egress-selected-node-v1.json");
    writeFileDurably(file, "{");
    EXPECT_EQ(await(journal.fetchSelectedNode()), std::nullopt) << "a damaged one chooses nothing";
    writeFileDurably(file, "");
    await(journal.storeSelectedNode(first));
    EXPECT_EQ(await(journal.fetchSelectedNode()), first) << "nor does it refuse the next";
}

#ifndef Q_OS_WIN // which has tests of its own
TEST_F(EgressJournalTest, FollowsNoLinkToElsewhere) {
    const QString elsewhere = home.filePath(QStringLiteral("elsewhere"));
    ASSERT_TRUE(QDir().mkpath(elsewhere) && QDir().mkpath(QFileInfo(folder).path()));
    ASSERT_TRUE(QFile::link(elsewhere, folder));
    EXPECT_EQ(
        textOfFailure(journal.queueAppend(intentOf(QStringLiteral("x")))),
        QStringLiteral("FileSystemError: transactional egress directory chain contains a reparse point, "
                       "path = '%1'")
            .arg(folder));
    EXPECT_TRUE(QDir(elsewhere).isEmpty());

    ASSERT_TRUE(QFile::remove(folder) && QDir().mkpath(folder));
    const QString target = elsewhere + QStringLiteral("/file");
    writeFileDurably(target, "{}");
    ASSERT_TRUE(QFile::link(target, ledger));
    EXPECT_EQ(
        textOfFailure(journal.queueAppend(intentOf(QStringLiteral("x")))),
        QStringLiteral("FileSystemError: transactional egress handle must not be a reparse point, path = "
                       "'%1'")
            .arg(ledger));
    EXPECT_EQ(readFile(target), "{}");
}
#endif

} // namespace
} // namespace vossik
