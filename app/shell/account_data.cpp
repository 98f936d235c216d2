/*
 * Loads the account's subscription and plan names, keeps them in one ShownAccount and emits it
 * after each change. preloadUserData shares one run among its callers, and refreshNow follows it
 * with a reload of the nodes. Each load carries the RequestScope it began with, so an answer for
 * an account that was left is dropped. Failed loads are logged, and loadUsage hands the
 * subscription's failure to its caller.
 */
#include "shell/account_data.h"

#include "foundation/failures.h"
#include "foundation/redaction.h"

namespace vossik {

using namespace std::chrono_literals;

UserUsageSummary ShownAccount::usage() const {
    if (!subscription)
        return {};
    return summaryOf({.planId = subscription->planId,
                      .planName = subscription->planName.value_or(QString()),
                      .allowanceBytes = double(subscription->total),
                      .uploadedBytes = double(subscription->upload),
                      .downloadedBytes = double(subscription->download),
                      .expiresAt = subscription->expiresAt},
                     planNames);
}

AccountData::AccountData(Services services)
    : m_services(std::move(services)) {}

// A planId or expiresAt of 0 never counts as expired, whatever the clock says.
bool AccountData::isPlanExpired() const {
    const auto& subscription = m_shown.subscription;
    return subscription && subscription->planId > 0 && subscription->expiresAt > 0 &&
           !subscription->isUnexpired(m_services.clock.now());
}

void AccountData::clear() {
    m_shown = {};
    m_arePlansLoaded = false;
    // Without this the next account's first return could fall within the 45 s of the one before.
    m_returnedAt.reset();
    m_changes.emit(m_shown);
}

Task<UserUsageSummary> AccountData::loadUsage() {
    // Taken before the wait, so that ensureCurrent notices a change of account during the load.
    const RequestScope scope = this->scope();
    if (!m_shown.subscription)
        co_await preloadUserData();
    scope.ensureCurrent();
    if (!m_shown.subscription) {
        if (!m_failure)
            throw RequestScopeChanged(); // whoever was signed in has left
        // loadSubscription caught this failure and kept it, since preloadUserData itself does not
        // pass it on.
        std::rethrow_exception(m_failure);
    }
    co_return m_shown.usage();
}

Task<> AccountData::preloadUserData() {
    // Otherwise the new account would join the run of the old one, whose answers are dropped.
    if (m_loadingFor && !m_loadingFor->isCurrent())
        m_loading.forget(); // nobody wants what it brings
    return m_loading.run([this] {
        m_loadingFor = scope();
        return loadNow(*m_loadingFor);
    });
}

Task<> AccountData::loadNow(RequestScope scope) {
    const Task<> subscription = loadSubscription(scope);
    const Task<> plans = loadPlans(scope);
    co_await subscription;
    co_await plans;
    if (scope.isCurrent())
        log(QStringLiteral("User data loading finished"));
}

Task<> AccountData::loadSubscription(RequestScope scope) {
    try {
        SubscriptionSummary subscription = co_await m_services.fetchSubscription();
        if (!scope.isCurrent())
            co_return;
        m_shown.subscription = std::move(subscription);
        m_changes.emit(m_shown);
    } catch (const std::exception&) {
        // Kept only for the current scope, or loadUsage could report the failure of an account
        // that was left.
        if (scope.isCurrent())
            m_failure = std::current_exception();
        log(QStringLiteral("Failed to load user info: ") + redactSensitiveText(std::current_exception()));
    }
}

Task<> AccountData::loadPlans(RequestScope scope) {
    // The names are loaded once and stay until clear(); a failed load leaves the flag false, so
    // the next run tries again.
    if (m_arePlansLoaded)
        co_return;
    try {
        const Json answer = co_await m_services.fetchPlans();
        if (!scope.isCurrent())
            co_return;
        m_shown.planNames.clear();
        if (const Json* plans = member(answer, "items"); plans && plans->is_array())
            for (const Json& plan : *plans)
                m_shown.planNames[asInt(member(plan, "id")).value_or(0)] =
                    asText(member(plan, "name")).value_or(QString());
        m_arePlansLoaded = true;
        m_changes.emit(m_shown);
    } catch (const std::exception&) {
        log(QStringLiteral("Failed to load plans: ") + redactSensitiveText(std::current_exception()));
    }
}

Task<> AccountData::refreshNow() {
    m_isRefreshing = true;
    const RequestScope scope = this->scope();
    co_await preloadUserData();
    // The account may have changed during the load, and then the nodes are not reloaded on its
    // behalf.
    if (scope.isCurrent())
        co_await m_services.reloadNodes();
    m_isRefreshing = false;
}

void AccountData::repeatRefresh() {
    if (m_isRefreshing)
        refresh().detach();
}

void AccountData::refreshOnReturn() {
    const auto now = m_services.clock.steady();
    // With a return at 100 s, one at 130 s does nothing and one at 145 s refreshes again. A return
    // during a refresh does not move the mark.
    if (m_isRefreshing || (m_returnedAt && now - *m_returnedAt < 45s))
        return;
    m_returnedAt = now;
    refresh().detach();
}

} // namespace vossik
