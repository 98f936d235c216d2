/*
 * Checks the DER form of RSA public keys byte by byte for a tiny key and through Qt's parser for a
 * generated one, then the way back from text.
 */
#include "foundation/public_key_text.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(PublicKeyText, IsWhatOtherToolsRead) {
    const RsaPublicKey small{QByteArray::fromHex("8001"), QByteArray::fromHex("010001")};
    // The modulus 8001 has its top bit set, so DER puts a zero byte before it, or it would read as
    // negative.
    EXPECT_EQ(encodeRsaPublicKeySpkiBytes(small).toHex(), "301e300d06092a864886f70d0101010500"
                                                          "030d00"
                                                          "300a"
                                                          "0203008001"
                                                          "0203010001");

    const RsaPublicKey key = generateRsaKeyPair().publicKey;
    const QByteArray der = encodeRsaPublicKeySpkiBytes(key);
    EXPECT_EQ(der.size(), 294);
    EXPECT_FALSE(QSslKey(der, QSsl::Rsa, QSsl::Der, QSsl::PublicKey).isNull());
    const QString text = encodeRsaPublicKeySpki(key);
    EXPECT_EQ(parseRsaPublicKeySpki(text), key);
    // Four characters fewer are still sound Base64, but the DER inside lacks its last three bytes.
    EXPECT_EQ(parseRsaPublicKeySpki(text.chopped(4)), std::nullopt);
    EXPECT_EQ(parseRsaPublicKeySpki(QStringLiteral("MII?")), std::nullopt);
}
