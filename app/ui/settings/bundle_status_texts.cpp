#include "ui/settings/bundle_status_texts.h"

namespace vossik {

constexpr std::int64_t minute = 60, hour = 60 * minute, day = 24 * hour;

BundleBannerLevel bundleBannerLevel(const BundleRuntimeStatus& status) {
    using enum BundleBannerLevel;
    if (status.legacyFallback)
        return error;
    if (!status.lkgLoaded && !status.running)
        return none;
    return status.lkgAgeSeconds > 3 * day ? error
           : status.lkgAgeSeconds > day   ? warning
           : status.lkgAgeSeconds > hour  ? info
                                          : none;
}

UiText bannerText(const BundleRuntimeStatus& status) {
    if (status.legacyFallback)
        return {u"中间件长时间离线,已回退到旧配置模式",
                u"Middleware offline for an extended period — reverted to legacy configuration mode."};
    const QString hours = QString::number(status.lkgAgeSeconds / hour);
    return {QStringLiteral("中间件离线 %1 小时,使用本地缓存").arg(hours),
            QStringLiteral("Middleware unreachable for %1 h — serving from local cache.").arg(hours)};
}

QString formatAge(std::int64_t seconds) {
    return seconds < minute ? QStringLiteral("%1s").arg(seconds)
           : seconds < hour ? QStringLiteral("%1m").arg(seconds / minute)
           : seconds < day  ? QStringLiteral("%1h").arg(seconds / hour)
                            : QStringLiteral("%1d").arg(seconds / day);
}

} // namespace vossik
