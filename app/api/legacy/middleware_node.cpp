#include "api/legacy/middleware_node.h"

#include "base/record_members.h"
#include "base/text.h"

#include <QUrl>

namespace vossik {

MiddlewareNode MiddlewareNode::fromJson(const Json& row) {
    const RecordMembers stored(row);
    return {.url = stored.text("url"),
            .latency = stored.integer("latency", -1),
            .lastCheck = stored.time("last_check"),
            .isHealthy = stored.flag("is_healthy", true),
            .failCount = stored.integer("fail_count", 0),
            .isVouchedFor = stored.flag("is_vouched_for", false)};
}

Json MiddlewareNode::toJson() const {
    return {{"url", url},
            {"latency", latency},
            {"last_check", storedTime(lastCheck)},
            {"is_healthy", isHealthy},
            {"fail_count", failCount},
            {"is_vouched_for", isVouchedFor}};
}

void MiddlewareNode::noteFailure(std::chrono::system_clock::time_point now) {
    constexpr int mostFailures = 2;
    lastCheck = now;
    if (++failCount > mostFailures) {
        isHealthy = false;
        latency = -1;
    }
}

std::optional<QString> middlewareUrl(const QString& text) {
    QString address = trimmed(text);
    while (address.endsWith(u'/'))
        address.chop(1);
    const QUrl url(address, QUrl::StrictMode);
    const bool isHttp = url.scheme() == u"https" || url.scheme() == u"http";
    const bool isPlain = url.isValid() && url.userInfo().isEmpty() && !url.hasQuery() && !url.hasFragment();
    return isHttp && isPlain && !url.host().isEmpty() ? std::optional(address) : std::nullopt;
}

bool isSecure(const QString& url) {
    return url.startsWith(u"https://", Qt::CaseInsensitive);
}

QString shortenedUrl(const QString& url) {
    constexpr qsizetype longest = 120;
    return url.size() > longest ? cutUnits(url, longest) + QStringLiteral("...") : url;
}

} // namespace vossik
