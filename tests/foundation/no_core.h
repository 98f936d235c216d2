// For clients whose version matters, but not that of their native core.
#pragma once

#include "foundation/app_runtime_info.h"

namespace vossik {

struct NoCore final : CoreVersionSource {
    Task<bool> ensureLoaded() override { co_return false; }
    std::optional<Json> capabilities() override { return {}; }
    std::optional<Json> runtimeStatus() override { return {}; }
    QString binaryVersion() override { return {}; }
};

} // namespace vossik
