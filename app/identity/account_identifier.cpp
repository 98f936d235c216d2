#include "identity/account_identifier.h"

#include "base/text.h"
#include "foundation/crypto.h"
#include "identity/identifier_rule.h"

#include <algorithm>
#include <array>

namespace vossik {

namespace {

bool isAccountId(const QString& text) {
    static const std::array<QString, 4> placeholders = {QStringLiteral("0"), QStringLiteral("none"),
                                                        QStringLiteral("null"), QStringLiteral("false")};
    const auto isControl = [](QChar character) { return character.category() == QChar::Other_Control; };
    return !text.isEmpty() && std::ranges::find(placeholders, text.toLower()) == placeholders.end() &&
           text.toUtf8().size() <= maximumAccountId && std::ranges::none_of(text, isControl);
}

} // namespace

QString accountIdOf(const Json& user) {
    for (const char* name : {"id", "v2b_user_id", "uid", "uuid", "auth_data", "email"}) {
        const Json* value = member(user, name);
        if (!value || !(value->is_string() || value->is_number_integer()))
            continue;
        const QString text = trimmed(textForm(*value));
        if (isAccountId(text))
            return text;
    }
    return {};
}

QString accountScopeOf(QStringView accountId) {
    const QString id = trimmed(accountId);
    if (id.isEmpty())
        return {};
    const QByteArray domain = QByteArrayLiteral("tolvenar-auth-account-v1") + '\0';
    return CryptoService::sha256Text(domain + id.toUtf8());
}

} // namespace vossik
