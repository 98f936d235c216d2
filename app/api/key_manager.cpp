#include "api/key_manager.h"

#include "base/error.h"
#include "foundation/crypto.h"
#include "foundation/redaction.h"

namespace vossik {

namespace {

constexpr std::chrono::seconds longestReplacement(30);
constexpr int mostReplacementsPerMinute = 3;

} // namespace

KeyManager::KeyManager(EnsureKey ensureKey, Clock& clock, LogLine log)
    : m_ensureKey(std::move(ensureKey))
    , m_clock(clock)
    , m_log(std::move(log)) {}

Task<IdentityKey> KeyManager::getMasterKey() {
    if (const std::optional<Task<bool>> replacing = m_replacing.running())
        co_await replacing->end();
    IdentityKey key = co_await m_ensureKey(false);
    if (key.bytes.size() != aesKeySize)
        throw ArgumentError(QStringLiteral("Master key must be 32 bytes"));
    co_return key;
}

Task<bool> KeyManager::refreshKey(QString refusedKeyId) {
    return m_replacing.run([this, refusedKeyId] { return replaceNow(refusedKeyId); });
}

Task<bool> KeyManager::replaceNow(QString refusedKeyId) {
    try {
        // Another request may have met the same refusal earlier.
        const IdentityKey present = co_await m_ensureKey(false);
        if (present.id != refusedKeyId)
            co_return true;
        // A service that refuses each key that it gives would be asked for one with every request.
        if (m_clock.steady() - m_minuteBegan >= std::chrono::minutes(1)) {
            m_minuteBegan = m_clock.steady();
            m_replacements = 0;
        }
        if (m_replacements == mostReplacementsPerMinute)
            co_return false;
        const Task<IdentityKey> replacing = m_ensureKey(true);
        replacing.ignoreFailure(); // after the limit
        if (co_await waitAtMost(m_clock, replacing, longestReplacement)) {
            ++m_replacements;
            co_return true;
        }
        m_log(QStringLiteral("[EncryptedHttp] Key refresh timed out after 30s; releasing lock with false so "
                             "waiters retry rather than propagate timeout"));
    } catch (const Error&) {
        m_log(QStringLiteral("[KeyManager] Failed to refresh key: ") +
              redactSensitiveText(std::current_exception()));
    }
    co_return false;
}

} // namespace vossik
