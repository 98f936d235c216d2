/*
 * Seals texts into a prefix and base64, and opens them again. The newer forms share openValue and
 * use AES-GCM under a subkey for the entry, so a value moved to another entry does not open. The
 * oldest form has its own key derivation and its own cipher, made from HMAC-SHA256, and can just
 * be opened here.
 */
#include "foundation/sealed_values.h"

#include "base/text.h"
#include "foundation/crypto.h"
#include "foundation/product_settings.h"

namespace vossik {

namespace {

// Drops all up to the first colon; without one, indexOf gives -1 and the whole text is decoded.
// The size check lets callers cut off nonce, tag or MAC without checks of their own.
std::optional<QByteArray> contentOf(const QString& sealed, qsizetype smallest) {
    std::optional<QByteArray> content = decodeBase64(sealed.sliced(sealed.indexOf(u':') + 1).toUtf8());
    return content && content->size() >= smallest ? content : std::nullopt;
}

} // namespace

// The nonce goes in front of the sealed bytes, where openValue cuts it off again, so it must be
// gcmNonceSize long. Writes to one entry share a subkey, and a repeated nonce would break GCM.
QString sealValue(const QByteArray& masterKey, const QString& entry, const QString& text,
                  const QByteArray& nonce) {
    QByteArray key = deriveSubkey(masterKey, entry);
    const QByteArray content = nonce + sealAesGcm(key, nonce, text.toUtf8());
    wipe(key);
    return thirdFormPrefix.toString() + QString::fromLatin1(content.toBase64());
}

std::optional<QString> openValue(const QByteArray& masterKey, const QString& entry, const QString& sealed) {
    const std::optional<QByteArray> content = contentOf(sealed, gcmNonceSize + gcmTagSize);
    if (!content)
        return std::nullopt;
    QByteArray key = deriveSubkey(masterKey, entry);
    const std::optional<QByteArray> text =
        openAesGcm(key, content->first(gcmNonceSize), content->sliced(gcmNonceSize));
    wipe(key);
    return text ? decodeUtf8(*text) : std::nullopt;
}

// The order of the parts and the left-out empty folder are part of the key: a trailing colon alone
// would give another one.
QByteArray firstFormKey(const MachineFacts& machine) {
    const QString keyText = product::oldestStorageKey.toString();
    QStringList parts = {keyText, machine.hostName, machine.operatingSystem, machine.operatingSystemVersion};
    if (!machine.profileFolder.isEmpty())
        parts += machine.profileFolder;
    QByteArray key = CryptoService::sha256(parts.join(u':').toUtf8());
    // Round 0 hashes "0:" and the key text under the SHA-256 of the parts; later rounds use the
    // result before them as key.
    for (int i = 0; i < 10'000; ++i)
        key = CryptoService::hmacSha256(QByteArray::number(i) + ':' + keyText.toUtf8(), key);
    return key;
}

std::optional<QString> openFirstForm(const QByteArray& key, const QString& sealed) {
    constexpr qsizetype ivSize = 16;
    constexpr qsizetype macSize = 32;
    const std::optional<QByteArray> content = contentOf(sealed, ivSize + macSize);
    // The MAC covers IV and ciphertext and is checked before anything is decrypted.
    if (!content || !CryptoService::verifyHmacSha256(content->chopped(macSize), key, content->last(macSize)))
        return std::nullopt;
    const QByteArray iv = content->first(ivSize);
    QByteArray text = content->sliced(ivSize).chopped(macSize);
    QByteArray stream;
    // Makes the key stream in blocks of 32 bytes. For 40 bytes of text, blocks 0 and 1 give 64, of
    // which the last 24 are not used.
    for (std::uint32_t block = 0; stream.size() < text.size(); ++block)
        stream += CryptoService::hmacSha256(iv + uint32BigEndian(block), key);
    for (qsizetype i = 0; i < text.size(); ++i)
        text[i] = static_cast<char>(text[i] ^ stream[i]);
    return decodeUtf8(text);
}

} // namespace vossik
