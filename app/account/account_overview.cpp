#include "account/account_overview.h"

#include "base/error.h"
#include "base/text.h"

namespace vossik {

AccountOverview::AccountOverview(AccountSession& session, FetchDevices fetchDevices,
                                 const SessionGeneration& generation, const AirportConfig& airport)
    : m_session(session)
    , m_fetchDevices(std::move(fetchDevices))
    , m_generation(generation)
    , m_airport(airport)
    , m_newFigures(session.observeUserInfo([this](const auto&) { m_changes.emit({}); })) {}

std::optional<AccountFigures> AccountOverview::figures() const {
    const Json* user = m_session.cachedUserInfo();
    if (!user)
        return std::nullopt;
    const Json* balance = member(*user, "balance");
    try {
        return AccountFigures{SubscriptionSummary::fromUserInfo(*user),
                              balance ? parseReal(textForm(*balance)).value_or(0) / 100 : 0,
                              boolOf(member(m_session.capabilities(), "change_pwd")).value_or(false)};
    } catch (const TypeError&) {
        return std::nullopt;
    }
}

const std::optional<DeviceListResult>& AccountOverview::devices() const {
    static const std::optional<DeviceListResult> unknown;
    return m_toldTo && m_toldTo->isCurrent() ? m_devices : unknown;
}

Task<> AccountOverview::load() {
    const Task<> devices = loadDevices();
    if (!m_session.isUserInfoFresh() || !figures())
        co_await m_session.userInfo();
    co_await devices;
}

Task<> AccountOverview::loadDevices() {
    const RequestScope scope(m_generation, m_airport);
    DeviceListResult list = co_await m_fetchDevices();
    if (!list.isOk || !scope.isCurrent())
        co_return;
    m_devices = std::move(list);
    m_toldTo = scope;
    m_changes.emit({});
}

} // namespace vossik
