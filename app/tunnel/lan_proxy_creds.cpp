#include "tunnel/lan_proxy_creds.h"

#include "base/text.h"

namespace vossik {

namespace {

// RFC 4648 without padding
QString base32(const QByteArray& bytes) {
    constexpr QLatin1StringView alphabet("ABCDEFGHIJKLMNOPQRSTUVWXYZ234567");
    QString text;
    unsigned waiting = 0;
    int count = 0;
    for (const char byte : bytes) {
        waiting = (waiting << 8) | std::uint8_t(byte);
        for (count += 8; count >= 5; count -= 5)
            text += alphabet[(waiting >> (count - 5)) & 31];
    }
    if (count > 0)
        text += alphabet[(waiting << (5 - count)) & 31];
    return text;
}

void check(const QString& value, const char* name) {
    const QString start = QStringLiteral("LAN proxy ") + QLatin1String(name);
    if (value.isEmpty())
        throw ArgumentError(start + QStringLiteral(" cannot be empty"));
}

void checkLength(const QString& value, const char* name) {
    if (value.toUtf8().size() > 255)
        throw ArgumentError(QStringLiteral("LAN proxy %1 exceeds 255 UTF-8 bytes").arg(QLatin1String(name)));
}

} // namespace

LanProxyCreds::LanProxyCreds(SecureStorageService& storage, RandomSource& random, LogLine log)
    : m_storage(storage)
    , m_random(random)
    , m_log(std::move(log)) {}

Task<std::optional<LanCredentials>> LanProxyCreds::read() {
    std::exception_ptr failure;
    try {
        const QString user = (co_await m_storage.read(storedNames::lanProxyUser)).value_or(QString());
        const QString password = (co_await m_storage.read(storedNames::lanProxyPassword)).value_or(QString());
        if (user.isEmpty() || password.isEmpty())
            co_return std::nullopt;
        co_return LanCredentials{user, password};
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    m_log(QStringLiteral("[LanProxyCreds] read failed: ") + errorText(failure));
    co_return std::nullopt;
}

Task<LanCredentials> LanProxyCreds::readOrDefault() {
    const std::optional<LanCredentials> stored = co_await read();
    co_return stored ? *stored : defaults();
}

LanCredentials LanProxyCreds::defaults() {
    return {QStringLiteral("tolvenar"), base32(m_random.bytes(16))};
}

Task<> LanProxyCreds::save(QString user, QString password) {
    user = trimmed(user);
    password = trimmed(password);
    check(user, "user");
    check(password, "pass");
    checkLength(user, "user");
    checkLength(password, "pass");
    ++m_edition; // also when only a part of it is stored
    co_await m_storage.write(storedNames::lanProxyUser, user);
    co_await m_storage.write(storedNames::lanProxyPassword, password);
    ++m_edition;
    m_log(QStringLiteral("[LanProxyCreds] credentials updated (user=%1, pass=<redacted %2 chars>)")
              .arg(user)
              .arg(password.size()));
}

} // namespace vossik
