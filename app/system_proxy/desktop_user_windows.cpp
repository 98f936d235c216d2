#include "system_proxy/system_route.h"

namespace vossik {

// Each user has his own registry there, also in an elevated program.
std::optional<DesktopUser> findDesktopUser() {
    return std::nullopt;
}

} // namespace vossik
