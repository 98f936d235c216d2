// Sends events and crash reports to the service, which confirms each.
#pragma once

#include "base/error.h"
#include "foundation/service_calls.h"

namespace vossik {

// The service will never take it: who keeps it lets it go.
class ObservationRejected : public StateError {
public:
    using StateError::StateError;
};

// Nothing is tried again here. What the service does not confirm is a StateError.
class TelemetrySender {
public:
    explicit TelemetrySender(ServiceCalls& service)
        : m_service(service) {}

    // Give the service's answer.
    Task<Json> sendEvent(Json event);
    // Of a client where nobody is signed in.
    Task<Json> sendPreAuthEvent(Json event);
    // An object with "events".
    Task<Json> sendEventBatch(Json batch);
    Task<Json> sendCrashReport(Json report);
    // Closed connections, as the service takes them. Those that it refuses for good are settled too.
    Task<Json> sendFlows(Json batch);

    // What is sent for one event or an object with "events"; a StateError when the service would not take it.
    static Json telemetryBatch(const Json& input);

private:
    Task<Json> submit(QString kind, Json payload);

    ServiceCalls& m_service;
};

} // namespace vossik
