#include "api/api_reality_service.h"

#include "api/action_catalogue.h"
#include "base/async/flow.h"
#include "base/text.h"

#include <QHostAddress>

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr qsizetype largestDocument = 100'000;
constexpr qsizetype largestAnswer = 16 * 1024 * 1024;
constexpr qsizetype longestSignature = 128;
constexpr qsizetype mostAddresses = 4;
constexpr QLatin1StringView apiFolder(apiPath::clientFolder);

Json bytesAsNumbers(const QByteArray& bytes) {
    Json numbers = Json::array();
    for (const char byte : bytes)
        numbers.push_back(static_cast<unsigned char>(byte));
    return numbers;
}

} // namespace

ApiRealityService::ApiRealityService(QString builtInDocument, QString airportId, CoreApiTransport& core,
                                     LookUpHost lookUp, HttpClient& direct, SecureStorageService& storage,
                                     Clock& clock, RandomSource& random)
    : m_builtInDocument(std::move(builtInDocument))
    , m_airportId(std::move(airportId))
    , m_storedName{QStringLiteral("api_transport_") + m_airportId}
    , m_core(core)
    , m_lookUp(std::move(lookUp))
    , m_direct(direct)
    , m_storage(storage)
    , m_clock(clock)
    , m_random(random) {}

// --- The document ---

Task<> ApiRealityService::loadTransportDocument() {
    // Without a core there was no document: it may be there by now.
    if (!m_loading || (m_loading->isFinished() && !m_current))
        m_loading = load();
    return *m_loading;
}

// A document that cannot be read is as good as none.
Task<> ApiRealityService::load() {
    try {
        const Json builtIn =
            parseJsonOrThrow(decodeBase64(m_builtInDocument.toLatin1()).value_or(QByteArray()));
        const std::optional<QString> key = textOf(member(builtIn, "public_key"));
        m_trustedKey = decodeBase64(key.value_or(QString()).toLatin1()).value_or(QByteArray());
        if (m_trustedKey.size() != 32)
            co_return;
        if (const Json* const document = member(builtIn, "document"))
            co_await acceptSignedDocument(*document, false);
        if (m_current)
            m_knownOrigins = m_current->origins;
        if (const std::optional<QString> stored = co_await m_storage.read(m_storedName))
            co_await acceptSignedDocument(parseJsonOrThrow(stored->toUtf8()), false);
    } catch (const Error&) {
    }
}

// Whether the document is from the service and at least as new as the present one. Fails for a payload that
// is not understood.
Task<bool> ApiRealityService::acceptSignedDocument(Json signedDocument, bool isFromNetwork) {
    const std::optional<QString> payload = textOf(member(signedDocument, "payload"));
    const std::optional<QString> signature = textOf(member(signedDocument, "signature"));
    if (m_trustedKey.isEmpty() || !payload || !signature || signature->size() > longestSignature)
        co_return false;
    const std::optional<QByteArray> signatureBytes = decodeBase64(signature->toLatin1());
    if (!signatureBytes)
        co_return false;
    const bool isGenuine = co_await m_core.verify({{"key", bytesAsNumbers(m_trustedKey)},
                                                   {"payload", *payload},
                                                   {"signature", bytesAsNumbers(*signatureBytes)}});
    if (!isGenuine)
        co_return false;

    const auto document =
        std::make_shared<const ApiTransportDocument>(ApiTransportDocument::parse(*payload, m_airportId));
    if (isFromNetwork && !document->isInForce(m_clock.now()))
        co_return false;
    if (m_current && (document->revision < m_current->revision ||
                      (document->revision == m_current->revision && *payload != m_currentPayload)))
        co_return false;
    if (isFromNetwork) {
        const Task<> writing = m_storage.write(m_storedName, jsonText(signedDocument));
        writing.ignoreFailure(); // a full disk must not close the way
        co_await writing.end();
    }

    const bool isNew = *payload != m_currentPayload;
    m_currentPayload = *payload;
    m_current = document;
    if (!document->entries.isEmpty())
        m_routingDocument = document;
    if (isNew)
        m_changeCounter.set(m_changeCounter.value() + 1);
    co_return true;
}

