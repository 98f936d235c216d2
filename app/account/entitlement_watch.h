// Hears within seconds when the service changes what the account may do: a new plan, a used-up quota, a ban.
// Where the service offers no watch, the client keeps to its older signals.
#pragma once

#include "account/core_api.h"
#include "account/session_verification.h"
#include "foundation/refusals.h"

#include <list>

namespace vossik {

VOSSIK_ENUMERATION(EntitlementAccessState, active, expired, over_quota, banned, disabled, deleted, inactive,
                   unknown);

struct EntitlementChange {
    bool isChanged = false;
    std::int64_t generation = 0;
    EntitlementAccessState access = EntitlementAccessState::unknown;
    std::optional<QString> reason;
    bool isSnapshotRequired = false;

    // None for anything but a whole record.
    static std::optional<EntitlementChange> fromJson(const Json& object);
};

class EntitlementWatch {
public:
    struct Services {
        ServiceCalls& calls;
        TolvV2CoreApi& api;
        const SessionGeneration& session;
        const AirportConfig& airport;
        Clock& clock;
        RandomSource& random;
        // Ends the connection, because the account may no longer use it.
        std::function<Task<TeardownResult>(QString reason)> revokeAccess;
        // Told what the service can do for the account.
        std::function<void(const Json& capabilities)> capabilitiesRead;
        // The service no longer takes the session.
        std::function<void(SessionEnd)> authenticationLost;
        LogLine log;
    };

    explicit EntitlementWatch(Services services);

    // For the account that is signed in now; ends the watch before.
    void startEntitlementWatch();
    void stopEntitlementWatch();
    bool isRunning() const { return m_begun.has_value(); }

    // Tells each change, also before the client has applied it.
    [[nodiscard]] Subscription listen(std::function<void(const EntitlementChange&)> listener) {
        return m_changes.listen(std::move(listener));
    }

private:
    struct Wait {
        Completer<> end;
        Timer timer;
    };

    bool isCurrent(std::uint64_t run) const;
    Task<> watch(std::uint64_t run);
    Task<> findOffer(std::uint64_t run);
    Task<> readBaseline(std::uint64_t run);
    Task<> askOnce(std::uint64_t run);
    Task<> handleFailure(std::uint64_t run, std::exception_ptr failure);
    void acceptEvent(const EntitlementChange& change, std::uint64_t run);
    Task<> revoke(EntitlementChange change);
    Task<> apply(std::uint64_t run);
    Task<> backOff(std::uint64_t run, int failures);
    Task<> wait(std::uint64_t run, std::chrono::milliseconds time);
    void stopWith(const char* line);

    const Services m_services;
    std::uint64_t m_run = 0;
    std::optional<RequestScope> m_begun;
    bool m_isOffered = false;              // the service has a watch
    std::optional<std::int64_t> m_cursor;  // the newest generation heard of; the next question asks behind it
    std::optional<std::int64_t> m_revoked; // the newest that took the access away
    std::optional<EntitlementChange> m_pending;
    bool m_isApplying = false;
    int m_failures = 0;
    int m_snapshotFailures = 0;
    std::list<Wait> m_waits;
    Stream<EntitlementChange> m_changes;
};

} // namespace vossik
