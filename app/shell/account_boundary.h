// The end of an account on this machine: first its tunnel goes, then all that belongs to it.
#pragma once

#include "account/session_verification.h"
#include "tunnel/connection_epoch.h"

namespace vossik {

struct ClientServices;

class AccountBoundary final : public AccountTeardown {
public:
    explicit AccountBoundary(ClientServices& services)
        : m_services(services) {}

    bool isRunning() const override { return m_isRunning; }
    // What `clear` fails with reaches the caller.
    Task<TeardownResult> runTeardownTransaction(std::function<Task<>()> clear) override;
    // Takes one step after the other, also when the one before has failed.
    Task<> accountBoundaryTeardown(QString reason) override;
    // The same for a user who wants it. Otherwise he finds what he has used when he signs in again.
    // Tells whether the disk no longer has his session.
    Task<> signOut(std::shared_ptr<bool> isForgotten);

    // The same end of the connection for an account that stays signed in.
    Task<TeardownResult> disconnect();

private:
    Task<bool> forgetAccount(QString reason);
    // False when it failed.
    Task<bool> step(std::function<Task<>()> function, const char* failureText);
    Task<> leaveReports(QString reason);

    ClientServices& m_services;
    bool m_isRunning = false;
};

} // namespace vossik
