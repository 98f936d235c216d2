#include "api/api_error_texts.h"

#include "api/bootstrap_client.h"
#include "base/error_as.h"
#include "base/text.h"
#include "foundation/product_settings.h"

namespace vossik {

namespace {

bool containsAny(const QString& text, std::initializer_list<const char16_t*> parts) {
    return std::ranges::any_of(parts,
                               [&text](const char16_t* part) { return text.contains(QStringView(part)); });
}

bool isClockFailure(const QString& message, const QString& lower) {
    return containsAny(lower, {u"code 1003", u"timestamp invalid"}) ||
           containsAny(message, {u"请求时间戳", u"时间戳无效"}) ||
           (message.contains(u"请求已处理") && (message.contains(u"时间戳") || lower.contains(u"timestamp")));
}

QString certificateText(const std::optional<FailoverSummary>& summary) {
    if (!summary || summary->failedAttempts < 2)
        return QStringLiteral("证书验证失败 — 通常由本机系统时间错误、杀毒软件拦截 HTTPS "
                              "或网络代理引起。请尝试:校准系统时间、临时关闭杀毒软件的 SSL "
                              "扫描、切换到非公司网络");
    return QStringLiteral("证书验证失败 — 已尝试 %1 个入口全部失败。请检查：(1) 系统时间是否正确;(2) "
                          "杀毒/防火墙(Kaspersky/ESET/Bitdefender 等)是否拦截 HTTPS,可临时关闭其 SSL "
                          "扫描功能;(3) 是否处于公司/学校网络的强制代理下")
        .arg(summary->failedAttempts);
}

QString dnsText(const std::optional<FailoverSummary>& summary) {
    if (summary && summary->candidates > 1 && summary->candidates == summary->dnsFailures)
        return QStringLiteral("中间件连接异常：%1 个备用入口全部域名解析失败，可能是 DNS "
                              "异常或网络限制，请尝试切换 DNS 或更换网络环境")
            .arg(summary->candidates);
    return QStringLiteral("中间件连接异常：域名解析失败，已尝试备用入口");
}

bool isRefusalOfService(const std::exception_ptr& failure) {
    return errorAs<DeviceLimitReached>(failure) || errorAs<DeviceRefused>(failure);
}

bool isMiddlewareHostMentioned(const QString& message, const QStringList& gateways) {
    return std::ranges::any_of(middlewareHostAliases(gateways),
                               [&message](const HostAlias& known) { return message.contains(known.host); });
}

// The first rule that fits decides.
QString textFor(const std::exception_ptr& failure, const std::optional<FailoverSummary>& summary,
                const QString& message, const QString& detail, const QStringList& gateways) {
    const QString lower = message.toLower();
    if (isClockFailure(message, lower))
        return QStringLiteral(
            "登录失败：设备时间不正确。请检查本机或路由器的系统时间是否准确（建议开启自动校时 / "
            "NTP），校准后重试");
    if (containsAny(lower, {u"certificate_verify_failed", u"unable to get local issuer certificate",
                            u"cert has expired", u"self signed certificate", u"self-signed certificate"}))
        return certificateText(summary);
    if (containsAny(lower, {u"tls handshake eof", u"unexpectedeof", u"unexpected eof", u"handshake eof",
                            u"connection terminated during handshake"}))
        return QStringLiteral("中间件连接异常：TLS 握手失败，已尝试备用入口");
    if (containsAny(lower, {u"connection reset", u"connectionreset", u"reset by peer"}))
        return QStringLiteral("中间件连接异常：连接被对端重置，已尝试备用入口");
    if (errorAs<TimeoutError>(failure) || containsAny(lower, {u"timed out", u"timeout"}))
        return QStringLiteral("中间件连接异常：连接超时，已尝试备用入口");
    if (containsAny(lower, {u"failed host lookup", u"dns"}))
        return dnsText(summary);
    if (lower.contains(u"http 403"))
        return QStringLiteral("中间件连接异常：服务拒绝访问，请稍后重试");
    if (lower.contains(u"http 5"))
        return QStringLiteral("中间件连接异常：服务暂不可用，已尝试备用入口");
    if (errorAs<ProviderV3ContractIncompatibility>(failure))
        return QStringLiteral("中间件连接异常：服务暂不可用，请稍后重试");
    if (isRefusalOfService(failure))
        return detail.isEmpty() ? QStringLiteral("请求失败，请稍后重试") : detail;
    if (containsAny(message, {u"/api/v2/query", u"/api/v2/health"}) ||
        isMiddlewareHostMentioned(message, gateways))
        return QStringLiteral("中间件连接异常：请求失败，已尝试备用入口");
    return detail.isEmpty() ? QStringLiteral("操作失败，请稍后重试") : detail;
}

} // namespace

QList<HostAlias> middlewareHostAliases(const QStringList& gateways) {
    QList<HostAlias> aliases;
    for (const QString& address : builtInApiBaseUrls() + gateways) {
        const QString host = trimmed(QUrl(address).host());
        const bool isKnown =
            std::ranges::any_of(aliases, [&host](const HostAlias& known) { return known.host == host; });
        if (!host.isEmpty() && !isKnown)
            aliases += {host, QStringLiteral("mw#%1").arg(aliases.size() + 1)};
    }
    return aliases;
}

QString userFacingApiErrorText(const std::exception_ptr& failure,
                               const std::optional<FailoverSummary>& summary, bool withPrefix,
                               const QString& message, const QString& detail, const QStringList& gateways) {
    const QString lower = message.toLower();
    const bool isUncertain = lower == u"apirealityrequestuncertain" ||
                             lower == u"http request may have been sent; its outcome is unknown";
    const QString text = isUncertain ? QStringLiteral("请求结果尚未确认，请先刷新核对操作结果，避免重复提交")
                                     : textFor(failure, summary, message, detail, gateways);
    return withPrefix ? QStringLiteral("错误: ") + text : text;
}

std::optional<QUrl> allowedDownloadUrl(const QString& link) {
    const auto isControl = [](QChar unit) { return unit.unicode() < 0x20 || unit.unicode() == 0x7F; };
    if (link.isEmpty() || trimmedView(link).size() != link.size() || std::ranges::any_of(link, isControl))
        return std::nullopt;
    const QUrl url(link);
    const bool isAllowed = url.isValid() && url.scheme() == u"https" && url.userInfo().isEmpty() &&
                           url.port(443) == 443 && url.host() == product::downloadHost;
    return isAllowed ? std::optional(url) : std::nullopt;
}

} // namespace vossik
