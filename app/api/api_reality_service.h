// Carries requests to the service through the core, where a signed document of the service says how.
#pragma once

#include "api/api_transport_document.h"
#include "api/core_api_transport.h"
#include "api/request_deadline.h"
#include "base/async/notifier.h"
#include "base/random.h"
#include "foundation/http_client.h"
#include "foundation/secure_storage.h"

namespace vossik {

// Knows the document that the client was built with, and keeps newer ones from the service.
class ApiRealityService {
public:
    // Addresses of a host, within the time.
    using LookUpHost = std::function<Task<QStringList>(QString host, std::chrono::milliseconds limit)>;

    // `direct` fetches documents that do not come through the core.
    ApiRealityService(QString builtInDocument, QString airportId, CoreApiTransport& core, LookUpHost lookUp,
                      HttpClient& direct, SecureStorageService& storage, Clock& clock, RandomSource& random);

    // None when the request must go another way. Fails with an ApiRealityRequestUncertain when it may have
    // been sent. What comes before the core's own work takes at most the route's limit.
    Task<std::optional<HttpResponse>> requestViaCore(HttpRequest request,
                                                     std::chrono::milliseconds routeLimit);

    // The servers that requests may go to, for a tunnel to leave out. Fails with a TimeoutError.
    Task<QStringList> entryAddresses(std::chrono::milliseconds limit);
    // A document that could not be fetched is sought again at once.
    void noteNetworkChange();
    // Grows with each new document.
    const Notifier<int>& changeCounter() const { return m_changeCounter; }

private:
    using Document = std::shared_ptr<const ApiTransportDocument>;

    Task<> loadTransportDocument();
    Task<> load();
    Task<bool> acceptSignedDocument(Json signedDocument, bool isFromNetwork);

    void refreshIfDue();
    Task<> refreshTransportDocument();
    Task<bool> fetchFrom(QString origin);

    bool isOfThisAirport(const HttpRequest& request) const;
    Task<std::optional<HttpResponse>> carry(HttpRequest request, Document document, RequestDeadline total,
                                            RequestDeadline own, qsizetype largestAnswer);

    const QString m_builtInDocument;
    const QString m_airportId;
    const StoredName m_storedName;
    CoreApiTransport& m_core;
    const LookUpHost m_lookUp;
    HttpClient& m_direct;
    SecureStorageService& m_storage;
    Clock& m_clock;
    RandomSource& m_random;

    QByteArray m_trustedKey;
    Document m_current;
    QString m_currentPayload;
    Document m_routingDocument; // the last one that names a way, for fetching the next
    QStringList m_knownOrigins;
    std::optional<Task<>> m_loading;
    std::optional<Task<>> m_refreshing;
    std::chrono::nanoseconds m_nextRefresh{};
    int m_refreshFailures = 0;
    Notifier<int> m_changeCounter;
};

} // namespace vossik
