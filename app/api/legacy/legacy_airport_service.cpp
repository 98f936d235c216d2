#include "api/legacy/legacy_airport_service.h"

#include "api/action_catalogue.h"
#include "api/bootstrap_client.h"
#include "api/legacy/middleware_node.h"
#include "foundation/product_settings.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr auto longestStart = 15s;
constexpr auto longestAttempt = 7s;
constexpr qsizetype largestContract = 65'536;
constexpr qsizetype largestConfig = 1024 * 1024;

// The service's own word about the airport, or that of a gateway that is wrong about it.
class AirportRefused final : public Error {
public:
    using Error::Error;
};

[[noreturn]] void refuse(const Json& answer, std::int64_t code) {
    if (code == 4001)
        throw AirportRefused(QStringLiteral("无效的机场编号"));
    if (code == 4002)
        throw AirportRefused(QStringLiteral("机场服务已暂停"));
    throw StateError(textOf(member(answer, "message")).value_or(QStringLiteral("Unknown error")));
}

// Who answers in clear may be anybody, so he is asked last.
LegacyAirportService::Services secureFirst(LegacyAirportService::Services services) {
    QStringList secure, inClear;
    for (const QString& address : services.addresses)
        (isSecure(address) ? secure : inClear) += address;
    services.addresses = secure + inClear;
    return services;
}

} // namespace

LegacyAirportService::LegacyAirportService(Services services)
    : AirportSource(ClientBootstrapTransportMode::legacy, services.airport, services.selection,
                    services.storage, services.deviceId, services.log)
    , m_services(secureFirst(std::move(services)))
    , m_servedBy(m_services.addresses.value(0)) {}

// --- At the start ---

Task<> LegacyAirportService::loadCachedConfig() {
    if (const std::optional<AirportProfile> cached = co_await readCached())
        m_airport.setConfig(*cached, m_servedBy);
}

Task<AirportSource::Outcome> LegacyAirportService::ensureConfig() {
    return m_initializing.run([this] { return initialize(); });
}

Task<AirportSource::Outcome> LegacyAirportService::initialize() {
    if (const std::optional<AirportProfile> cached = co_await readCached()) {
        accept(*cached);
        reload().detach();
        co_return std::nullopt;
    }
    const Task<Outcome> fetching = reload();
    if (co_await LimitedAwaiter(m_services.clock, fetching, longestStart))
        co_return co_await fetching;
    log(QStringLiteral("fetchConfig error: timeout"));
    co_return AirportConfigError::fetchFailed;
}

// --- On the disk ---

// That of the present airport.
Task<std::optional<AirportProfile>> LegacyAirportService::readCached() {
    try {
        const std::optional<QString> text =
            m_cached ? std::nullopt : co_await m_storage.read(storedNames::airportConfig);
        if (text)
            m_cached = AirportProfile::fromJson(parseJsonOrThrow(text->toUtf8()));
    } catch (const Error& failure) {
        log(QStringLiteral("Load cached config failed: ") + failure.text());
    }
    if (m_cached && m_cached->airportId != m_airport.effectiveAirportId())
        co_await leaveAirport(m_cached->airportId);
    const bool isUsable = m_cached && AirportProfile::isUsableInviteDomain(m_cached->inviteDomain);
    co_return isUsable ? m_cached : std::nullopt;
}

// Whatever was made for another airport is none of this one's business.
Task<> LegacyAirportService::leaveAirport(QString cachedId) {
    log(QStringLiteral("Airport ID mismatch: cached=%1, current=%2. Clearing cache.")
            .arg(cachedId, m_airport.effectiveAirportId()));
    m_cached.reset();
    try {
        co_await m_services.forgetKeys();
        // The configuration goes last: while it is there, the next start does all of this again.
        for (const StoredName& name :
             {storedNames::authApiToken, storedNames::authApiAuthData, storedNames::authPanelCookie,
              storedNames::authV2SessionToken, storedNames::refreshCredential,
              storedNames::airportConfigTimestamp, storedNames::airportConfig})
            co_await m_storage.remove(name);
        log(QStringLiteral("All cache cleared for airport change"));
    } catch (const Error& failure) {
        log(QStringLiteral("Clear cache failed: ") + failure.text());
    }
}

Task<> LegacyAirportService::save(AirportProfile profile) {
    m_cached = profile;
    try {
        co_await m_storage.write(storedNames::airportConfig, jsonText(profile.toJson()));
        co_await m_storage.write(storedNames::airportConfigTimestamp,
                                 QString::number(unixSeconds(m_services.clock.now())));
    } catch (const Error& failure) {
        log(QStringLiteral("Save config to cache failed: ") + failure.text());
    }
}

// --- From the service ---

Task<AirportSource::Outcome> LegacyAirportService::reload() {
    return m_refreshing.run([this] { return refresh(); });
}

Task<AirportSource::Outcome> LegacyAirportService::refresh() {
    try {
        const AirportProfile profile = co_await fetchConfig();
        co_await save(profile);
        accept(profile);
        co_return std::nullopt;
    } catch (const Error& failure) {
        log(QStringLiteral("Refresh failed: ") + failure.text());
    }
    co_return AirportConfigError::fetchFailed;
}

