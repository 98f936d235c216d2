// Opens links to downloads, and only to hosts that the service's downloads come from.
#pragma once

#include "ui/common/error_display.h"

#include <QUrl>

namespace vossik {

class DownloadLinks {
public:
    virtual ~DownloadLinks() = default;

    // The link, if it may be opened.
    virtual std::optional<QUrl> allowedDownloadUrl(const QString& link) const = 0;
    // Hands it to the system; whether that took it.
    virtual bool openOutside(const QUrl& link) = 0;
};

// Says in the window of `context` when the link cannot be opened.
void openDownloadLink(const QWidget* context, const QString& link, DownloadLinks& links,
                      ErrorDisplay& errors);

} // namespace vossik
