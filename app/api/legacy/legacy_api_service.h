// The road of named actions to a service that does not speak the new contract yet, or only in part.
#pragma once

#include "api/api_service.h"

namespace vossik {

// What the airport's contract names goes the new way, all else the old one. There the service keeps no
// operations, so that a change is sent once.
class LegacyApiService final : public ApiService {
public:
    using ApiService::ApiService;

    Task<Json> requestFor(QString occasion, QString action, Json parameters, AcceptAnswer accept) override;

private:
    Task<Json> readByContract(Json decided, ActionDescriptor descriptor, Json parameters, RequestScope scope);
    Task<Json> ask(ActionDescriptor descriptor, Json parameters, RequestScope scope);
};

} // namespace vossik
