// What guards the journal on Windows alone.
#include "tests/support/async.h"
#include "tunnel/egress/durable_file.h"
#include "tunnel/egress/egress_journal.h"

#include <QDir>
#include <QFileInfo>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <windows.h>

#include <sddl.h>
#include <winioctl.h>

namespace vossik {
namespace {

const wchar_t* wide(const QString& text) {
    return reinterpret_cast<const wchar_t*>(text.utf16());
}

SelectedNodeRecord someNode() {
    const QString digest(64, u'a');
    return {digest, digest, digest, QStringLiteral("sha256:") + digest};
}

// As "mklink /J" does.
bool makeJunction(const QString& place, const QString& target) {
    const std::wstring to = L"\\??\\" + QDir::toNativeSeparators(target).toStdWString();
    struct {
        DWORD tag = IO_REPARSE_TAG_MOUNT_POINT;
        WORD size = 0;
        WORD reserved = 0;
        WORD nameOffset = 0;
        WORD nameSize = 0;
        WORD shownOffset = 0;
        WORD shownSize = 0;
        wchar_t names[MAX_PATH] = {};
    } data;
    data.nameSize = WORD(to.size() * sizeof(wchar_t));
    data.shownOffset = WORD(data.nameSize + sizeof(wchar_t));
    data.size = WORD(8 + data.shownOffset + sizeof(wchar_t));
    to.copy(data.names, to.size());
    if (!QDir().mkpath(place))
        return false;
    const HANDLE folder = CreateFileW(wide(place), GENERIC_WRITE, 0, nullptr, OPEN_EXISTING,
                                      FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, nullptr);
    DWORD written = 0;
    const bool isMade = DeviceIoControl(folder, FSCTL_SET_REPARSE_POINT, &data, DWORD(8 + data.size), nullptr,
                                        0, &written, nullptr);
    CloseHandle(folder);
    return isMade;
}

// Who may do what with it, an entry in brackets for each.
QString accessTo(const QString& path) {
    std::vector<std::max_align_t> descriptor(100);
    DWORD size = 0;
    wchar_t* text = nullptr;
    if (!GetFileSecurityW(wide(path), DACL_SECURITY_INFORMATION, descriptor.data(),
                          DWORD(descriptor.size() * sizeof(std::max_align_t)), &size) ||
        !ConvertSecurityDescriptorToStringSecurityDescriptorW(descriptor.data(), SDDL_REVISION_1,
                                                              DACL_SECURITY_INFORMATION, &text, nullptr))
        return {};
    const QString access = QString::fromWCharArray(text);
    LocalFree(text);
    return access;
}

struct GuardedJournalTest : testing::Test {
    QTemporaryDir home;
    const QString folder = home.filePath(QStringLiteral("vlk-rt/transactional-egress"));
    const QString file = folder + QStringLiteral("/transactional-egress-selected-node-v1.json");
};

TEST_F(GuardedJournalTest, FollowsNoJunction) {
    const QString elsewhere = home.filePath(QStringLiteral("elsewhere"));
    ASSERT_TRUE(QDir().mkpath(elsewhere));
    QString junction = home.filePath(QStringLiteral("vlk-rt"));
    if (!makeJunction(junction, elsewhere))
        junction = QStringLiteral("Z:/"); // Wine cannot make one, but has this
    try {
        const DurableFile journal(QDir(junction).filePath(QStringLiteral("transactional-egress/file")));
        ADD_FAILURE();
    } catch (const FileSystemError& error) {
        EXPECT_EQ(error.text(),
                  QStringLiteral("transactional egress directory chain contains a reparse point, path = '%1'")
                      .arg(junction));
    }
    EXPECT_TRUE(QDir(elsewhere).isEmpty());
    EXPECT_FALSE(QDir(junction).exists(QStringLiteral("transactional-egress")));
}

TEST_F(GuardedJournalTest, LetsNobodyElseIn) {
    await(EgressJournal(folder).storeSelectedNode(someNode()));
    for (const QString& path : {folder, file, file + QStringLiteral(".lock")}) {
        const QString access = accessTo(path);
        EXPECT_TRUE(access.contains(QStringLiteral(";;;SY)"))) << access.toStdString();
        EXPECT_EQ(access.count(u'('), 2) << access.toStdString();
    }
}

TEST_F(GuardedJournalTest, KeepsItsFolderWhereItIs) {
    const QString moved = folder + QStringLiteral("-moved");
    {
        const DurableFile journal(file);
        EXPECT_FALSE(QDir().rename(folder, moved));
        EXPECT_FALSE(QDir().rename(QFileInfo(folder).path(), home.filePath(QStringLiteral("moved"))));
    }
    EXPECT_TRUE(QDir().rename(folder, moved));
}

TEST_F(GuardedJournalTest, LiesInFoldersOfAnyNameAndLength) {
    const QString deep = home.filePath(QStringLiteral("Иван 王/") + QString(100, u'ü') + u'/' +
                                       QString(100, u'ß') + u'/' + QString(100, u'я'));
    EgressJournal journal(deep);
    await(journal.storeSelectedNode(someNode()));
    EXPECT_EQ(await(journal.fetchSelectedNode()), someNode());
    await(journal.dropSelectedNode(someNode()));
    EXPECT_EQ(QDir(deep).entryList(QDir::Files).size(), 1) << "the lock";
}

} // namespace
} // namespace vossik
