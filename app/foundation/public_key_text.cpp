/*
 * Turns an RSA public key into DER and base64 text and reads such a text back. The bytes are built
 * from the inside out, because an element's length can be written just when its content is
 * complete: integer wraps modulus and exponent, and element wraps the sequences and the bit string
 * around them. Parsing runs through decodeBase64 and parseSubjectPublicKeyInfo instead.
 */
#include "foundation/public_key_text.h"

#include "base/error.h"
#include "base/text.h"

namespace vossik {

namespace {

constexpr char integerTag = 0x02, bitStringTag = 0x03, sequenceTag = 0x30;

QByteArray element(char tag, const QByteArray& content) {
    // DER wants the shortest length. Content of 270 bytes gives 00 00 01 0E, stripped to 01 0E and
    // then marked with its count as 82 01 0E; 5 bytes give plain 05. One byte always stays, so
    // empty content gets the length 00.
    QByteArray length = uint32BigEndian(static_cast<std::uint32_t>(content.size()));
    while (length.size() > 1 && length.front() == '\0')
        length.remove(0, 1);
    if (content.size() >= 0x80)
        length.prepend(static_cast<char>(0x80 | length.size()));
    return tag + length + content;
}

QByteArray integer(QByteArray magnitude) {
    // A first bit that is set would make it negative.
    if (magnitude.isEmpty() || static_cast<unsigned char>(magnitude.front()) >= 0x80)
        magnitude.prepend('\0');
    return element(integerTag, magnitude);
}

} // namespace

QByteArray encodeRsaPublicKeySpkiBytes(const RsaPublicKey& key) {
    static const QByteArray rsaEncryption = QByteArray::fromHex("06092a864886f70d0101010500");
    const QByteArray numbers = element(sequenceTag, integer(key.modulus) + integer(key.exponent));
    constexpr char noUnusedBits = 0;
    return element(sequenceTag,
                   element(sequenceTag, rsaEncryption) + element(bitStringTag, noUnusedBits + numbers));
}

QString encodeRsaPublicKeySpki(const RsaPublicKey& key) {
    return QString::fromLatin1(encodeRsaPublicKeySpkiBytes(key).toBase64());
}

std::optional<RsaPublicKey> parseRsaPublicKeySpki(const QString& text) {
    const std::optional<QByteArray> der = decodeBase64(text.toUtf8());
    try {
        return der ? std::optional(parseSubjectPublicKeyInfo(*der)) : std::nullopt;
    } catch (const ArgumentError&) {
        return std::nullopt;
    }
}

} // namespace vossik
