/*
 * Checks key derivation, AES-GCM, HMAC and RSA, in part against fixed results, because a round
 * trip alone would also pass if both directions shared a mistake. Damaged or shortened input has
 * to be refused, and each function has its own way to say so: an empty optional, false or an
 * exception. The tests are independent and share no more than counting() and the RSA constants.
 */
#include "foundation/crypto.h"

#include "base/error.h"
#include "tests/support/async.h"

#include <gtest/gtest.h>
#include <numeric>

using namespace vossik;

namespace {

// Gives the bytes 0, 1, 2 up to size - 1, so that keys and nonces, and with them the expected
// results, stay the same in each run.
QByteArray counting(int size) {
    QByteArray bytes(size, '\0');
    std::iota(bytes.begin(), bytes.end(), '\0');
    return bytes;
}

// Made with another library: a key of 1024 bits in both stored forms, and "a key" encrypted for it.
const char* const publicKeyInfo =
    "30819f300d06092a864886f70d010101050003818d0030818902818100cefeb287fa11a16c4e227b5c42aff350076c790ca76a23"
    "4c47cba453a3b7789ead4fb3dd284500172fee71d063ced9cb6fc407c420b7750183290e0ad6d7bd6d51063c80f39caa97d0631a"
    "2defc64676761c7463709bde21ac5aa8056650ffb3391f89f80c863ed7e638b65fe6d601da366152a97570cbef1a9d344cb43c07"
    "290203010001";
const char* const privateKeyFields =
    "00000080cefeb287fa11a16c4e227b5c42aff350076c790ca76a234c47cba453a3b7789ead4fb3dd284500172fee71d063ced9cb"
    "6fc407c420b7750183290e0ad6d7bd6d51063c80f39caa97d0631a2defc64676761c7463709bde21ac5aa8056650ffb3391f89f8"
    "0c863ed7e638b65fe6d601da366152a97570cbef1a9d344cb43c0729000000806b85dc414c01fa8322f740734564d693fcb7390d"
    "fcace2970e38572ce73f37d5dd1b28c839d1d5e13591bbe74ee1353b3adc6e584fd25c6223baa0c3baa4288dffdbca125aa1d8ee"
    "a5f8ed283e850cbe72e00b0ed59899c1a7f00e043f1672ebfddba08b739202ef2674f479e54e752a321ea30ca3356bc2e8bee7ca"
    "c759335d00000040f3c40a3562a95d8957d91cafdf121b99f9f39cf64d9babd1320c5fe4dd3d4e250dced8076f8495ef9146bfa0"
    "5d6e38ef0ceb075401801b8b6a802bcf75d4079f00000040d962377b9b068a49901dfb1b7b5571dc4510a6867b3c6bb8282cf431"
    "f92bbdfd6d8409b62af2db598e580269a5644e9e169e54367620c76d8aefb8c212871c37";
const char* const encryptedText =
    "47660c6b8df7871bf3e6c18114a35a4e644e60851e920e04f313dfe44998ee0a1c18f9c139351c8d89f7e3931192490ec337fbf9"
    "94117f3e743a48097d40ff64a31c308b459bd608793c6931ab0a4a95d1450561b273e1ac0319d3dcdf23c393af1b2b2aa3bc5484"
    "1322a0bf3a896c6d78d52e3333d3aebd25834302079720d7";

} // namespace

TEST(Crypto, DerivesTheKeysThatOthersDerive) {
    EXPECT_EQ(deriveSubkey(counting(32), u"secure_auth_api_token").toHex(),
              "bd813f500158dc5c70f8099adf261dd4fcee95fdd89bb367f722f163a29e77a1");
    // An empty part and one outside ASCII are included, so how the parts are joined and encoded is
    // fixed as well.
    const QStringList parts = {QStringLiteral("machine"), QString(), QStringLiteral("söft")};
    const Task<QByteArray> key = deriveKeyPbkdf2(parts, counting(32));
    bool loopRanMeanwhile = false;
    // The timer fires once await runs the event loop. If the derivation blocked that loop, the key
    // would be finished by then and the flag would stay false.
    QTimer::singleShot(0, [&] { loopRanMeanwhile = !key.isFinished(); });
    EXPECT_EQ(await(key).toHex(), "e0e422b47ab863fabd1a846c63f69de746845121a0465ed4b455a7b039f2e129");
    EXPECT_TRUE(loopRanMeanwhile);
}

TEST(Crypto, SealsAndOpens) {
    const QByteArray key = counting(32), nonce = counting(12);
    const QByteArray sealed = sealAesGcm(key, nonce, "hello");
    EXPECT_EQ(sealed.toHex(), "2f67ba77aa2797ff353b8a046d28236dcd9d057bbb");
    EXPECT_EQ(openAesGcm(key, nonce, sealed), "hello");
    // Empty content is valid and opens as an empty value, which differs from the failure checked
    // below.
    EXPECT_EQ(openAesGcm(key, nonce, sealAesGcm(key, nonce, {})), "");
    // sealed has 21 bytes, 5 of text and 16 of tag. Each position is tried, so a changed bit or a
    // cut in either part must be noticed.
    for (qsizetype i = 0; i < sealed.size(); ++i) {
        QByteArray tampered = sealed;
        tampered[i] = static_cast<char>(tampered[i] ^ 1);
        EXPECT_FALSE(openAesGcm(key, nonce, tampered));
        EXPECT_FALSE(openAesGcm(key, nonce, sealed.first(i)));
    }
}

