// What the client asks of the service: a named action with its parameters.
#pragma once

#include "base/async/task.h"
#include "base/json.h"

#include <functional>

namespace vossik {

class ServiceCalls {
public:
    // Gets the answer of a change before the change counts as settled: what it stores is not lost in a crash.
    using AcceptAnswer = std::function<Task<>(Json data)>;

    virtual ~ServiceCalls() = default;

    // The data of the answer, an object. Fails with what foundation/failures.h lists for the service's API; a
    // RequestScopeChanged or SessionGenerationChanged means that the answer is nobody's business any more.
    virtual Task<Json> request(QString action, Json parameters, AcceptAnswer accept) = 0;

    Task<Json> request(QString action, Json parameters = Json::object()) {
        return request(std::move(action), std::move(parameters), {});
    }
};

} // namespace vossik
