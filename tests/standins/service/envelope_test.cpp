// The sealed envelope and the proofs, byte by byte as their description has them.
#include "standins/service/crypto.h"

#include <gtest/gtest.h>

namespace standin {

// The bytes 0, 1, 2, …
static std::string countUp(int count) {
    std::string bytes;
    for (int i = 0; i < count; ++i)
        bytes += static_cast<char>(i);
    return bytes;
}

TEST(Envelope, IsMadeAsDescribed) {
    const std::string plain = R"({"v":2,"c":0,"m":"","d":{"ok":true}})";
    // Time and nonce are passed in rather than made inside, so the result is the same on each run
    // and can be compared with fixed texts.
    const Json envelope = seal(countUp(32), plain, 1700000000, countUp(12));

    // The 36 bytes of plain text become 48 Base64 characters, because the tag of 16 bytes is kept
    // apart in its own field.
    EXPECT_EQ(envelope["encrypted_data"], "PCCgOf/X7jnuY627ncsVT7n0pRjSH31GQ0WK7j9TdMB0ddOB");
    EXPECT_EQ(envelope["iv"], "AAECAwQFBgcICQoL");
    EXPECT_EQ(envelope["tag"], "K+tFiWdYVHHGiBRSH2Tm6w==");
    EXPECT_EQ(envelope["signature"], "014aeddf859a216ff1a35868a82fc214fab7e88466fb8135fc775fb0db057530");
    EXPECT_EQ(open(countUp(32), envelope), plain);
}

TEST(Proofs, AreMadeAsDescribed) {
    EXPECT_EQ(refreshSignature("k1", countUp(32), "test/key-refresh/v3",
                               {"AP1", "dev1", "k1", "UFVC", "11111111-2222-4333-8444-555555555555",
                                "1700000000", "1700000005"}),
              "f5892d6adf33a1d28b29e4afc5c6f79e3ab553250f7509fc7f2c3a07887fba5e");
    // The message is the 32 letters, a colon and the time in decimal digits.
    EXPECT_EQ(toHex(hmacSha256(std::string(32, 'B'), std::string(32, 'A') + ":1700000000")),
              "300633facfbedd713182e887aca2facd9ee7f90338c5b613b53deee8c8c0ee59");
}

} // namespace standin
