// Parameters of a request that may hold hundreds of thousands of rules: only workers look at them and free
// them, or the window would stand still.
#pragma once

#include "base/async/worker.h"
#include "base/json.h"

#include <memory>

namespace vossik {

using LongParameters = std::shared_ptr<const Json>;

inline LongParameters keepForWorkers(Json parameters) {
    return LongParameters(new Json(std::move(parameters)),
                          [](const Json* kept) { onWorker([kept] { delete kept; }).detach(); });
}

} // namespace vossik
