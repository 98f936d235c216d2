/*
 * Hands a download link to the system only after `links` has allowed it, and then passes on the
 * URL that this check returned, not the text that came in. Either refusal ends in an error snack
 * bar with a trace ID; the caller gets no result.
 */
#include "ui/common/download_link.h"

#include "l10n/localization.h"

#include <QWidget>

namespace vossik {

void openDownloadLink(const QWidget* context, const QString& link, DownloadLinks& links,
                      ErrorDisplay& errors) {
    const auto allowed = links.allowedDownloadUrl(link);
    if (!allowed)
        return errors.showErrorWithTraceId(context,
                                           pickZhEn(context, QStringLiteral("下载链接无效"),
                                                    QStringLiteral("The download link is invalid.")));
    bool isOpened = false;
    try {
        isOpened = links.openOutside(*allowed);
    } catch (const std::exception&) {
        // Shown like any other refusal.
    }
    if (!isOpened)
        errors.showErrorWithTraceId(context, pickZhEn(context, QStringLiteral("无法打开下载链接"),
                                                      QStringLiteral("Could not open the download link.")));
}

} // namespace vossik
