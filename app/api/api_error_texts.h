// What users read when a call to the service failed, and how the service's hosts are called there.
#pragma once

#include "api/encrypted_http_client.h"

namespace vossik {

struct HostAlias {
    QString host;
    QString alias; // "mw#1"
};

// Stand in error details in place of the hosts. The gateways come behind the addresses that are built in.
QList<HostAlias> middlewareHostAliases(const QStringList& gateways = {});

// One line. The message is the failure's own, the detail the same without personal data and host names.
QString userFacingApiErrorText(const std::exception_ptr& failure,
                               const std::optional<FailoverSummary>& summary, bool withPrefix,
                               const QString& message, const QString& detail,
                               const QStringList& gateways = {});

// The link when the client may open it; none for whatever does not lead to the service's own downloads.
std::optional<QUrl> allowedDownloadUrl(const QString& link);

} // namespace vossik
