#include "system_proxy/ras_phonebook.h"

#include "foundation/failures.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace vossik;

namespace {

constexpr std::uint32_t recordSize = 1048, tooSmall = 603;

// Windows with these entries; as many calls as told find the buffer too small because entries were added.
RasEnumeration phonebook(QStringList names, int changes = 0) {
    return
        [names, changes](void* buffer, std::uint32_t* bytes, std::uint32_t* count) mutable -> std::uint32_t {
            *count = std::uint32_t(names.size());
            const std::uint32_t needed = *count * recordSize;
            if (buffer && changes-- > 0)
                return tooSmall;
            if (needed == 0)
                return 0;
            if (!buffer || *bytes < needed) {
                *bytes = needed;
                return tooSmall;
            }
            for (int i = 0; i < names.size(); ++i)
                std::memcpy(static_cast<char*>(buffer) + i * recordSize + 4, names[i].utf16(),
                            2 * names[i].size());
            return 0;
        };
}

QString failureOf(const RasEnumeration& enumerate) {
    try {
        rasEntryNames(enumerate);
    } catch (const WindowsWinInetException& error) {
        return error.message();
    }
    return {};
}

} // namespace

TEST(RasPhonebook, GivesEachNameOnce) {
    const QString longest(257, u'x');
    EXPECT_TRUE(rasEntryNames(phonebook({})).isEmpty());
    EXPECT_EQ(rasEntryNames(phonebook({QStringLiteral("VPN"), longest, QStringLiteral("VPN"), QString()}, 2)),
              QStringList({QStringLiteral("VPN"), longest}));
}

TEST(RasPhonebook, GivesUpOnWhatItCannotRead) {
    EXPECT_EQ(failureOf(phonebook({QStringLiteral("VPN")}, 3)),
              QStringLiteral("RAS entries changed repeatedly during read"));
    EXPECT_EQ(failureOf([](void*, std::uint32_t* bytes, std::uint32_t*) {
                  *bytes = 5'000'000;
                  return tooSmall;
              }),
              QStringLiteral("RAS enumeration failed: 603"));
}