Task<QStringList> ApiRealityService::entryAddresses(std::chrono::milliseconds limit) {
    if (limit <= 0ms || !co_await waitAtMost(m_clock, loadTransportDocument(), limit))
        throw TimeoutError(QStringLiteral("API entry metadata"));
    QStringList addresses;
    if (m_current && m_current->isEnabled && m_current->isForThisSystem())
        for (const ApiTransportDocument::Entry& entry : m_current->entries)
            addresses += entry.address;
    addresses.removeDuplicates();
    co_return addresses;
}

// --- Newer documents ---

void ApiRealityService::refreshIfDue() {
    if ((!m_refreshing || m_refreshing->isFinished()) && m_clock.steady() >= m_nextRefresh)
        m_refreshing = refreshTransportDocument();
}

void ApiRealityService::noteNetworkChange() {
    if (std::exchange(m_refreshFailures, 0) > 0)
        m_nextRefresh = 0ns;
}

Task<> ApiRealityService::refreshTransportDocument() {
    QStringList origins = m_current->origins + m_knownOrigins;
    origins.removeDuplicates();
    bool isAccepted = false;
    for (const QString& origin : origins)
        if ((isAccepted = co_await fetchFrom(origin)))
            break;

    if (isAccepted) {
        m_refreshFailures = 0;
        const std::chrono::seconds inForce(m_current->expiresAt - unixSeconds(m_clock.now()));
        m_nextRefresh = m_clock.steady() + std::clamp<std::chrono::seconds>(inForce, 30s, 6h);
        co_return;
    }
    // Not all clients at the same moment
    const std::chrono::seconds pause = 30s * (1 << std::min(m_refreshFailures, 3));
    const std::chrono::seconds more(m_random.below(std::uint64_t(pause.count()) / 2 + 1));
    m_refreshFailures = std::min(m_refreshFailures + 1, 4);
    m_nextRefresh = m_clock.steady() + std::min(pause + more, std::chrono::seconds(300s));
}

// Asks through the core first, and else directly.
Task<bool> ApiRealityService::fetchFrom(QString origin) {
    HttpRequest request = HttpRequest::get(QUrl(origin + apiFolder + QStringLiteral("transport-config/") +
                                                QString::fromLatin1(QUrl::toPercentEncoding(m_airportId)) +
                                                QStringLiteral(".json")),
                                           {{QStringLiteral("X-Airport-ID"), m_airportId}});
    request.timeLimit = 8s;
    request.largestAnswer = largestDocument;
    for (const bool isThroughCore : {true, false}) {
        try {
            std::optional<HttpResponse> response;
            if (!isThroughCore)
                response = co_await m_direct.send(request);
            else if (const RequestDeadline deadline(m_clock, request.timeLimit); m_routingDocument)
                response = co_await carry(request, m_routingDocument, deadline, deadline, largestDocument);
            if (response && response->status == 200 && response->body.size() <= largestDocument &&
                co_await acceptSignedDocument(parseJsonOrThrow(response->body), true))
                co_return true;
        } catch (const Error&) {
            // The next way may lead there.
        }
    }
    co_return false;
}

// --- Requests ---

bool ApiRealityService::isOfThisAirport(const HttpRequest& request) const {
    return std::ranges::all_of(request.headers, [this](const auto& header) {
        return header.first.compare(u"x-airport-id", Qt::CaseInsensitive) != 0 ||
               header.second == m_airportId;
    });
}

