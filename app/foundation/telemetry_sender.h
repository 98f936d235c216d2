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
    // A legacy service gets what there is as it is, and has an action for each kind.
    TelemetrySender(ServiceCalls& service, bool isLegacy)
        : m_service(service)
        , m_isLegacy(isLegacy) {}

    // Give the service's answer.
    Task<Json> sendEvent(Json event);
    // Of a client where nobody is signed in.
    Task<Json> sendPreAuthEvent(Json event);
    // An object with "events".
    Task<Json> sendEventBatch(Json batch);
    Task<Json> sendCrashReport(Json report);
    // Closed connections: an object with "payload_id", "events", "source" and "delivery_health". Those that
    // the service refuses for good are settled too.
    Task<Json> sendFlows(Json batch);

    // What is sent for one event or an object with "events"; a StateError when the service would not take it.
    static Json telemetryBatch(const Json& input);

private:
    Task<Json> submitTelemetry(const Json& input, bool isPreAuth = false);
    Task<Json> submitClientObservation(QString kind, Json payload);
    Task<Json> ask(QString action, Json payload);

    ServiceCalls& m_service;
    const bool m_isLegacy;
};

} // namespace vossik
