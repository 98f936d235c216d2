#include "account/core_api.h"

#include "base/async/clock.h"
#include "base/text.h"
#include "foundation/failures.h"

namespace vossik {

namespace {

std::int64_t numberIn(const Json& user, std::initializer_list<std::string_view> names) {
    const Json* value = firstMember(user, names);
    if (!value)
        return 0;
    const QString text = trimmed(textOf(value).value_or(QStringLiteral("0")));
    std::optional<std::int64_t> number = asInt(value);
    if (const std::optional<double> real = parseReal(text); !number && (real || text.isEmpty())) {
        const Json whole = real.value_or(0);
        number = asInt(&whole).value_or(0); // as for a number that is too large
    }
    if (!number)
        throw TypeError(QStringLiteral("\"%1\" is no number").arg(QString::fromUtf8(names.begin()->data())));
    return *number;
}

} // namespace

SubscriptionSummary SubscriptionSummary::fromUserInfo(const Json& user) {
    return {.planId = numberIn(user, {"plan_id"}),
            .expiresAt = numberIn(user, {"expires", "expired_at"}),
            .upload = numberIn(user, {"upload", "u"}),
            .download = numberIn(user, {"download", "d"}),
            .total = numberIn(user, {"total", "transfer_enable"}),
            .email = asText(member(user, "email")).value_or(QString()),
            .planName = asText(firstMember(user, {"plan", "plan_name"}))};
}

bool SubscriptionSummary::isUnexpired(std::chrono::system_clock::time_point now) const {
    return expiresAt < 1 || unixSeconds(now) < expiresAt;
}

std::optional<std::int64_t> entitlementGenerationOf(const Json& subscription) {
    const std::optional<std::int64_t> generation = intOf(member(subscription, "entitlement_generation"));
    return generation && *generation >= 0 ? generation : std::nullopt;
}

TolvV2CoreApi::TolvV2CoreApi(ServiceCalls& calls, AccountSession& session,
                             std::function<void()> refreshEntryPool, LogLine log)
    : m_calls(calls)
    , m_session(session)
    , m_refreshEntryPool(std::move(refreshEntryPool))
    , m_log(std::move(log)) {}

Task<Json> TolvV2CoreApi::userSubscription(bool isForced) {
    const std::uint64_t generation = m_session.currentGeneration();
    const bool isKnown = m_subscription && m_subscription->generation == generation;
    if (isKnown && !isForced) {
        try {
            co_return co_await m_subscription->task;
        } catch (const std::exception&) {
            // Its failure was told to those who began it; now it is asked anew.
        }
    }
    if (generation != m_session.currentGeneration())
        throw SessionGenerationChanged();
    m_subscription = Read{generation, fetchUserSub(generation)};
    co_return co_await m_subscription->task;
}

Task<Json> TolvV2CoreApi::fetchUserSub(std::uint64_t generation) {
    Json data = co_await m_calls.request(QStringLiteral("user.sub"));
    if (generation != m_session.currentGeneration())
        throw SessionGenerationChanged();
    m_known = data;
    m_knownGeneration = generation;
    m_refreshEntryPool();
    co_return data;
}

Json TolvV2CoreApi::knownSubscription() const {
    return m_knownGeneration == m_session.currentGeneration() ? m_known : Json();
}

Task<SubscriptionSummary> TolvV2CoreApi::loadSubscriptionSummary() {
    const Json* cached = m_session.cachedUserInfo();
    const Json user = cached ? *cached : co_await m_session.userInfo();
    SubscriptionSummary summary = SubscriptionSummary::fromUserInfo(user);
    try {
        summary.entitlementGeneration = entitlementGenerationOf(co_await userSubscription());
    } catch (const std::exception&) {
        m_log(QStringLiteral("[TolvV2CoreApi] Optional subscription metadata fetch failed: ") +
              errorText(std::current_exception()));
    }
    co_return summary;
}

} // namespace vossik
