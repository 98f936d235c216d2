#include "base/machine.h"

#include <gtest/gtest.h>

using namespace vossik;

namespace {

QByteArray tableOf(const QByteArray& version, const QByteArray& uuid, int length = 27) {
    const QByteArray bios = QByteArray::fromHex("00060000aabb") + QByteArray("Maker\0Date\0\0", 12);
    QByteArray system = QByteArray::fromHex("01") + static_cast<char>(length) + QByteArray(6, '\x01') + uuid;
    system.resize(length, '\0');
    return QByteArray(1, '\0') + version + QByteArray(5, '\0') + bios + system + QByteArray(2, '\0');
}

} // namespace

TEST(Machine, ReadsTheFirmwareUuid) {
    const QByteArray uuid = QByteArray::fromHex("00112233445566778899AABBCCDDEEFF");
    const QByteArray now = QByteArray::fromHex("0300");
    QStringList log;
    const auto read = [&log](const QByteArray& table) {
        return readSmbiosUuid(table, [&log](const QString& line) { log += line; });
    };
    EXPECT_EQ(read(tableOf(now, uuid)), QStringLiteral("33221100-5544-7766-8899-AABBCCDDEEFF"));
    EXPECT_EQ(read(tableOf(now, QByteArray(16, '\0'))), QString());
    EXPECT_EQ(read(tableOf(now, QByteArray(16, '\xFF'))), QString());
    EXPECT_EQ(read(tableOf(now, uuid, 24)), QString());
    const QByteArray whole = tableOf(now, uuid);
    for (qsizetype size = 0; size < whole.size() - 2; ++size)
        read(whole.first(size));
    EXPECT_TRUE(log.isEmpty());
    EXPECT_FALSE(read(tableOf(QByteArray::fromHex("0205"), uuid)).isEmpty());
    EXPECT_EQ(log, QStringList(QStringLiteral(
                       "[SmbiosUuid] pre-2.6 SMBIOS version 2.5; UUID formatting assumes 2.6+ byte order")));
}
