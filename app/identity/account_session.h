// The signed-in account as the rest of the client sees it: who it is, what the service last told about it,
// and when it was last known to be valid.
#pragma once

#include "base/enumeration.h"
#include "foundation/preferences_store.h"
#include "foundation/service_calls.h"
#include "identity/request_scope.h"

namespace vossik {

// Whether the service confirmed the session lately enough to trust it while it cannot be asked.
VOSSIK_ENUMERATION(OfflineTrustState, absent, valid, expired, unreadable);

struct LastValidation {
    OfflineTrustState trust = OfflineTrustState::absent;
    std::chrono::seconds age{}; // where it could be told
};

class AccountSession {
public:
    // `endTwoFactorStep` ends what the service granted to the account that goes.
    AccountSession(SessionGeneration& generation, ServiceCalls& calls, PreferencesStore& preferences,
                   Clock& clock, std::function<void()> endTwoFactorStep);

    std::uint64_t currentGeneration() const { return m_generation.current(); }
    // Forgets the account, in memory alone, and makes everything begun for it out of date. Gives the new
    // generation.
    std::uint64_t resetSessionGeneration();

    // --- Who it is ---

    // Empty while nothing has told it.
    const QString& accountId() const { return m_accountId; }
    // Whose session is stored, whatever the service has told of him since. False when that changes nothing,
    // or when the session has ended.
    bool adoptAccount(QString accountId, std::uint64_t generation);

    // --- What the service tells ---

    // The user's data, an object. All who ask at the same time share one request. Fails as ServiceCalls does,
    // and with a SessionGenerationChanged when the user signs out or in meanwhile.
    Task<Json> userInfo();
    // The same with a request of its own.
    Task<Json> fetchUserInfo(std::uint64_t generation);
    // As last told, for some minutes.
    const Json* cachedUserInfo() const { return kept(userInfoName); }
    // Whether it is so new that nobody has to ask again.
    bool isUserInfoFresh() const;
    // Told the generation of each answer that brought the user's data.
    [[nodiscard]] Subscription observeUserInfo(std::function<void(const std::uint64_t&)> observer) {
        return m_userInfoReceived.listen(std::move(observer));
    }

    // What the airport's panel can do for this account: flags by name.
    const Json& capabilities() const { return m_capabilities; }
    void setCapabilities(Json flags) { m_capabilities = std::move(flags); }
    // The service may tell a part of them alone.
    void addCapabilities(const Json& flags) { m_capabilities.update(flags); }

    // Answers that are kept for this account, until they are older than their limit or the account goes.
    void keep(const QString& name, Json answer, std::chrono::seconds limit);
    const Json* kept(const QString& name) const;

    // --- Since when it is known to be valid ---

    LastValidation readLastValidated() const;
    bool isRecentlyValidated() const { return readLastValidated().trust == OfflineTrustState::valid; }
    // The service has confirmed the session now.
    Task<bool> noteValidation();
    Task<bool> forgetValidation();

private:
    struct Kept {
        Json answer;
        std::chrono::nanoseconds since;
        std::chrono::seconds limit;
    };
    struct Fetch {
        std::uint64_t generation;
        Task<Json> task;
    };

    void sweep();

    static inline const QString userInfoName = QStringLiteral("user.info");

    SessionGeneration& m_generation;
    ServiceCalls& m_calls;
    PreferencesStore& m_preferences;
    Clock& m_clock;
    const std::function<void()> m_endTwoFactorStep;
    QString m_accountId;
    Json m_capabilities = Json::object();
    std::map<QString, Kept> m_kept;
    std::optional<Fetch> m_fetch;
    Stream<std::uint64_t> m_userInfoReceived;
    Timer m_sweeping;
};

// Overwrites all texts in the value and empties it.
void wipe(Json& value);

} // namespace vossik
