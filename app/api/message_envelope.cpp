#include "api/message_envelope.h"

#include "api/action_catalogue.h"
#include "base/text.h"
#include "foundation/crypto.h"

namespace vossik {

namespace {

using Reason = EnvelopeRefused::Reason;

constexpr int envelopeFailure = 500;

QByteArray signatureOf(const QByteArray& signedText, const QByteArray& key) {
    return CryptoService::hmacSha256(signedText, CryptoService::sha256(key).toHex());
}

QByteArray textIn(const Json& envelope, std::string_view name) {
    const Json* value = member(envelope, name);
    if (!value->is_string())
        throw EnvelopeRefused(QStringLiteral("响应加密字段类型无效"), Reason::integrity);
    return QByteArray::fromStdString(value->get_ref<const std::string&>());
}

QByteArray bytesOf(const QByteArray& text) {
    std::optional<QByteArray> bytes = decodeBase64(text);
    if (!bytes)
        throw EnvelopeRefused(QStringLiteral("响应加密字段编码无效"), Reason::integrity);
    return *std::move(bytes);
}

std::int64_t checkedTimestamp(const Json& envelope, std::int64_t now) {
    const Json* value = member(envelope, envelope::timestamp);
    const std::optional<std::int64_t> timestamp = value->is_number() ? asInt(value) : std::nullopt;
    if (!timestamp)
        throw EnvelopeRefused(QStringLiteral("响应 timestamp 字段类型无效"), Reason::malformedClock);
    if (*timestamp < now - envelope::allowedClockDifference ||
        *timestamp > now + envelope::allowedClockDifference)
        throw EnvelopeRefused(
            QStringLiteral("响应已过期，拒绝接受"), Reason::clock,
            QStringLiteral("Response timestamp expired: response=%1, now=%2").arg(*timestamp).arg(now));
    return *timestamp;
}

void checkSignature(const Json& envelope, const QByteArray& signedText, const QByteArray& key) {
    const std::optional<QString> signature = textOf(member(envelope, envelope::signature));
    if (!signature || signature->isEmpty())
        throw EnvelopeRefused(QStringLiteral("响应签名验证失败"), Reason::integrity,
                              QStringLiteral("Response signature missing or not a string"));
    const std::optional<QByteArray> bytes = decodeHex(signature->toUtf8());
    if (!bytes || !constantTimeEquals(*bytes, signatureOf(signedText, key)))
        throw EnvelopeRefused(QStringLiteral("响应签名验证失败"), Reason::integrity,
                              QStringLiteral("Response signature mismatch"));
}

} // namespace

EnvelopeRefused::EnvelopeRefused(QString message, Reason reason, QString logLine)
    : EncryptedHttpException(envelopeFailure, std::move(message))
    , logLine(std::move(logLine)) {
    isClockFailure = reason != Reason::integrity;
    isIntegrityFailure = reason != Reason::clock;
}

Json sealMessage(const Json& message, const QByteArray& key, const QByteArray& nonce, std::int64_t now) {
    const QByteArray sealed = sealAesGcm(key, nonce, jsonBytes(message));
    const QByteArray data = sealed.chopped(gcmTagSize).toBase64();
    const QByteArray iv = nonce.toBase64();
    const QByteArray tag = sealed.last(gcmTagSize).toBase64();
    const QByteArray signature = signatureOf(data + iv + tag + QByteArray::number(qint64(now)), key).toHex();
    Json result = Json::object();
    result[std::string(envelope::data)] = data.toStdString();
    result[std::string(envelope::nonce)] = iv.toStdString();
    result[std::string(envelope::tag)] = tag.toStdString();
    result[std::string(envelope::timestamp)] = now;
    result[std::string(envelope::signature)] = signature.toStdString();
    return result;
}

QByteArray openMessage(const Json& envelope, const QByteArray& key, std::int64_t now) {
    for (const std::string_view name : {envelope::data, envelope::nonce, envelope::tag, envelope::timestamp})
        if (!member(envelope, name))
            throw EnvelopeRefused(QStringLiteral("响应缺少加密字段"), Reason::integrity);
    const std::int64_t timestamp = checkedTimestamp(envelope, now);
    const QByteArray ivText = textIn(envelope, envelope::nonce);
    const QByteArray tagText = textIn(envelope, envelope::tag);
    const QByteArray dataText = textIn(envelope, envelope::data);
    const QByteArray iv = bytesOf(ivText);
    const QByteArray tag = bytesOf(tagText);
    const QByteArray data = bytesOf(dataText);
    if (iv.size() != gcmNonceSize)
        throw EnvelopeRefused(QStringLiteral("IV 长度无效"), Reason::integrity);
    if (tag.size() != gcmTagSize)
        throw EnvelopeRefused(QStringLiteral("Tag 长度无效"), Reason::integrity);
    checkSignature(envelope, dataText + ivText + tagText + QByteArray::number(qint64(timestamp)), key);
    std::optional<QByteArray> message = openAesGcm(key, iv, data + tag);
    if (!message || !decodeUtf8(*message))
        throw EnvelopeRefused(QStringLiteral("响应解密验证失败"), Reason::integrity);
    return *std::move(message);
}

} // namespace vossik
