/*
 * Holds the encrypted message envelope to one fixed example. The constants give a key, a nonce, a
 * time, a plaintext and the envelope that belongs to them. The first test seals and opens exactly
 * these. The second spoils a copy of the envelope in one way at a time and checks which failure
 * openMessage reports.
 */
#include "tests/api/fake_service.h"

namespace vossik {

namespace {

const QByteArray messageKey =
    QByteArray::fromHex("000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f");
const QByteArray messageNonce = QByteArray::fromHex("000102030405060708090a0b");
const QByteArray message = R"({"v":2,"c":0,"m":"","d":{"ok":true}})";
constexpr std::int64_t now = 1'700'000'000;

const Json envelope = {{"encrypted_data", "PCCgOf/X7jnuY627ncsVT7n0pRjSH31GQ0WK7j9TdMB0ddOB"},
                       {"iv", "AAECAwQFBgcICQoL"},
                       {"tag", "K+tFiWdYVHHGiBRSH2Tm6w=="},
                       {"timestamp", now},
                       {"signature", "014aeddf859a216ff1a35868a82fc214fab7e88466fb8135fc775fb0db057530"}};

} // namespace

TEST(MessageEnvelope, HasTheFormThatTheServiceReads) {
    // The whole envelope is compared, so the keys of the message must keep their order v, c, m, d
    // when it is written out; another order would give other encrypted data.
    EXPECT_EQ(sealMessage(parseJsonOrThrow(message), messageKey, messageNonce, now), envelope);
    EXPECT_EQ(openMessage(envelope, messageKey, now), message);
    // The limit of 300 s is inclusive in both directions; 301 is refused below.
    EXPECT_EQ(openMessage(envelope, messageKey, now + 300), message);
    EXPECT_EQ(openMessage(envelope, messageKey, now - 300), message);
}

TEST(MessageEnvelope, IsRefusedWhenAnythingIsWrong) {
    const auto with = [](const char* name, Json value) {
        Json changed = envelope;
        changed[name] = std::move(value);
        return changed;
    };
    Json cut = envelope;
    cut.erase("iv");
    // The rows also fix the order of the checks. A timestamp 301 s old counts as expired although
    // its signature no longer fits either, while one moved by 1 s is in time and fails by its
    // signature. The smallest integer must be refused without an overflow in the subtraction.
    const struct {
        Json envelope;
        const char* message;
        bool isIntegrity;
        bool isClock;
    } cases[] = {
        {Json::object(), "响应缺少加密字段", true, false},
        {cut, "响应缺少加密字段", true, false},
        {with("timestamp", "1700000000"), "响应 timestamp 字段类型无效", true, true},
        {with("timestamp", now - 301), "响应已过期，拒绝接受", false, true},
        {with("timestamp", std::numeric_limits<std::int64_t>::min()), "响应已过期，拒绝接受", false, true},
        {with("tag", 5), "响应加密字段类型无效", true, false},
        {with("encrypted_data", "*"), "响应加密字段编码无效", true, false},
        {with("iv", "AAEC"), "IV 长度无效", true, false},
        {with("tag", "AAEC"), "Tag 长度无效", true, false},
        {with("signature", nullptr), "响应签名验证失败", true, false},
        {with("signature", "014"), "响应签名验证失败", true, false},
        {with("timestamp", now + 1), "响应签名验证失败", true, false},
    };
    for (const auto& wrong : cases) {
        try {
            openMessage(wrong.envelope, messageKey, now);
            ADD_FAILURE() << wrong.message;
        } catch (const EncryptedHttpException& failure) {
            EXPECT_EQ(failure.message(), text(wrong.message));
            EXPECT_EQ(failure.code(), 500);
            EXPECT_EQ(failure.isIntegrityFailure, wrong.isIntegrity) << wrong.message;
            EXPECT_EQ(failure.isClockFailure, wrong.isClock) << wrong.message;
        }
    }
    Json upperCase = envelope;
    // The hexadecimal digits of the signature may be in either case.
    upperCase["signature"] = "014AEDDF859A216FF1A35868A82FC214FAB7E88466FB8135FC775FB0DB057530";
    EXPECT_EQ(openMessage(upperCase, messageKey, now), message);
}

} // namespace vossik
