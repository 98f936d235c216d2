// What the service tells about the account's plan, for the screens that show it and the watch that compares
// it.
#pragma once

#include "identity/account_session.h"

namespace vossik {

struct SubscriptionSummary {
    std::int64_t planId = 0;
    std::int64_t expiresAt = 0; // Unix seconds; below 1 for never
    std::int64_t upload = 0;    // these three in bytes
    std::int64_t download = 0;
    std::int64_t total = 0;
    QString email;
    std::optional<QString> planName;
    std::optional<std::int64_t> entitlementGeneration;

    // Of the plan and its traffic, as the user's data tell them. Fails with a TypeError when a number is
    // none.
    static SubscriptionSummary fromUserInfo(const Json& user);
    bool isUnexpired(std::chrono::system_clock::time_point now) const;
    bool operator==(const SubscriptionSummary&) const = default;
};

class TolvV2CoreApi {
public:
    // `refreshEntryPool` is told each time the subscription was read; nobody waits for it.
    TolvV2CoreApi(ServiceCalls& calls, AccountSession& session, std::function<void()> refreshEntryPool,
                  LogLine log);

    // Fails as ServiceCalls does when the user's data cannot be had; a subscription that cannot be read only
    // leaves its generation out.
    Task<SubscriptionSummary> loadSubscriptionSummary();
    // The data of "user.sub". One read serves all of a session until `isForced` asks for another.
    Task<Json> userSubscription(bool isForced = false);
    // The same as last read for this session; null before that.
    Json knownSubscription() const;

private:
    struct Read {
        std::uint64_t generation;
        Task<Json> task;
    };

    Task<Json> fetchUserSub(std::uint64_t generation);

    ServiceCalls& m_calls;
    AccountSession& m_session;
    const std::function<void()> m_refreshEntryPool;
    const LogLine m_log;
    std::optional<Read> m_subscription;
    Json m_known;
    std::uint64_t m_knownGeneration = 0;
};

// The generation of a subscription, which grows with every change of what the account may do.
std::optional<std::int64_t> entitlementGenerationOf(const Json& subscription);

} // namespace vossik