TEST(Crypto, ComparesMacs) {
    const QByteArray mac = CryptoService::hmacSha256("message", "key");
    EXPECT_TRUE(CryptoService::verifyHmacSha256("message", "key", mac));
    EXPECT_FALSE(CryptoService::verifyHmacSha256("message", "key", mac.first(31)));
    EXPECT_FALSE(CryptoService::verifyHmacSha256("massage", "key", mac));
    EXPECT_TRUE(constantTimeEquals({}, {}));
}

TEST(Crypto, ReadsRsaKeysAndDecrypts) {
    const RsaPublicKey publicKey = parseSubjectPublicKeyInfo(QByteArray::fromHex(publicKeyInfo));
    const QByteArray fields = QByteArray::fromHex(privateKeyFields);
    // The fields start at offset 1, behind a foreign byte that the decoder has to skip.
    RsaPrivateKey privateKey = decodeRsaPrivateKeyFields("\x02" + fields, 1);
    EXPECT_EQ(publicKey, (RsaPublicKey{privateKey.modulus, QByteArray::fromHex("010001")}));
    const QByteArray ciphertext = QByteArray::fromHex(encryptedText);
    QStringList lines;
    const LogLine log = [&lines](const QString& line) { lines += line; };
    EXPECT_EQ(CryptoService::rsaOaepDecrypt(ciphertext, privateKey, log), "a key");

    EXPECT_THROW(CryptoService::rsaOaepDecrypt(ciphertext.first(100), privateKey, log), StateError);
    EXPECT_THROW(CryptoService::rsaOaepDecrypt(ciphertext, RsaPrivateKey(), log), StateError);
    // Both failures leave the same line, so the log does not tell a short ciphertext from an empty
    // key.
    EXPECT_EQ(lines, QStringList(2, QStringLiteral("[CryptoService] RSA-OAEP decryption failed")));
    for (const qsizetype size : {0, 3, 100, 300})
        EXPECT_THROW(decodeRsaPrivateKeyFields(fields.first(size)), FormatError);
}

TEST(Crypto, NamesTheFirstWrongElementOfAPublicKey) {
    const QByteArray whole = QByteArray::fromHex(publicKeyInfo);
    // Each row spoils the tag of one element and leaves those before it whole, so the error must
    // name that one. The last offset follows from the one before: 25, plus 1 byte of tag, 2 of
    // length and 129 of modulus (128 and a leading zero), is 157.
    const struct {
        int wrongByte;
        const char* expected;
    } cases[] = {{0, "SEQUENCE"},         {3, "AlgorithmIdentifier"},
                 {18, "BIT STRING"},      {22, "RSAPublicKey SEQUENCE"},
                 {25, "modulus INTEGER"}, {157, "exponent INTEGER"}};
    for (const auto& c : cases) {
        QByteArray wrong = whole;
        wrong[c.wrongByte] = '\x07';
        try {
            parseSubjectPublicKeyInfo(wrong);
            ADD_FAILURE() << c.expected;
        } catch (const ArgumentError& error) {
            EXPECT_EQ(error.text().toStdString(), std::string("Invalid SPKI: expected ") + c.expected);
        }
    }
    // Every shorter beginning must end in ArgumentError, not in a read past the end.
    for (qsizetype size = 0; size < whole.size(); ++size)
        EXPECT_THROW(parseSubjectPublicKeyInfo(whole.first(size)), ArgumentError);
}

TEST(Crypto, MakesRsaKeys) {
    const RsaKeyPair pair = generateRsaKeyPair();
    EXPECT_EQ(pair.publicKey.modulus.size(), 256);
    EXPECT_EQ(pair.publicKey.exponent.toHex(), "010001");
    EXPECT_EQ(pair.privateKey.modulus, pair.publicKey.modulus);
    EXPECT_EQ(pair.privateKey.p.size(), 128);
    EXPECT_NE(pair.privateKey.p, pair.privateKey.q);

    const QString text = encodeRsaPublicKeySpki(pair.publicKey);
    EXPECT_TRUE(text.startsWith(u"MII"));
    EXPECT_EQ(parseRsaPublicKeySpki(text), pair.publicKey);
    // Four characters of Base64 are three bytes, so the text still decodes but the key inside is
    // cut short. This function answers bad input with nullopt where parseSubjectPublicKeyInfo
    // throws.
    EXPECT_EQ(parseRsaPublicKeySpki(text.chopped(4)), std::nullopt);
    EXPECT_EQ(parseRsaPublicKeySpki(QStringLiteral("MII?")), std::nullopt);
    EXPECT_EQ(decodeRsaPrivateKeyFields(encodeRsaPrivateKeyFields(pair.privateKey)), pair.privateKey);
}
