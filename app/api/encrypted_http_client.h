// Sends sealed requests to the service and gives its opened answers.
#pragma once

#include "api/key_manager.h"
#include "api/provider_selection.h"
#include "base/async/notifier.h"
#include "foundation/failover_summary.h"
#include "foundation/http_client.h"
#include "identity/sealed_query.h"

namespace vossik {

// Learns how one request fares at the addresses that it tries. This one does not care.
class AddressReports {
public:
    virtual ~AddressReports() = default;
    virtual void failed(const QString&) {}
    virtual void answered(const QString&) {} // in the form of the service
    // The service itself has sealed the answer and done what was asked.
    virtual void accepted(const QString&, const Json& /*request*/) {}
};

class EncryptedHttpClient final : public SealedQuery {
public:
    struct Call {
        QString path;
        Json request; // {"v", "a", "p", "s", "t", …}
        RequestScope scope;
        HttpHeaders headers = {}; // besides those that every call has
        // It may go to the next address when one does not answer properly. What did not even leave this
        // machine always may.
        bool isRepeatable = false;
        // None for the present key.
        std::optional<IdentityKey> key = {};
        // The sender looks after the key itself. Else the request goes out once more under a new one when the
        // service refuses this one.
        bool isKeyFixed = false;
        ProviderSelection::AnswerCheck check = {}; // gets the opened text before anything of it is used
        // An answer for which the sender has a remedy of his own: no other address is tried.
        ProviderSelection::FallbackCheck isExpected = {};
    };

    struct Services {
        HttpClient& http;
        KeyManager& keys;
        const AirportConfig& airport;
        const SessionGeneration& session;
        std::function<Task<QString>()> deviceId;
        std::function<QStringList()> candidateBaseUrls; // of the present airport, the best first
        std::function<HttpHeaders()> capabilityHeaders;
        Clock& clock;
        RandomSource& random;
        LogLine log;
        // Also for services that do not speak the new contract yet.
        bool isLegacy = false;
        std::function<std::shared_ptr<AddressReports>(const RequestScope&)> reports =
            [](const RequestScope&) { return std::make_shared<AddressReports>(); };
    };

    explicit EncryptedHttpClient(Services services);

    // With version, action and parameters, and room for the other members.
    static Json requestFor(const QString& action, Json parameters);
    // What the answer to a change tells, an object. Where there is nothing to tell, some services write an
    // empty list or leave it out.
    static Json dataOf(const Json& answer);

    // The whole answer, an object whose "c" is 0. Fails with an EncryptedHttpException when the service
    // refuses or its answer is not genuine, and with what HttpClient::send() lists. Failures carry the
    // request's trace identifier.
    Task<Json> query(Call call);
    Task<Json> query(QString path, Json request, KeyServer::Headers headers, IdentityKey key) override;

    // Kept for a minute.
    std::optional<FailoverSummary> lastFailoverSummary() const;
    // Tells the version of the service's entries that each answer brings.
    [[nodiscard]] Subscription listenForEntryPoolVersion(std::function<void(const QString&)> listener) {
        return m_entryPoolVersions.listen(std::move(listener));
    }

private:
    struct Answer {
        QString baseUrl;
        HttpResponse response;
        Json body;                  // an empty object when it is none
        QStringList refusedBy = {}; // the addresses that have refused the request before
        Json keyRefusal = {};       // of one of them, which counts when nobody can open this answer
    };

    // All steps of a query share its call.
    struct Query : Call {
        std::shared_ptr<AddressReports> reports;
    };
    using SharedCall = std::shared_ptr<const Query>;

    Task<Json> queryUnder(SharedCall call, IdentityKey key);
    Task<Answer> postJsonWithMiddlewareFailover(SharedCall call, IdentityKey key, HttpHeaders headers);
    Task<Answer> postTo(QString baseUrl, SharedCall call, IdentityKey key, HttpHeaders headers);
    Task<HttpResponse> sealAndSend(QUrl url, SharedCall call, IdentityKey key, HttpHeaders headers,
                                   std::chrono::milliseconds limit, bool isDirect);
    Task<HttpHeaders> headersOf(SharedCall call, QString keyId);
    Task<Json> open(Json envelope, QByteArray key, ProviderSelection::AnswerCheck check, bool isBig);
    void noteEntryPoolVersion(const HttpResponse& response);
    void log(const QString& line) const { m_services.log(QStringLiteral("[EncryptedHttp] ") + line); }

    const Services m_services;
    std::optional<FailoverSummary> m_lastFailover;
    // By action: who refused it last or gave no proper answer, where it did not go to another address by
    // itself. Who tries again gets there.
    std::map<QString, QStringList> m_refusals;
    Stream<QString> m_entryPoolVersions;
};

// Whether a refusal with this code asks for a new key.
bool refusesKey(std::int64_t code);
// Whether the service no longer takes the operation, so that the next attempt must be a new one.
bool isUsedUp(std::int64_t code);

// No connection, or none that lasted: another address may fare better.
bool isNetworkFailure(const std::exception_ptr& failure);
bool isDnsFailure(const std::exception_ptr& failure);

} // namespace vossik
