// Random values that are the same for the same seed.
#pragma once

#include "base/random.h"

#include <random>

namespace vossik {

class SeededRandom : public RandomSource {
public:
    explicit SeededRandom(std::uint64_t seed)
        : m_engine(seed) {}

    QByteArray bytes(qsizetype count) override {
        QByteArray result(count, Qt::Uninitialized);
        for (char& byte : result)
            byte = static_cast<char>(m_engine() & 0xFF);
        return result;
    }

private:
    std::mt19937_64 m_engine;
};

} // namespace vossik
