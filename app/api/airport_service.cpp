#include "api/airport_service.h"

#include "api/api_transport_document.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds coldStartRetryDelays[] = {2s, 5s};
constexpr auto pauseBetweenSearches = 30s;
constexpr std::chrono::milliseconds longestWaitAtStart = 3s;
constexpr std::int64_t secondsOfDoubt = 24 * 60 * 60; // whether the airport is really gone
constexpr int cacheVersion = 1;

using Failure = ClientBootstrapFailure;

// The service may be well, but cannot be reached now.
bool isOfNetwork(std::optional<Failure> failure) {
    return failure == Failure::timeout || failure == Failure::unavailable || failure == Failure::transport;
}

AirportConfigError errorOf(Failure failure) {
    switch (failure) {
    case Failure::invalidScope:
    case Failure::scopeMismatch:
    case Failure::airportNotFound:
        return AirportConfigError::invalidAirportId;
    case Failure::airportInactive:
        return AirportConfigError::airportDisabled;
    case Failure::timeout:
    case Failure::unavailable:
    case Failure::transport:
    case Failure::noTrustedOrigin:
        return AirportConfigError::networkError;
    default:
        return AirportConfigError::fetchFailed;
    }
}

} // namespace

AirportService::AirportService(std::optional<ClientBootstrapTransportMode> transportMode,
                               AirportConfig& airport, BootstrapClient& bootstrap,
                               ProviderSelection& selection, SecureStorageService& storage,
                               std::function<Task<QString>()> readDeviceId, Clock& clock, LogLine log)
    : AirportSource(transportMode, airport, selection, storage, std::move(readDeviceId), std::move(log))
    , m_bootstrap(bootstrap)
    , m_clock(clock) {}

Task<AirportService::Outcome> AirportService::ensureConfig() {
    // Whoever begins a start anew must not have to wait for a silent service again.
    if (m_airport.serviceOrigin())
        co_return std::nullopt;
    const Task<Outcome> asking = reload();
    // A silent service holds nobody up for longer who has a configuration on the disk. It is asked on.
    if (isFirst() && !co_await LimitedAwaiter(m_clock, asking, longestWaitAtStart) &&
        co_await acceptCached({m_bootstrapRequestSeq, m_airport.effectiveAirportId()}, Failure::timeout)) {
        asking.ignoreFailure();
        co_return std::nullopt;
    }
    co_return co_await asking;
}

Task<AirportService::Outcome> AirportService::reload() {
    const QString airportId = m_airport.effectiveAirportId();
    if (std::exchange(m_soughtAirportId, airportId) != airportId)
        m_bootstrapping.forget();
    return m_bootstrapping.run([this] {
        log(QStringLiteral("Reloading config (v3 public bootstrap)"));
        return bootstrapWithRetry();
    });
}

void AirportService::noteUnreachable(const QUrl& url) {
    const std::optional<QString> origin = m_airport.serviceOrigin();
    if (m_bootstrap.trustedOrigins().size() < 2 || originOf(url) != origin || m_clock.steady() < m_nextSearch)
        return;
    m_nextSearch = m_clock.steady() + pauseBetweenSearches;
    m_bootstrap.putLast(*origin);
    reload().ignoreFailure();
}

Task<AirportService::Outcome> AirportService::bootstrapWithRetry() {
    const bool mayRetry = isFirst();
    Attempt attempt = nextAttempt();
    Outcome error = co_await bootstrapOnce(attempt);
    int retries = 0;
    for (const std::chrono::milliseconds delay : coldStartRetryDelays) {
        if (!error || !mayRetry || !isFirst() || !isCurrent(attempt) || !isOfNetwork(m_lastBootstrapFailure))
            break;
        log(QStringLiteral("V3 bootstrap %1; cold-start retry %2/2 in %3ms")
                .arg(name(*m_lastBootstrapFailure))
                .arg(++retries)
                .arg(delay.count()));
        co_await m_clock.sleep(delay);
        if (!isCurrent(attempt))
            break;
        attempt = nextAttempt();
        error = co_await bootstrapOnce(attempt);
    }
    co_return error;
}

Task<AirportService::Outcome> AirportService::bootstrapOnce(Attempt attempt) {
    if (m_transportMode != ClientBootstrapTransportMode::v3Required)
        co_return fail(attempt, AirportConfigError::transportModeInvalid, QStringLiteral("transport_mode"));
    Failure failure{};
    QString detail;
    try {
        co_return co_await accept(attempt, co_await m_bootstrap.bootstrap(attempt.airportId));
    } catch (const ClientBootstrapException& thrown) {
        failure = thrown.failure();
        detail = thrown.message();
    } catch (const Error& thrown) {
        co_return fail(attempt, AirportConfigError::fetchFailed, thrown.typeName());
    }
    if (isRefusal(failure) && co_await noteRefusal(attempt))
        m_airport.clearConfig();
    else if (co_await acceptCached(attempt, failure))
        co_return std::nullopt;
    co_return fail(attempt, errorOf(failure), detail, failure);
}

Task<AirportService::Outcome> AirportService::accept(Attempt attempt, BootstrapClient::Result result) {
    if (isCurrent(attempt)) {
        std::optional<Json> contract = co_await m_bootstrap.fetchContract(result.origin, attempt.airportId);
        m_isContractKept = !contract;
        // This address may not have it, and without it nobody could buy anything.
        if (!contract)
            if (const std::optional<Stored> known = co_await readCache())
                contract = known->profile.providerV3Contract;
        if (!contract)
            log(QStringLiteral("V3 client contract unavailable; mutations stay unnegotiated"));
        result.profile = co_await withSelection(std::move(result.profile), contract);
    }
    // With the contract, so that a start without a network has it too.
    if (isCurrent(attempt))
        co_await writeCache(attempt, Stored{result});
    if (!isCurrent(attempt)) {
        log(QStringLiteral("V3 bootstrap result discarded (stale)"));
        co_return AirportConfigError::fetchFailed;
    }
    m_lastBootstrapFailure.reset();
    m_isServedFromCache = false;
    m_airport.acceptConfig(std::move(result.profile), std::move(result.origin));
    co_return std::nullopt;
}

