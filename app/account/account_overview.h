// What the account's page tells: the plan with its traffic, the balance, and the devices.
#pragma once

#include "account/core_api.h"
#include "account/device_records.h"
#include "identity/request_scope.h"

namespace vossik {

struct AccountFigures {
    SubscriptionSummary plan;
    double balance = 0; // yuan
    bool canChangePassword = false;

    bool operator==(const AccountFigures&) const = default;
};

class AccountOverview {
public:
    using FetchDevices = std::function<Task<DeviceListResult>()>;

    AccountOverview(AccountSession& session, FetchDevices fetchDevices, const SessionGeneration& generation,
                    const AirportConfig& airport);

    // As last told to the account that is signed in; none before that, or when a figure is no number.
    std::optional<AccountFigures> figures() const;
    const std::optional<DeviceListResult>& devices() const;
    // Told when the service has told either.
    [[nodiscard]] Subscription observe(std::function<void()> observer) const {
        return m_changes.listen([observer = std::move(observer)](std::monostate) { observer(); });
    }

    // Asks for the devices, and for the figures when they are some minutes old. Fails when the service does
    // not tell the figures; devices that cannot be read stay as they were.
    Task<> load();
    Task<> loadDevices();

private:
    AccountSession& m_session;
    const FetchDevices m_fetchDevices;
    const SessionGeneration& m_generation;
    const AirportConfig& m_airport;
    std::optional<DeviceListResult> m_devices;
    std::optional<RequestScope> m_toldTo;
    Stream<std::monostate> m_changes;
    Subscription m_newFigures;
};

} // namespace vossik
