// Brings the service's policy bundles to the core: asks for what is new, has the core take it, and only then
// counts it as known.
#pragma once

#include "base/random.h"
#include "bundles/kill_switch_authority.h"
#include "foundation/account_bound.h"
#include "foundation/service_calls.h"

namespace vossik {

class BundleFetcher final : public AccountBound {
public:
    struct Services {
        AccountBoundList& accountBound;
        ServiceCalls& calls;
        CoreBundles& core;
        BundleRuntimeService& runtime;
        PreferencesStore& preferences;
        Clock& clock;
        RandomSource& random;
        QString supportFolder;
        QString buildChannel; // "direct"
        LogLine log;
    };
    explicit BundleFetcher(Services services);

    // For the account that is signed in, named by its hash. When this has ended, a kill switch that stopped
    // the account earlier holds again. Nothing is asked of the service yet.
    Task<> enterAccount(QString accountHash, QString airportId);
    // An engaged kill switch waits for the account's return.
    Task<> leaveAccount() override;

    // Asks the service now, and every five minutes from here on; after failures less often. Does nothing
    // while nobody is signed in, or when the core takes no bundles. Callers side by side share one question.
    Task<> tickNow();
    // The network is back: the next question may be an hour away after failures.
    void retryNow();
    // Before each connect: gives the core what it may have lost. False when the client may not connect.
    Task<bool> replayConfirmed();

    // What the core takes: "flow_persona". None when it takes no bundles.
    std::optional<QStringList> supportedPayloadKinds() const;

private:
    struct Batch;

    bool start();
    BundleCursors cursors() const;
    Task<> run(std::optional<Task<>> previous);
    Task<> tick();
    void retryLater(const QString& error);
    Json request(const BundleCursors& since) const;
    QString resolveBuildChannel() const;
    std::optional<Json> runtimeCapabilityForServer() const;
    Task<std::optional<Batch>> loadAndActivate(Batch batch);
    // Gives why it did not work, or nothing.
    Task<QString> activate(QString bundleId);
    Task<> keep(Batch batch);
    bool mayLackSwitch(const Batch& batch) const;
    Task<> replay(Json envelope);
    // Tells the log when the account is no longer the one of then.
    bool isSuperseded(std::uint64_t generation, const char* line) const;
    void log(const QString& line) const { m_services.log(QStringLiteral("[BundleFetcher] ") + line); }

    const Services m_services;
    BundleAccount m_account;
    KillSwitchAuthority m_authority;

    bool m_isRunning = false;
    std::optional<Task<>> m_tick;
    std::uint64_t m_tickGeneration = 0;
    int m_consecutiveFailures = 0;
    struct {
        int attempts = 0;
        int successes = 0;
        int failures = 0;
        int staged = 0;
        int activations = 0;
    } m_counts;
    Timer m_timer;
};

} // namespace vossik
