#include "base/random.h"

#include "base/error.h"

#include <cstring>
#include <limits>
#include <openssl/rand.h>

namespace vossik {

std::uint64_t RandomSource::next() {
    std::uint64_t value;
    std::memcpy(&value, bytes(sizeof value).constData(), sizeof value);
    return value;
}

std::uint64_t RandomSource::below(std::uint64_t limit) {
    // Values past the last whole multiple would make the small results likelier.
    constexpr std::uint64_t highest = std::numeric_limits<std::uint64_t>::max();
    const std::uint64_t surplus = (highest % limit + 1) % limit;
    std::uint64_t value = next();
    while (value > highest - surplus)
        value = next();
    return value % limit;
}

double RandomSource::fraction() {
    return static_cast<double>(next() >> 11) * 0x1.0p-53;
}

QByteArray SecureRandom::bytes(qsizetype count) {
    QByteArray result(count, Qt::Uninitialized);
    if (RAND_priv_bytes(reinterpret_cast<unsigned char*>(result.data()), static_cast<int>(count)) != 1)
        throw SystemError(QStringLiteral("the system gives no random bytes"));
    return result;
}

} // namespace vossik