Task<std::optional<HttpResponse>> ApiRealityService::requestViaCore(HttpRequest request,
                                                                    std::chrono::milliseconds routeLimit) {
    const RequestDeadline total(m_clock, request.timeLimit);
    const RequestDeadline own = total.within(routeLimit);
    if (!co_await waitAtMost(m_clock, loadTransportDocument(), own.leftForTimer()) || !m_current)
        co_return std::nullopt;
    const QString origin = originOf(request.url);
    if (!isOfThisAirport(request) || !request.url.path().startsWith(apiFolder))
        co_return std::nullopt;
    if (m_current->origins.contains(origin) || m_knownOrigins.contains(origin)) {
        refreshIfDue();
        if (!m_current->isInForce(m_clock.now()) && m_refreshing &&
            !co_await waitAtMost(m_clock, *m_refreshing, own.leftForTimer()))
            co_return std::nullopt;
    }
    if (!m_current->isEnabled || !m_current->isInForce(m_clock.now()))
        co_return std::nullopt;
    co_return co_await carry(std::move(request), m_current, total, own, largestAnswer);
}

// Tries one entry of the document after the other.
Task<std::optional<HttpResponse>> ApiRealityService::carry(HttpRequest request, Document document,
                                                           RequestDeadline total, RequestDeadline own,
                                                           qsizetype largestAnswer) {
    const QUrl& url = request.url;
    if (!document->isForThisSystem() || !document->origins.contains(originOf(url)) ||
        !url.userInfo().isEmpty() || url.hasFragment())
        co_return std::nullopt;
    const auto milliseconds = [](std::chrono::nanoseconds time) {
        return std::chrono::floor<std::chrono::milliseconds>(time);
    };
    const auto deadline = m_clock.now() + milliseconds(total.left());
    Json headers = Json::object();
    for (const auto& [name, value] : request.headers)
        headers[key(name)] = value;
    QString path = url.path(QUrl::FullyEncoded);
    if (url.hasQuery())
        path += u'?' + url.query(QUrl::FullyEncoded);

    qsizetype untried = document->entries.size();
    for (const ApiTransportDocument::Entry& entry : document->entries) {
        if (own.hasPassed())
            break;
        const std::chrono::nanoseconds reserve = std::min<std::chrono::nanoseconds>(own.left() / 4, 200ms);
        const RequestDeadline share =
            own.within(std::min<std::chrono::nanoseconds>((own.left() - reserve) / untried--, 5s));
        const QStringList found = co_await m_lookUp(entry.address, share.leftForTimer());
        const std::chrono::milliseconds connectLimit = milliseconds(share.left());
        if (found.isEmpty() || connectLimit < 1ms)
            continue;
        Json addresses = Json::array();
        for (const QString& address : found.first(std::min(found.size(), mostAddresses)))
            addresses.push_back((address.contains(u':') ? QStringLiteral("[%1]:%2") : QStringLiteral("%1:%2"))
                                    .arg(address, QString::number(entry.port)));
        const Task<std::optional<CoreApiTransport::Answer>> sending = m_core.request(
            {{"profile",
              {{"server_name", entry.serverName},
               {"public_key", entry.publicKey},
               {"short_id", entry.shortId},
               {"fingerprint", entry.fingerprint}}},
             {"addresses", addresses},
             {"authority", url.authority(QUrl::FullyEncoded)},
             {"scope", document->scope},
             {"method", request.method},
             {"path", path},
             {"headers", headers},
             {"timeout_ms", std::clamp<std::int64_t>(milliseconds(total.left()).count(), 1, 30'000)},
             {"connect_timeout_ms", connectLimit.count()},
             {"deadline_unix_ms", milliseconds(deadline.time_since_epoch()).count()},
             {"max_response_bytes", largestAnswer}},
            request.body.value_or(QByteArray()));
        std::optional<std::optional<CoreApiTransport::Answer>> answer;
        try {
            answer = co_await waitAtMost(m_clock, sending, total.leftForTimer());
        } catch (const Error&) {
        }
        if (!answer) {
            sending.ignoreFailure();
            throw ApiRealityRequestUncertain();
        }
        if (!*answer)
            break; // the core carries no requests at all
        if ((*answer)->response) {
            (*answer)->response->url = url;
            co_return (*answer)->response;
        }
        if (!(*answer)->wasSurelyNotSent)
            throw ApiRealityRequestUncertain();
    }
    co_return std::nullopt;
}

} // namespace vossik
