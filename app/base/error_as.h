// Looks at a failure that was caught elsewhere.
#pragma once

#include <exception>

namespace vossik {

// The failure as one of this kind, for as long as the pointer to it is kept; null when it is none.
template <class E>
const E* errorAs(const std::exception_ptr& failure) {
    try {
        if (failure)
            std::rethrow_exception(failure);
    } catch (const E& error) {
        return &error;
    } catch (...) {
        return nullptr;
    }
    return nullptr;
}

} // namespace vossik
