// Tells work on a connection whether the world it was begun in is still there: each sign-out, teardown or
// other change of the connection's life begins a new epoch.
#pragma once

#include "base/error.h"

#include <cstdint>

namespace vossik {

class ConnectionEpoch {
public:
    std::uint64_t current() const { return m_epoch; }
    void bump() { ++m_epoch; }

    // No epoch is current while somebody tears the connection down. Each begin needs its end, on every way
    // out; an end without one is a StateError.
    void beginTeardown() {
        ++m_epoch;
        ++m_teardowns;
    }
    void endTeardown() {
        if (m_teardowns == 0)
            throw StateError(QStringLiteral("Connection teardown was ended without being started"));
        ++m_epoch;
        --m_teardowns;
    }

    bool isCurrent(std::uint64_t epoch) const { return m_teardowns == 0 && epoch == m_epoch; }

private:
    std::uint64_t m_epoch = 0;
    int m_teardowns = 0;
};

} // namespace vossik
