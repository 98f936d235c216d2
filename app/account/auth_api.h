// Signing in, up and out, as the screens ask for it.
#pragma once

#include "account/account_actions.h"
#include "identity/account_session.h"
#include "identity/client_identity.h"

namespace vossik {

// What the sign-in screen asks for.
class SignInApi {
public:
    virtual ~SignInApi() = default;

    // These two end with the client signed in, and give the user's data. They fail as ServiceCalls does; the
    // client then has the session that it had before.
    virtual Task<Json> login(QString account, QString password) = 0;
    struct Registration {
        QString email;
        QString password;
        QString emailCode; // these two may be empty
        QString inviteCode;
        QString recaptchaToken; // and this
    };
    virtual Task<Json> registerAccount(Registration registration) = 0;

    virtual Task<> sendVerifyCode(QString email) = 0;
    // The code and the new password may be empty.
    virtual Task<> forgotPassword(QString email, QString emailCode, QString newPassword) = 0;
};

class AuthApi final : public SignInApi {
public:
    AuthApi(AccountActions& actions, ServiceCalls& calls, ClientIdentity& identity, AccountSession& session,
            const SessionGeneration& generation, const AirportConfig& airport, SecureStorageService& storage,
            PreferencesStore& preferences);

    Task<Json> login(QString account, QString password) override;
    Task<Json> registerAccount(Registration registration) override;
    // The same with the token of a quick-login link. Fails with a StateError whose text the user may see.
    Task<Json> tokenLogin(QString token, QString airportId);

    Task<> sendVerifyCode(QString email) override;
    Task<> forgotPassword(QString email, QString emailCode, QString newPassword) override;
    // Lets another computer sign in to the account of this one.
    Task<> confirmDesktopLogin(QString sid, QString airportId);

    // Leaves nothing of the session on this machine, whatever the service says; then fails if it could not be
    // told, and tells it before the next sign-in.
    Task<> logout();
    // The same without the service, and with what older releases stored.
    Task<> clearCredentials();

private:
    Task<Json> signIn(QString action, Json parameters);
    Task<Json> signInNow(QString action, Json parameters, std::uint64_t generation);
    void requireLink(const QString& value, const char* name, const QString& airportId) const;

    AccountActions& m_actions;
    ServiceCalls& m_calls;
    ClientIdentity& m_identity;
    AccountSession& m_session;
    const SessionGeneration& m_generation;
    const AirportConfig& m_airport;
    SecureStorageService& m_storage;
    PreferencesStore& m_preferences;
    Serial m_signIns;
};

} // namespace vossik
