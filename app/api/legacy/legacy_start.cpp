// How the client comes to speak with a service that does not know the new contract: the first screen waits
// for nothing that needs the network.
#include "api/legacy/legacy_road.h"
#include "api/security_initializer.h"

namespace vossik {

using namespace std::chrono_literals;

Task<std::optional<QString>> SecurityInitializer::reachLegacyService() {
    LegacyRoad& road = *m_services.legacy;
    log(QStringLiteral("Phase 1: Core initialization..."));
    mark("security.phase1.start");
    co_await m_services.initializeDevices();
    mark("security.device_manager.ready");
    co_await road.middlewares.init();
    mark("security.middleware.bound");

    log(QStringLiteral("Phase 2: RSA key migration..."));
    mark("security.phase2.start");
    co_await road.keys.dropOldForm();
    mark("security.rsa_migration.ready");

    log(QStringLiteral("Phase 3: Parallel initialization..."));
    mark("security.phase3.start");
    if (!co_await LimitedAwaiter(m_services.clock, road.airport.loadCachedConfig(), 750ms))
        log(QStringLiteral("Cached airport branding restore failed: timeout"));
    runChore([this] { return findLegacyAirport(); },
             QStringLiteral("Background airport initialization failed: "))
        .detach();
    runChore([this, &road] { return initializeKey(road.keys.firstKey()); },
             QStringLiteral("Background encrypted HTTP initialization failed: "))
        .detach();
    mark("security.parallel.ready");
    log(QStringLiteral("Core initialization completed"));
    mark("security.initialize.ready");
    co_return std::nullopt;
}

Task<> SecurityInitializer::findLegacyAirport() {
    mark("security.airport.start");
    const std::chrono::nanoseconds begin = m_services.clock.steady();
    std::optional<AirportSource::Outcome> found;
    try {
        const Task<AirportSource::Outcome> finding = m_services.airport.ensureConfig();
        finding.ignoreFailure(); // after the limit
        found = co_await waitAtMost(m_services.clock, finding, 8s);
    } catch (const std::exception&) {
        mark("security.airport.error", begin,
             QStringLiteral(" error=") + errorText(std::current_exception()));
        throw;
    }
    if (!found) {
        mark("security.airport.timeout", begin);
        log(QStringLiteral("Airport init timeout, using default config"));
    }
    const AirportSource::Outcome error = found.value_or(AirportConfigError::networkError);
    mark("security.airport.ready", begin,
         QStringLiteral(" result=") + (error ? name(*error) : QStringLiteral("ok")));
}

} // namespace vossik
