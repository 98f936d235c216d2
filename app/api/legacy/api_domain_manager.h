// The domains that the airport's configuration names for its service: how fast each answers, and which one is
// preferred.
#pragma once

#include "base/async/flow.h"
#include "base/async/notifier.h"
#include "foundation/http_client.h"
#include "foundation/secure_storage.h"

namespace vossik {

struct ApiDomainNode {
    QString domain;            // "https://api.example"
    std::int64_t latency = -1; // milliseconds; -1 when it is not known
    bool isHealthy = true;
    std::int64_t failCount = 0;
    std::optional<std::chrono::system_clock::time_point> lastCheck;
    std::optional<std::chrono::system_clock::time_point> lastSuccess; // as older releases stored it
    std::int64_t failuresInARow = 0;
    std::optional<std::chrono::system_clock::time_point> nextProbe; // none: at any time

    // Fails with a TypeError.
    static ApiDomainNode fromJson(const Json& row);
    Json toJson() const;

    bool isUsable() const { return isHealthy && latency > 0; }
};

// A domain that fails is asked less and less often. All steps run one after the other.
class ApiDomainManager {
public:
    ApiDomainManager(HttpClient& http, SecureStorageService& storage, Clock& clock, RandomSource& random,
                     LogLine log);

    // These two do nothing without domains. The first one begins to watch them, and ends when all have
    // answered or failed.
    Task<> initialize(QStringList domains);
    Task<> updateDomains(QStringList domains);

    const std::vector<ApiDomainNode>& nodes() const { return m_nodes; }
    // The preferred one; none before the first answers.
    std::optional<QString> currentDomain() const;
    // Told each time when there are others.
    [[nodiscard]] Subscription observe(std::function<void(int)> observer) const {
        return m_revision.observe(std::move(observer));
    }

    // Nobody is asked while the user does not work with the client: "resumed" alone means that he does.
    void setAppState(const QString& name);

private:
    Task<> load(QStringList domains);
    void applyDomains(const QStringList& domains);
    Task<> probeAll(bool isPeriodic);
    Task<> probeBaseUrl(QString domain);
    void noteFailure(ApiDomainNode& node, const QString& reason);
    void selectBest();
    Task<> saveState();
    void probePeriodically();
    ApiDomainNode* find(const QString& domain);
    void log(const QString& line) const { m_log(QStringLiteral("[ApiDomainManager] ") + line); }

    HttpClient& m_http;
    SecureStorageService& m_storage;
    Clock& m_clock;
    RandomSource& m_random;
    const LogLine m_log;

    std::vector<ApiDomainNode> m_nodes;
    QString m_sticky;
    Notifier<int> m_revision{0};
    bool m_isPeriodicProbeActive = true;
    Serial m_opChain;
    Timer m_firstProbe;
    Timer m_probes;
};

} // namespace vossik
