#include "identity/session_generation.h"

namespace vossik {

std::uint64_t SessionGeneration::advance() {
    m_generation.set(current() + 1);
    return current();
}

} // namespace vossik
