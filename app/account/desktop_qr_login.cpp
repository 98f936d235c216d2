#include "account/desktop_qr_login.h"

#include "api/action_catalogue.h"
#include "api/encrypted_http_client.h"
#include "base/text.h"
#include "foundation/crypto.h"
#include "foundation/identifiers.h"
#include "foundation/refusals.h"

#include <QRegularExpression>
#include <QUrl>
#include <QUrlQuery>
#include <algorithm>
#include <array>

namespace vossik {

using namespace std::chrono_literals;

namespace {

constexpr auto usualLifetime = 180s;

bool matches(const QString& text, const char* pattern) {
    return QRegularExpression(QRegularExpression::anchoredPattern(QString::fromLatin1(pattern)))
        .match(text)
        .hasMatch();
}

bool isSid(const QString& text) {
    return matches(text, "[A-Za-z0-9_-]{32,128}");
}

QrLoginFailure failure(const char16_t* message, const char16_t* english,
                       QrLoginFailure::Kind kind = QrLoginFailure::Kind::other) {
    return {kind, QString::fromUtf16(message), QString::fromUtf16(english)};
}

// A time of expiry that has passed tells of a clock that is wrong, not of a code that is old.
std::chrono::seconds lifetimeIn(const Json& answer, std::chrono::system_clock::time_point now) {
    const QDateTime end =
        QDateTime::fromString(textOf(member(answer, "expires_at")).value_or(QString()), Qt::ISODateWithMs);
    if (end.isValid()) {
        const auto left = std::chrono::ceil<std::chrono::seconds>(
            std::chrono::system_clock::time_point(std::chrono::milliseconds(end.toMSecsSinceEpoch())) - now);
        if (left > 0s)
            return left;
    }
    return std::chrono::seconds(
        asInt(member(answer, "expires_in_seconds")).value_or(std::chrono::seconds(usualLifetime).count()));
}

QrLoginFailure superseded() {
    return failure(u"二维码所属设备、机场或登录代际已变化，请重新生成",
                   u"The device, airport or session of this QR code has changed. Generate a new one.",
                   QrLoginFailure::Kind::superseded);
}

// The link that the phone opens. It must lead to nothing but the confirmation of this code at this airport.
bool isConfirmLink(const QString& content, const QString& sid, const QString& airportId,
                   const QString& secret) {
    static const std::array<const char*, 11> refusedSchemes = {
        "data", "file", "ftp", "http", "https", "javascript", "mailto", "sms", "tel", "ws", "wss"};
    const QUrl url(content);
    const QString scheme = url.scheme().toLower();
    const auto isScheme = [&scheme](const char* refused) { return scheme == QLatin1StringView(refused); };
    if (!url.isValid() || !matches(scheme, "[A-Za-z][A-Za-z0-9+.-]{0,63}") ||
        std::ranges::any_of(refusedSchemes, isScheme) || url.host().toLower() != u"confirm-desktop" ||
        !url.path().isEmpty() || !url.userInfo().isEmpty() || url.hasFragment() || url.port() != -1 ||
        content.contains(secret))
        return false;
    const QUrlQuery query(url);
    const auto has = [&query](const char* name, const QString& value) {
        return query.allQueryItemValues(QString::fromLatin1(name), QUrl::FullyDecoded) == QStringList(value);
    };
    const auto items = query.queryItems(QUrl::FullyDecoded);
    return has("sid", sid) && has("airport", airportId) && std::ranges::none_of(items, [](const auto& item) {
               return item.first.toLower() == u"channel_secret";
           });
}

std::chrono::system_clock::time_point timeOf(const QString& text) {
    const QDateTime time = QDateTime::fromString(text, Qt::ISODateWithMs);
    return std::chrono::system_clock::time_point(std::chrono::milliseconds(time.toMSecsSinceEpoch()));
}

// Only texts, none of them empty, and no other members. Anything else counts as no record.
bool isRecord(const Json& record) {
    static const std::array<std::string, 11> names = {
        "airport_id", "device_id",      "middleware_url", "init_id",   "init_created_at",  "sid",
        "qr_content", "channel_secret", "expires_at",     "status_id", "status_created_at"};
    return std::ranges::all_of(record.items(), [](const auto& item) {
        return std::ranges::find(names, item.key()) != names.end() && item.value().is_string() &&
               !item.value().template get_ref<const std::string&>().empty();
    });
}

DesktopQrLoginStatusKind outcomeOf(const QString& status) {
    if (status == u"not_found")
        return DesktopQrLoginStatusKind::notFound;
    if (const auto outcome = valueNamed<DesktopQrLoginStatusKind>(status); outcome && status != u"notFound")
        return *outcome;
    throw QrLoginFailure(QrLoginFailure::Kind::other, QStringLiteral("未知的桌面登录状态: ") + status,
                         QStringLiteral("Unknown state of the desktop login: ") + status);
}

} // namespace

DesktopQrLogin::DesktopQrLogin(Services services)
    : m_services(std::move(services)) {}

Task<QrLoginOperation> DesktopQrLogin::initQrLogin(QString deviceName) {
    const RequestScope begun(m_services.session, m_services.airport);
    const DeviceScope scope = co_await m_services.identity.deviceScope();
    const Task<QrLoginOperation> request = requestCode(scope, begun, deviceName);
    const std::exception_ptr failure = co_await request.failure();
    if (failure)
        throw co_await describe(failure, Step::init, scope, begun);
    co_return co_await request;
}

Task<QrLoginStatus> DesktopQrLogin::pollQrStatus(QrLoginOperation operation) {
    if (operation.sid.isEmpty())
        throw failure(u"桌面登录会话无效", u"This login session is not valid.");
    std::exception_ptr failure;
    try {
        co_await ensureCurrent(operation);
        const QrLoginStatus status = co_await requestStatus(operation);
        co_await ensureCurrent(operation);
        if (status.outcome != DesktopQrLoginStatusKind::pending &&
            status.outcome != DesktopQrLoginStatusKind::confirmed)
            co_await clearQrOperation(operation);
        co_return status;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    throw co_await describe(failure, Step::poll, operation.scope, operation.begun);
}

Task<> DesktopQrLogin::clearQrOperation(QrLoginOperation operation) {
    return m_services.storage.change(IdentitySlot::desktopQrLogin, operation.scope,
                                     [sid = operation.sid](std::optional<Json>& entry) {
                                         if (entry && textOf(member(*entry, "sid")) == sid)
                                             entry.reset();
                                     });
}

Task<> DesktopQrLogin::ensureCurrent(QrLoginOperation operation) {
    const DeviceScope now = co_await m_services.identity.deviceScope();
    if (now != operation.scope || !operation.begun.isCurrent())
        throw superseded();
}

Task<QrLoginOperation> DesktopQrLogin::requestCode(DeviceScope scope, RequestScope begun,
                                                   QString deviceName) {
    const std::optional<QString> origin = m_services.airport.serviceOrigin();
    if (!origin)
        throw failure(u"中间件未配置，无法生成二维码",
                      u"No service is configured that could make a QR code.");
    Json stored = co_await record(scope);
    const auto text = [&stored](const char* name) {
        return textOf(member(stored, name)).value_or(QString());
    };
    const auto now = m_services.clock.now();
    if (stored.contains("sid")) {
        QrLoginOperation operation = operationIn(stored, scope, begun);
        operation.lifetime = std::chrono::ceil<std::chrono::seconds>(timeOf(text("expires_at")) - now);
        co_return operation;
    }
    if (!stored.contains("init_id")) {
        stored = {{"airport_id", scope.airportId},
                  {"device_id", scope.deviceId},
                  {"middleware_url", *origin},
                  {"init_id", randomUuid(m_services.random)},
                  {"init_created_at", QString::number(unixSeconds(now))}};
        co_await write(scope, stored);
    }
    const Json answer = co_await query(
        QStringLiteral("qr.init"),
        {{"dn", deviceName.isEmpty() ? QStringLiteral("Windows PC") : deviceName}, {"pf", "windows"}},
        {text("init_id"), text("init_created_at")});
    QrLoginOperation operation = operationIn(answer, scope, begun);
    operation.lifetime = lifetimeIn(answer, now);
    stored["sid"] = operation.sid;
    stored["qr_content"] = operation.content;
    stored["channel_secret"] = operation.channelSecret;
    stored["expires_at"] =
        utcDateTime(m_services.clock.now() + operation.lifetime).toString(Qt::ISODateWithMs);
    co_await write(scope, stored);
    co_await ensureCurrent(operation);
    co_return operation;
}

QrLoginOperation DesktopQrLogin::operationIn(const Json& answer, DeviceScope scope,
                                             RequestScope begun) const {
    const auto text = [&answer](const char* name) {
        return textOf(member(answer, name)).value_or(QString());
    };
    QrLoginOperation operation{.scope = std::move(scope),
                               .begun = std::move(begun),
                               .sid = text("sid"),
                               .content = text("qr_content"),
                               .channelSecret = text("channel_secret"),
                               .lifetime = usualLifetime};
    if (!isSid(operation.sid) || !isSid(operation.channelSecret) || operation.content.isEmpty())
        throw failure(u"桌面二维码初始化响应无效", u"The service's answer for the QR code is not valid.");
    if (!isConfirmLink(operation.content, operation.sid, operation.scope.airportId, operation.channelSecret))
        throw failure(u"桌面二维码会话绑定无效", u"The QR code is not bound to this computer.");
    return operation;
}

Task<QrLoginStatus> DesktopQrLogin::requestStatus(QrLoginOperation operation) {
    const Json answer = co_await ask(operation);
    QrLoginStatus status{
        .outcome = outcomeOf(trimmed(textOf(member(answer, "status")).value_or(QString())).toLower())};
    if (status.outcome != DesktopQrLoginStatusKind::confirmed)
        co_return status;
    status.sessionToken = textOf(member(answer, "session_token")).value_or(QString());
    if (status.sessionToken.isEmpty())
        throw StateError(QStringLiteral("confirmed QR response omitted session token"));
    if (!matches(status.sessionToken, "[0-9a-f]{64}") ||
        textOf(member(answer, "airport_id")) != operation.scope.airportId)
        throw failure(u"桌面登录确认与当前机场不匹配", u"The confirmed login is for another airport.");
    if (const Json* user = member(answer, "user_info"); user && user->is_object())
        status.user = *user;
    co_return status;
}

// One that got no answer is repeated as it was, also after a restart: the session may have been in the
// answer.
Task<Json> DesktopQrLogin::ask(QrLoginOperation operation) {
    Json stored = co_await record(operation.scope);
    const auto text = [&stored](const char* name) {
        return textOf(member(stored, name)).value_or(QString());
    };
    if (text("sid") != operation.sid)
        throw failure(u"桌面登录会话无效", u"This login session is not valid.");
    if (!stored.contains("status_id") || text("status_id") == m_answered) {
        stored["status_id"] = randomUuid(m_services.random);
        stored["status_created_at"] = QString::number(unixSeconds(m_services.clock.now()));
        co_await m_services.storage.change(IdentitySlot::desktopQrLogin, operation.scope,
                                           [stored, sid = operation.sid](std::optional<Json>& entry) {
                                               if (entry && textOf(member(*entry, "sid")) == sid)
                                                   entry = stored;
                                           });
    }
    const Identity question{text("status_id"), text("status_created_at")};
    const QByteArray signature = CryptoService::hmacSha256(
        (operation.sid + u':' + question.createdAt).toUtf8(), operation.channelSecret.toUtf8());
    const Json parameters = {
        {"sid", operation.sid}, {"ts", question.createdAt}, {"sig", QString::fromLatin1(signature.toHex())}};
    try {
        const Json answer = co_await query(QStringLiteral("qr.status"), parameters, question);
        m_answered = question.id;
        co_return answer;
    } catch (const EncryptedHttpException& error) {
        constexpr int stillAtWork = 4091;
        if ((isSealedRefusal(error) && error.code() != stillAtWork) || isUsedUp(error.code()))
            m_answered = question.id;
        throw;
    }
}

// Empty when there is none that is still good.
Task<Json> DesktopQrLogin::record(DeviceScope scope) {
    Json stored = (co_await m_services.storage.readScopedIdentityEntry(IdentitySlot::desktopQrLogin, scope))
                      .value_or(Json::object());
    const auto now = m_services.clock.now();
    const std::int64_t createdAt =
        parseInteger(textOf(member(stored, "init_created_at")).value_or(QString())).value_or(0);
    const std::optional<QString> expiry = textOf(member(stored, "expires_at"));
    const bool isOld = expiry ? timeOf(*expiry) <= now
                              : unixSeconds(now) - createdAt >= std::chrono::seconds(usualLifetime).count();
    co_return isRecord(stored) && !isOld ? stored : Json::object();
}

Task<> DesktopQrLogin::write(DeviceScope scope, Json record) {
    return m_services.storage.change(
        IdentitySlot::desktopQrLogin, std::move(scope),
        [record = std::move(record)](std::optional<Json>& entry) { entry = record; });
}

Task<Json> DesktopQrLogin::query(QString action, Json parameters, Identity identity) {
    const std::int64_t createdAt = parseInteger(identity.createdAt).value_or(0);
    const IdentityKey key = co_await m_services.identity.ensureIdentityKey();
    const Json answer = co_await m_services.service.query(
        QString::fromLatin1(apiPath::preAuthQuery),
        {{"v", 2},
         {"a", action},
         {"p", parameters},
         {"s", nullptr},
         {"t", unixSeconds(m_services.clock.now())},
         {"o", {{"id", identity.id}, {"created_at", createdAt}}}},
        {{QStringLiteral("idempotency-key"), identity.id},
         {QStringLiteral("x-client-operation-created-at"), identity.createdAt}},
        key);
    const Json* data = member(answer, "d");
    co_return data && data->is_object() ? *data : Json::object();
}

Task<QrLoginFailure> DesktopQrLogin::describe(std::exception_ptr thrown, Step step, DeviceScope scope,
                                              RequestScope begun) {
    using Kind = QrLoginFailure::Kind;
    QString reason = QStringLiteral("，请稍后重试");
    QString englishReason = QStringLiteral(" Try again later.");
    QString traceId;
    std::int64_t code = 0;
    try {
        std::rethrow_exception(thrown);
    } catch (const QrLoginFailure& error) {
        co_return error;
    } catch (const SessionGenerationChanged&) {
        co_return superseded();
    } catch (const RequestScopeChanged&) {
        co_return superseded();
    } catch (const EncryptedHttpException& error) {
        traceId = error.traceId();
        code = error.code();
        const bool isAway = code == 502 || code == 503;
        reason = isAway ? QStringLiteral("，服务暂时不可用，请稍后重试")
                        : QStringLiteral("，请稍后重试（错误码 %1）").arg(code);
        englishReason = isAway ? QStringLiteral(" The service is unavailable for now. Try again later.")
                               : QStringLiteral(" Try again later (error code %1).").arg(code);
    } catch (const Error& error) {
        traceId = error.traceId();
    } catch (const std::exception&) {
        // Nothing more is known of it.
    }
    if (isNetworkFailure(thrown)) {
        const bool isOnline = m_services.isOnline();
        reason = isOnline ? QStringLiteral("，请检查网络连接后重试")
                          : QStringLiteral("，网络暂时不可用，请稍后重试");
        englishReason = isOnline ? QStringLiteral(" Check your connection and try again.")
                                 : QStringLiteral(" The network is unavailable for now. Try again later.");
    }
    const bool isInit = step == Step::init;
    QrLoginFailure result(
        Kind::other,
        (isInit ? QStringLiteral("生成登录二维码失败") : QStringLiteral("查询桌面登录状态失败")) + reason,
        (isInit ? QStringLiteral("Couldn't generate the QR code.")
                : QStringLiteral("Couldn't check whether the login was confirmed.")) +
            englishReason);
    if (refusesKey(code)) {
        const bool isReplaced = co_await m_services.actions.replaceKey();
        QrLoginFailure recovery =
            isReplaced ? failure(u"设备密钥已重新验证，请重新生成二维码",
                                 u"The device key was renewed. Generate a new QR code.", Kind::keyReplaced)
                       : failure(u"设备密钥已失效，自动恢复未成功，请重启应用后重试",
                                 u"The device key is no longer valid and could not be renewed. Restart the "
                                 u"app and try again.");
        recovery.setTraceId(traceId);
        co_return recovery;
    }
    if (isInit && isUsedUp(code) && begun.isCurrent())
        co_await m_services.storage.change(IdentitySlot::desktopQrLogin, scope,
                                           [](std::optional<Json>& entry) { entry.reset(); });
    result.setTraceId(traceId);
    co_return result;
}

} // namespace vossik
