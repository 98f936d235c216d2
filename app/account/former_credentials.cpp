/*
 * Moves four account entries from the preferences to secure storage, one at a time, and returns
 * without a word once none of them is left.
 */
#include "account/former_credentials.h"

#include "base/error.h"

#include <algorithm>

namespace vossik {

Task<> sealFormerCredentials(PreferencesStore& preferences, SecureStorageService& storage, LogLine log) {
    const std::pair<QString, StoredName> moves[] = {
        {QStringLiteral("api_token"), storedNames::authApiToken},
        {QStringLiteral("api_auth_data"), storedNames::authApiAuthData},
        {QStringLiteral("panel_cookie"), storedNames::authPanelCookie},
        {QStringLiteral("v2_session_token"), storedNames::authV2SessionToken}};
    const auto isLeft = [&preferences](const auto& move) { return preferences.contains(move.first); };
    if (std::ranges::none_of(moves, isLeft))
        co_return;
    log(QStringLiteral("[ApiConfig] Migrating auth data to secure storage..."));
    try {
        for (const auto& [entry, name] : moves) {
            if (!preferences.contains(entry))
                continue;
            const QString text = preferences.readText(entry).value_or(QString());
            // What secure storage already holds under the name is kept, and the old text is
            // dropped. An empty text is not written either.
            if (!text.isEmpty() && !co_await storage.containsKey(name))
                co_await storage.write(name, text);
            // Comes last: if write() throws, this entry and those after it stay in the preferences
            // and are found again at the next start.
            co_await preferences.remove(entry);
        }
        log(QStringLiteral("[ApiConfig] Migration completed"));
    } catch (const std::exception&) {
        log(QStringLiteral("[ApiConfig] Migration error: ") + errorText(std::current_exception()));
    }
}

} // namespace vossik
