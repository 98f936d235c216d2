#include "foundation/stored_key.h"

#include "foundation/crypto.h"

namespace vossik {

StoredKey::StoredKey(SecureStorageService& storage, RandomSource& random, StoredName name,
                     std::function<void()> made)
    : m_storage(storage)
    , m_random(random)
    , m_name(std::move(name))
    , m_made(std::move(made)) {}

Task<QByteArray> StoredKey::get() {
    if (m_key.isEmpty())
        m_key = co_await m_reading.run([this] { return readOrMake(); });
    co_return m_key;
}

Task<QByteArray> StoredKey::readOrMake() {
    const std::optional<QByteArray> stored = co_await m_storage.readBytes(m_name);
    if (stored && stored->size() == aesKeySize)
        co_return *stored;
    const QByteArray key = m_random.bytes(aesKeySize);
    co_await m_storage.writeBytes(m_name, key);
    m_made();
    co_return key;
}

} // namespace vossik
