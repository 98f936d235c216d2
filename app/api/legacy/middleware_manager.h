// The gateways through which the client reaches a service that does not speak the new contract yet: which
// there are, how they fare, and to which of them requests go first.
#pragma once

#include "api/encrypted_http_client.h"
#include "api/legacy/middleware_node.h"
#include "foundation/secure_storage.h"

namespace vossik {

// A signed-in session stays with the gateway that served it, until this one fails.
class MiddlewareManager {
public:
    struct Services {
        HttpClient& http;
        SecureStorageService& storage;
        const AirportConfig& airport;
        std::function<QString()> defaultUrl;                        // that the client was built with
        std::function<Task<Json>(Json parameters)> askForAddresses; // "mw.addresses"
        // Whether the service alone can have answered: nobody on the way has its key.
        std::function<bool()> isKeyPrivate;
        Clock& clock;
        LogLine log;
    };
    explicit MiddlewareManager(Services services);

    // Ends with the gateways that are known from earlier; the network is asked afterwards.
    Task<> init();

    // At most 16
    const std::vector<MiddlewareNode>& nodes() const { return m_nodes; }
    // The one that requests go to first.
    QString currentUrl() const;
    // Told each time when there are others.
    [[nodiscard]] Subscription observe(std::function<void(int)> observer) const {
        return m_listRevision.observe(std::move(observer));
    }

    // Gives it, also when it was there before; none when it is refused.
    MiddlewareNode* addNode(const QString& address);
    // Forgets the gateways of the former airport.
    void setAirport(const QString& airportId);
    Task<> refreshAddresses();
    // Does nothing when all is well and the check is only made to be sure.
    Task<> checkLatencies(bool isOnlyWhenNeeded);

    // --- What requests tell ---

    // Of which session at which airport a request is, and what it has seen of the session's gateway. A report
    // that is out of date changes nothing.
    struct Sender {
        QString airportId;
        std::uint64_t session = 0;
        std::uint64_t epoch = 0;
    };
    Sender senderOf(const RequestScope& scope);
    void reportSuccess(const QString& url, const QString& airportId);
    // Of a request that the service granted: to a session that it knows, or to somebody who signs in with it.
    enum class Grant { none, session, signIn };
    void reportValidatedSuccess(const QString& url, const Sender& sender, Grant grant);
    // Gives the sender as his next report must name him.
    Sender reportFailure(const QString& url, Sender sender);

private:
    struct Affinity {
        QString url; // empty from when it failed until another one has served the session
        QString airportId;
        std::uint64_t session;
    };
    struct Check;

    Task<> startNetwork();
    Task<> loadCache();
    void readCache(const Json& record);
    void readRow(const Json& row);
    Task<> persist();
    Task<> probe(QString url, std::shared_ptr<Check> check);
    bool needsHealthCheck();
    void selectNode(const QString& excludedUrl = {});
    void clearAffinity();
    MiddlewareNode* markSuccess(const QString& url);
    MiddlewareNode* find(const QString& url);
    bool isOfOtherAirport(const QString& airportId, const char* report) const;
    bool isOfAffinity(const Sender& sender) const;
    void bind(const QString& url, const Sender& sender, const char* line);
    void noteChange() { m_listRevision.set(m_listRevision.value() + 1); }
    void log(const QString& line) const { m_services.log(QStringLiteral("[MiddlewareManager] ") + line); }

    const Services m_services;
    bool m_isInitialized = false;
    std::vector<MiddlewareNode> m_nodes;
    QString m_ownerAirportId; // the airport whose gateways they are; empty before the start
    std::uint64_t m_airportGeneration = 0;
    Notifier<int> m_listRevision{0};
    QString m_currentUrl;
    std::optional<Affinity> m_affinity;
    std::uint64_t m_affinityEpoch = 0; // grows with each change of the affinity, and when its gateway fails
    Timer m_healthChecks;
    Timer m_refreshes;
};

// Tells the manager how one request fares.
class MiddlewareReports final : public AddressReports {
public:
    MiddlewareReports(MiddlewareManager& manager, const RequestScope& scope)
        : m_manager(manager)
        , m_sender(manager.senderOf(scope)) {}

    void failed(const QString& url) override { m_sender = m_manager.reportFailure(url, m_sender); }
    void answered(const QString& url) override { m_manager.reportSuccess(url, m_sender.airportId); }
    void accepted(const QString& url, const Json& request) override;

private:
    MiddlewareManager& m_manager;
    MiddlewareManager::Sender m_sender;
};

} // namespace vossik
