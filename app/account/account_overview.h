// What the account's page tells: the plan with its traffic, the balance, and the devices.
#pragma once

#include "account/core_api.h"
#include "account/device_manager.h"

namespace vossik {

struct AccountFigures {
    SubscriptionSummary plan;
    double balance = 0; // yuan
};

class AccountOverview {
public:
    AccountOverview(AccountSession& session, DeviceManager& devices, const SessionGeneration& generation,
                    const AirportConfig& airport);

    // As last told to the account that is signed in; none before that.
    std::optional<AccountFigures> figures() const;
    const std::optional<DeviceList>& devices() const;

    // Asks for the devices, and for the figures when they are some minutes old. Fails when the service does
    // not tell the figures; devices that cannot be read stay as they were.
    Task<> load();
    Task<> loadDevices();

private:
    AccountSession& m_session;
    DeviceManager& m_manager;
    const SessionGeneration& m_generation;
    const AirportConfig& m_airport;
    std::optional<DeviceList> m_devices;
    std::optional<RequestScope> m_toldTo;
};

} // namespace vossik