Task<> AirportService::ensureContract() {
    return m_negotiating.run([this] { return fetchMissingContract(); });
}

Task<> AirportService::fetchMissingContract() {
    const std::optional<QString> origin = m_airport.serviceOrigin();
    if (!origin)
        co_return;
    const AirportProfile profile = *m_airport.current();
    // One that lets no change through may have run out since, or been judged while the clock was wrong.
    const bool isAccepted = profile.providerApiSelection && takesChanges(*profile.providerApiSelection);
    if (isAccepted && !std::exchange(m_isContractKept, false))
        co_return;
    const std::uint64_t generation = m_airport.generation();
    const std::optional<Json> contract = co_await m_bootstrap.fetchContract(*origin, profile.airportId);
    const AirportProfile negotiated = co_await withSelection(profile, contract);
    if (negotiated.providerApiSelection && negotiated != profile && m_airport.serviceOrigin() &&
        m_airport.generation() == generation)
        m_airport.setConfig(negotiated);
}

Task<bool> AirportService::acceptCached(Attempt attempt, Failure failure) {
    const auto isWanted = [&] { return isCurrent(attempt) && isFirst(); };
    if (!isWanted())
        co_return false;
    const std::optional<Stored> cached = co_await readCache();
    if (!cached || !isWanted())
        co_return false;
    // The core may be another one than when it was stored.
    AirportProfile profile = co_await withSelection(cached->profile, cached->profile.providerV3Contract);
    if (!isWanted())
        co_return false;
    m_lastBootstrapFailure = failure;
    m_isServedFromCache = true;
    m_airport.acceptConfig(std::move(profile), cached->origin);
    co_return true;
}

// Any gateway may be wrong about the airport, and all of them for some hours. Gives whether they have agreed
// for so long that the stored configuration was removed.
Task<bool> AirportService::noteRefusal(Attempt attempt) {
    std::optional<Stored> stored = co_await readCache();
    if (!stored)
        co_return false;
    const std::int64_t now = unixSeconds(m_clock.now());
    const std::int64_t since = std::min(stored->refusedSince.value_or(now), now);
    const bool isGone = since <= now - secondsOfDoubt;
    if (isGone)
        stored.reset();
    else
        stored->refusedSince = since;
    co_await writeCache(attempt, std::move(stored));
    co_return isCurrent(attempt) && isGone;
}

Task<std::optional<AirportService::Stored>> AirportService::readCache() {
    try {
        const std::optional<QString> text = co_await m_storage.read(storedNames::v3BootstrapCache);
        const Json entry = text ? parseJsonOrThrow(text->toUtf8()) : Json();
        const std::optional<QString> origin = textOf(member(entry, "trusted_origin"));
        const Json* config = member(entry, "config");
        const QString airportId = m_airport.effectiveAirportId();
        if (intOf(member(entry, "version")) == cacheVersion &&
            textOf(member(entry, "airport_id")) == airportId && origin &&
            m_bootstrap.trustedOrigins().contains(*origin) && config && config->is_object()) {
            AirportProfile profile = AirportProfile::fromJson(*config);
            if (profile.airportId == airportId)
                co_return Stored{{std::move(profile), *origin}, intOf(member(entry, "refused_since"))};
        }
    } catch (const Error& failure) {
        log(QStringLiteral("V3 bootstrap cache ignored: ") + failure.typeName());
    }
    co_return std::nullopt;
}

// None removes what is stored.
Task<> AirportService::writeCache(Attempt attempt, std::optional<Stored> stored) {
    const std::uint64_t number = ++m_cacheOpSeq;
    try {
        co_await m_cacheOpChain.add([this, attempt, stored, number]() -> Task<> {
            const bool isOvertaken = !isCurrent(attempt) || number != m_cacheOpSeq;
            if (isOvertaken)
                return afterOthers();
            if (!stored)
                return m_storage.remove(storedNames::v3BootstrapCache);
            Json entry = {{"version", cacheVersion},
                          {"airport_id", attempt.airportId},
                          {"trusted_origin", stored->origin},
                          {"config", stored->profile.toJson()}};
            if (stored->refusedSince)
                entry["refused_since"] = *stored->refusedSince;
            return m_storage.write(storedNames::v3BootstrapCache, jsonText(entry));
        });
    } catch (const Error& failure) {
        log(QStringLiteral("V3 bootstrap cache %1 failed: %2")
                .arg(stored ? QStringLiteral("save") : QStringLiteral("delete"), failure.typeName()));
    }
}

AirportService::Outcome AirportService::fail(const Attempt& attempt, AirportConfigError error,
                                             const QString& detail, std::optional<Failure> failure) {
    if (isCurrent(attempt))
        m_lastBootstrapFailure = failure;
    log(QStringLiteral("V3 bootstrap failed: %1 (%2)").arg(name(error), detail));
    return error;
}

bool AirportService::isCurrent(const Attempt& attempt) const {
    return attempt.number == m_bootstrapRequestSeq && attempt.airportId == m_airport.effectiveAirportId();
}

} // namespace vossik
