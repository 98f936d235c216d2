#include "identity/account_session.h"

#include "foundation/failures.h"
#include "identity/account_identifier.h"

#include <openssl/crypto.h>

namespace vossik {

using namespace std::chrono_literals;

namespace {

const QString validatedEntry = QStringLiteral("auth_last_validated_at"); // milliseconds since 1970
constexpr auto trustTime = 72h;
constexpr auto userInfoLimit = 300s;

} // namespace

AccountSession::AccountSession(SessionGeneration& generation, ServiceCalls& calls,
                               PreferencesStore& preferences, Clock& clock,
                               std::function<void()> endTwoFactorStep)
    : m_generation(generation)
    , m_calls(calls)
    , m_preferences(preferences)
    , m_clock(clock)
    , m_endTwoFactorStep(std::move(endTwoFactorStep))
    , m_sweeping(clock.every(600s, [this] { sweep(); })) {}

std::uint64_t AccountSession::resetSessionGeneration() {
    m_endTwoFactorStep();
    m_accountId.clear();
    for (auto& [name, kept] : m_kept)
        wipe(kept.answer);
    m_kept.clear();
    m_capabilities = Json::object();
    // Last, so that those who are told of it find nothing of the former account.
    return m_generation.advance();
}

bool AccountSession::adoptAccount(QString accountId, std::uint64_t generation) {
    if (generation != currentGeneration() || m_accountId == accountId)
        return false;
    m_accountId = std::move(accountId);
    return true;
}

Task<Json> AccountSession::userInfo() {
    const std::uint64_t generation = currentGeneration();
    if (!m_fetch || m_fetch->generation != generation || m_fetch->task.isFinished())
        m_fetch = Fetch{generation, fetchUserInfo(generation)};
    return m_fetch->task;
}

Task<Json> AccountSession::fetchUserInfo(std::uint64_t generation) {
    const Json answer = co_await m_calls.request(QStringLiteral("user.info"));
    if (generation != currentGeneration())
        throw SessionGenerationChanged();
    // In a flat answer "u" is a number, the traffic sent.
    const Json* user = member(answer, "u");
    Json info = user && user->is_object() ? *user : answer;
    if (info.empty())
        co_return info;
    // It may lack the identifier that the sign-in told, and then would name the same account another way.
    if (m_accountId.isEmpty())
        m_accountId = accountIdOf(info);
    keep(userInfoName, info, userInfoLimit);
    co_await noteValidation();
    if (generation != currentGeneration())
        throw SessionGenerationChanged();
    m_userInfoReceived.emit(generation);
    co_return info;
}

void AccountSession::keep(const QString& name, Json answer, std::chrono::seconds limit) {
    m_kept[name] = {std::move(answer), m_clock.steady(), limit};
}

const Json* AccountSession::kept(const QString& name) const {
    const auto found = m_kept.find(name);
    return found == m_kept.end() ? nullptr : &found->second.answer;
}

bool AccountSession::isUserInfoFresh() const {
    const auto found = m_kept.find(userInfoName);
    return found != m_kept.end() && m_clock.steady() - found->second.since <= found->second.limit;
}

void AccountSession::sweep() {
    for (auto entry = m_kept.begin(); entry != m_kept.end();) {
        if (m_clock.steady() - entry->second.since <= entry->second.limit) {
            ++entry;
            continue;
        }
        wipe(entry->second.answer);
        entry = m_kept.erase(entry);
    }
}

LastValidation AccountSession::readLastValidated() const {
    using std::chrono::milliseconds;
    constexpr std::int64_t farthest = 8'640'000'000'000'000;
    std::optional<std::int64_t> stored;
    try {
        stored = m_preferences.readInteger(validatedEntry);
    } catch (const std::exception&) {
        return {OfflineTrustState::unreadable};
    }
    if (!stored)
        return {OfflineTrustState::absent};
    if (*stored < -farthest || *stored > farthest)
        return {OfflineTrustState::unreadable};
    const auto now = std::chrono::floor<milliseconds>(m_clock.now().time_since_epoch());
    const milliseconds age = now - milliseconds(*stored);
    return {age < 0ms || age > trustTime ? OfflineTrustState::expired : OfflineTrustState::valid,
            std::chrono::floor<std::chrono::seconds>(age)};
}

Task<bool> AccountSession::noteValidation() {
    const auto now = std::chrono::floor<std::chrono::milliseconds>(m_clock.now().time_since_epoch());
    return m_preferences.write(validatedEntry, now.count());
}

Task<bool> AccountSession::forgetValidation() {
    return m_preferences.remove(validatedEntry);
}

void wipe(Json& value) {
    if (value.is_structured())
        for (Json& element : value)
            wipe(element);
    else if (value.is_string()) {
        auto& text = value.get_ref<std::string&>();
        OPENSSL_cleanse(text.data(), text.size());
    }
    value = Json();
}

} // namespace vossik
