// Where random values come from; tests use SeededRandom from tests/support instead.
#pragma once

#include <QByteArray>
#include <cstdint>

namespace vossik {

class RandomSource {
public:
    virtual ~RandomSource() = default;

    virtual QByteArray bytes(qsizetype count) = 0;
    // Evenly spread over 0 to limit - 1; `limit` is above zero.
    std::uint64_t below(std::uint64_t limit);
    // At least 0 and below 1.
    double fraction();

private:
    std::uint64_t next();
};

// Fit for keys and secrets; any thread may use it.
class SecureRandom : public RandomSource {
public:
    QByteArray bytes(qsizetype count) override;
};

} // namespace vossik
