// What a call fails with, as text.
#pragma once

#include "base/error.h"

#include <functional>

namespace vossik {

inline std::string errorOf(const std::function<void()>& call) {
    try {
        call();
    } catch (const Error& error) {
        return error.text().toStdString();
    }
    return "no error";
}

} // namespace vossik
