// Turns the encrypted log on for a user whom the service lets do so. A legacy service then keeps a log of
// this client too, which the user sees beside the client's own.
#pragma once

#include "foundation/debug_log.h"
#include "foundation/service_calls.h"
#include "identity/request_scope.h"

namespace vossik {

// What the service grants for a code, to the account and at the airport of that moment.
struct DebugAccessGrant {
    RequestScope scope;
    QString token;
    std::chrono::milliseconds duration;
};

// What the service's own log has of late.
struct ServiceLog {
    QString lines;
    QString message;            // in place of lines
    std::exception_ptr refusal; // the grant holds no more, and the client's log has ended
};

class DebugAccess {
public:
    struct Services {
        ServiceCalls& calls;
        DebugLog& log;
        const SessionGeneration& session;
        const AirportConfig& airport;
        Clock& clock;
        bool isLegacy;
    };
    explicit DebugAccess(Services services)
        : m_services(std::move(services)) {}

    // None when the code is wrong or has expired. Fails as `ServiceCalls` does, and with an ArgumentError for
    // what is no code.
    Task<std::optional<DebugAccessGrant>> verifyDebugCode(QString code);
    // Fails with a StateError when the grant does not hold any more, and as `ServiceCalls` does.
    Task<> enableDebugMode(DebugAccessGrant grant);
    // At once. The service hears of it when it can.
    void disableDebugMode();

    bool hasServiceLog() const { return m_services.isLegacy; }
    // For as long as the client's log is on. Fails as `ServiceCalls` does.
    Task<ServiceLog> readServiceLog();

private:
    Task<> enableServiceLog(DebugAccessGrant grant);
    Task<Json> callDebugLogAction(const char* action, QString token);

    const Services m_services;
};

} // namespace vossik