Task<AirportProfile> LegacyAirportService::fetchConfig() {
    std::exception_ptr refusal;
    std::exception_ptr failure =
        std::make_exception_ptr(StateError(QStringLiteral("Middleware URL not configured")));
    for (const QString& address : m_services.addresses) {
        try {
            const AirportProfile profile = co_await fetchFrom(address);
            m_servedBy = address;
            co_return profile;
        } catch (const AirportRefused&) {
            if (!refusal)
                refusal = std::current_exception();
        } catch (const Error&) {
            failure = std::current_exception();
        }
    }
    std::rethrow_exception(refusal ? refusal : failure);
}

Task<AirportProfile> LegacyAirportService::fetchFrom(QString address) {
    const QString airportId = m_airport.effectiveAirportId();
    const Json answer = co_await fetch(address, apiPath::legacyBootstrap, largestConfig);
    const std::optional<std::int64_t> code = intOf(member(answer, "code"));
    if (code.value_or(0) != 0)
        refuse(answer, *code);
    const Json* data = member(answer, "data");
    if (!code || !data || !data->is_object())
        throw FormatError(QStringLiteral("Invalid config data format"));
    AirportProfile profile = AirportProfile::fromJson(*data);
    if (profile.airportId != airportId || airportId != m_airport.effectiveAirportId())
        throw StateError(QStringLiteral("The configuration is another airport's"));
    // Somebody on the way could name his own, which would stay.
    if (!isSecure(address))
        profile.apiDomains.clear();
    const std::optional<Json> contract =
        profile.providerV3Contract ? profile.providerV3Contract : co_await fetchContract(address);
    profile = co_await withSelection(std::move(profile), contract);
    const Json selection = profile.providerApiSelection.value_or(Json());
    log(QStringLiteral("config received: service_id=%1, provider_api=%2")
            .arg(airportId, textOf(member(selection, "decision")).value_or(QStringLiteral("use_v2"))));
    co_return profile;
}

Task<std::optional<Json>> LegacyAirportService::fetchContract(QString address) {
    try {
        co_return contractIn(co_await fetch(address, apiPath::contract, largestContract));
    } catch (const Error& failure) {
        log(QStringLiteral("Provider V3 contract unavailable: ") + failure.typeName());
    }
    co_return std::nullopt;
}

Task<Json> LegacyAirportService::fetch(QString address, std::string_view path, qsizetype largest) {
    HttpRequest request =
        HttpRequest::get(QUrl(address + QLatin1StringView(path)),
                         {{QStringLiteral("X-Airport-ID"), m_airport.effectiveAirportId()},
                          {QStringLiteral("X-Device-ID"), co_await m_readDeviceId()},
                          {QStringLiteral("X-Client-Version"), product::version.toString()}});
    request.timeLimit = longestAttempt;
    request.largestAnswer = largest;
    request.followsRedirects = false;
    const HttpResponse response = co_await m_services.http.send(std::move(request));
    if (response.status != 200)
        throw StateError(QStringLiteral("HTTP %1").arg(response.status));
    Json answer;
    try {
        answer = parseJsonOrThrow(response.body);
    } catch (const FormatError& failure) {
        throw FormatError(QStringLiteral("Invalid JSON response: ") + failure.message());
    }
    if (!answer.is_object())
        throw FormatError(QStringLiteral("Invalid response format: expected JSON object"));
    co_return answer;
}

Task<> LegacyAirportService::applyConfigMap(Json config) {
    try {
        const QString deviceId = co_await m_readDeviceId();
        AirportProfile profile = AirportProfile::fromJson(config);
        const std::optional<AirportProfile>& current = m_airport.current();
        const Json selection = current ? current->providerApiSelection.value_or(Json()) : Json();
        const bool isKnown = current && current->airportId == profile.airportId && !deviceId.isEmpty() &&
                             textOf(member(selection, "_client_airport_id")) == profile.airportId &&
                             textOf(member(selection, "_client_installation_id")) == deviceId;
        if (!profile.providerV3Contract && isKnown) {
            profile.providerV3Contract = current->providerV3Contract;
            profile.providerApiSelection = selection;
        } else {
            profile = co_await withSelection(profile, profile.providerV3Contract);
        }
        if (profile.airportId != m_airport.effectiveAirportId())
            co_return;
        co_await save(profile);
        accept(profile);
    } catch (const Error& failure) {
        log(QStringLiteral("Configuration of the key registration ignored: ") + failure.text());
    }
}

Task<> LegacyAirportService::ensureContract() {
    co_return; // it comes with the configuration
}

// Nobody waits for the domains: each may take its time to answer.
void LegacyAirportService::accept(const AirportProfile& profile) {
    m_airport.setConfig(profile, m_servedBy);
    if (profile.apiDomains.isEmpty())
        return;
    if (std::exchange(m_watchesDomains, true)) {
        m_services.domains.updateDomains(profile.apiDomains).detach();
        return;
    }
    log(QStringLiteral("Initializing ApiDomainManager with %1 domains").arg(profile.apiDomains.size()));
    m_services.domains.initialize(profile.apiDomains).detach();
}

} // namespace vossik
