// The request for a subscription at its own address, and what the answer means.
#pragma once

#include "base/log_line.h"

#include <QList>
#include <optional>
#include <utility>

namespace vossik {

// Servers choose the format of a subscription by it.
inline constexpr QStringView subscriptionUserAgent = u"ClashForWindows/0.20.39";

// The program that a user agent stands for, by the format of subscription that it reads.
QString clientKindOf(QStringView userAgent);

// The headers for a request to `url`: the source itself, or where it redirects to. The cookie never goes to
// another host than the source's.
QList<std::pair<QString, QString>> directDownloadHeaders(const QString& source, const QString& url,
                                                         const QString& panelCookie,
                                                         const QString& entityTag);

// The cookie that the server sets in place of the one sent; none when it sets none or the same.
std::optional<QString> rotatedPanelCookie(const QString& setCookie, const QString& sentCookie);

// Neither a body nor a flag after a failure.
struct DirectDownloadResult {
    std::optional<QString> body;
    std::optional<QString> entityTag;
    bool isNotModified = false;
    bool isRateLimited = false;
};

struct DirectDownloadAnswer {
    int status = 0;
    QString body;
    std::optional<QString> entityTag;
};

DirectDownloadResult readDirectDownload(const DirectDownloadAnswer& answer,
                                        const std::optional<QString>& sentEntityTag, const LogLine& log);

} // namespace vossik
