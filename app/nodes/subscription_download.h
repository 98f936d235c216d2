// Downloads a subscription that has an address of its own.
#pragma once

#include "foundation/http_client.h"
#include "foundation/secure_storage.h"
#include "nodes/guarded_writes.h"
#include "proxy_config/direct_download.h"

namespace vossik {

class SubscriptionDownload {
public:
    SubscriptionDownload(HttpClient& http, SecureStorageService& storage, LogLine log);

    // With the cookie of the airport's panel, which the server may exchange. Fails only with a cancellation.
    Task<DirectDownloadResult> downloadDirect(FetchScope scope, QString source,
                                              std::optional<QString> entityTag);

private:
    Task<DirectDownloadResult> request(FetchScope scope, QString source, std::optional<QString> entityTag);
    Task<> keepCookie(FetchScope scope, QString cookie);
    Task<std::optional<QString>> readCookie();
    Task<> writeCookie(std::optional<QString> cookie);
    void log(const QString& line) const { m_log(QStringLiteral("[Sub] ") + line); }

    HttpClient& m_http;
    SecureStorageService& m_storage;
    const LogLine m_log;
    GuardedWrites m_writes;
};

// A request for a subscription, for as much as its reader takes.
HttpRequest subscriptionRequest(const QString& address, HttpHeaders headers);
// The text of its answer; what is no UTF-8 as a whole is a FormatError, since half-read passwords would make
// nodes that never connect.
Task<QString> subscriptionText(QByteArray body);

} // namespace vossik
