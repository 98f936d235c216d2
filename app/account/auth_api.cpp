#include "account/auth_api.h"

#include "base/text.h"
#include "foundation/failures.h"
#include "identity/account_identifier.h"

namespace vossik {

namespace {

void putIfGiven(Json& parameters, const char* name, const QString& value) {
    if (!value.isEmpty())
        parameters[name] = value;
}

} // namespace

AuthApi::AuthApi(AccountActions& actions, ServiceCalls& calls, ClientIdentity& identity,
                 AccountSession& session, const SessionGeneration& generation, const AirportConfig& airport,
                 SecureStorageService& storage, PreferencesStore& preferences)
    : m_actions(actions)
    , m_calls(calls)
    , m_identity(identity)
    , m_session(session)
    , m_generation(generation)
    , m_airport(airport)
    , m_storage(storage)
    , m_preferences(preferences) {}

Task<Json> AuthApi::login(QString account, QString password) {
    return signIn(QStringLiteral("auth.login"), {{"e", account}, {"k", password}});
}

Task<Json> AuthApi::registerAccount(Registration registration) {
    Json parameters = {{"e", registration.email}, {"k", registration.password}};
    putIfGiven(parameters, "ic", registration.inviteCode);
    putIfGiven(parameters, "ec", registration.emailCode);
    putIfGiven(parameters, "recaptcha_data", registration.recaptchaToken);
    return signIn(QStringLiteral("auth.register"), std::move(parameters));
}

Task<Json> AuthApi::tokenLogin(QString token, QString airportId) {
    requireLink(token, "token", airportId);
    const Json parameters = {{"token", token}};
    co_return co_await m_identity.withQrToken(
        token, [&] { return signIn(QStringLiteral("auth.token_login"), parameters); });
}

Task<Json> AuthApi::signIn(QString action, Json parameters) {
    // Of two at once the first stands: the next one finds that before it stores anything.
    return m_signIns.add([=, this, generation = m_session.currentGeneration()] {
        return signInNow(action, parameters, generation);
    });
}

Task<Json> AuthApi::signInNow(QString action, Json parameters, std::uint64_t generation) {
    if (generation != m_session.currentGeneration())
        throw SessionGenerationChanged();
    co_await m_identity.clearTheWay();
    const Json data = co_await m_actions.runIdentityAction(action, parameters, generation);
    const Json user = data.at("u");
    if (generation != m_session.currentGeneration())
        throw SessionGenerationChanged();
    m_session.adoptAccount(accountIdOf(user), m_session.resetSessionGeneration());
    if (const Json* flags = member(data, "caps"); flags && flags->is_object())
        m_session.setCapabilities(*flags);
    co_return user;
}

Task<> AuthApi::sendVerifyCode(QString email) {
    co_await m_identity.clearTheWay();
    co_await m_calls.request(QStringLiteral("auth.send_verify"), {{"e", email}});
}

Task<> AuthApi::forgotPassword(QString email, QString emailCode, QString newPassword) {
    Json parameters = {{"e", email}};
    putIfGiven(parameters, "ec", emailCode);
    putIfGiven(parameters, "k", newPassword);
    co_await m_identity.clearTheWay();
    co_await m_calls.request(QStringLiteral("auth.forget"), parameters);
}

Task<> AuthApi::confirmDesktopLogin(QString sid, QString airportId) {
    requireLink(sid, "sid", airportId);
    co_await m_calls.request(QStringLiteral("auth.confirm_desktop"), {{"sid", sid}});
}

void AuthApi::requireLink(const QString& value, const char* name, const QString& airportId) const {
    if (value.isEmpty())
        throw ArgumentError(QLatin1StringView(name) + QStringLiteral(" is required"));
    if (airportId.isEmpty())
        throw ArgumentError(QStringLiteral("airportId is required"));
    if (airportId != m_airport.effectiveAirportId())
        throw StateError(QStringLiteral("当前登录机场与二维码不匹配"));
}

Task<> AuthApi::logout() {
    const std::uint64_t generation = m_session.resetSessionGeneration();
    const std::exception_ptr failure =
        co_await m_actions.runIdentityAction(QStringLiteral("auth.logout"), Json::object(), generation)
            .failure();
    // Somebody may have signed in meanwhile.
    if (generation == m_session.currentGeneration())
        co_await clearCredentials();
    if (failure)
        std::rethrow_exception(failure);
}

Task<> AuthApi::clearCredentials() {
    co_await m_identity.commitSignOut(RequestScope(m_generation, m_airport));
    for (const StoredName& name :
         {storedNames::authApiToken, storedNames::authApiAuthData, storedNames::authPanelCookie,
          storedNames::authV2SessionToken, storedNames::refreshCredential}) {
        co_await m_storage.remove(name);
        co_await m_preferences.remove(name.text);
    }
    for (const char* name : {"api_token", "api_auth_data", "panel_cookie", "v2_session_token"}) {
        const QString entry = QString::fromLatin1(name);
        co_await m_preferences.remove(entry);
        co_await m_preferences.remove(QStringLiteral("secure_") + entry);
    }
    co_await m_session.forgetValidation();
}

} // namespace vossik
