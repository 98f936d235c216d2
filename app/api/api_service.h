// The road of named actions to the service: sealed on their way, checked on their return.
#pragma once

#include "foundation/service_calls.h"

namespace vossik {

// A read is asked once more where that does no harm. A change is written down before it goes out; when its
// outcome stays unknown, the same request with the same parameters later is the same operation for the
// service.
class ApiService final : public ServiceCalls {
public:
    using ServiceCalls::request;
    Task<Json> request(QString action, Json parameters, AcceptAnswer accept) override;
};

} // namespace vossik
