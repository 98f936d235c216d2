// Downloads rule packs from the service.
#pragma once

#include "foundation/http_client.h"
#include "identity/request_scope.h"
#include "routing_rules/routing_rules_pack.h"

#include <functional>

namespace vossik {

struct RuleBlobBody {
    QByteArray bytes;
    std::optional<QString> sha256; // as a header of the answer has it, in small letters
    std::optional<QString> etag;
};

// The service says that the caller has the newest content.
class RuleBlobNotModified : public Error {
public:
    RuleBlobNotModified();
    QString typeName() const override { return QStringLiteral("RuleBlobNotModified"); }
};

// What came is not what the service announced.
class RuleBlobDigestMismatch : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("RuleBlobDigestMismatch"); }
};

class RuleBlobDownloads {
public:
    struct Services {
        HttpClient& http;
        const AirportConfig& airport;
        const SessionGeneration& session;
        std::function<Task<QString>()> deviceId;
        std::function<Task<QString>()> keyId; // of the key that proves the client's requests
        std::function<Task<std::optional<QString>>()> accessToken; // none when nobody is signed in
        std::function<QStringList()> serviceAddresses;             // all that belong to the service
        LogLine log;
    };
    explicit RuleBlobDownloads(Services services);

    // At the airport's own address, as the signed-in device. What comes has the expected SHA-256 and belongs
    // to the account that is signed in at the end; all else is a failure.
    Task<RuleBlobBody> routingRulesBlobRequest(QString airportId, std::optional<QString> etag, QString sha256,
                                               QString version);
    Task<RuleBlobBody> fetchSubscriptionBlob(QString airportId, QString sha256);

    // From any address, for services without an API of their own for it. The access token goes to the
    // service's own hosts alone. The caller checks the content.
    Task<RuleBlobBody> fetchRoutingRulesBinaryBody(QString address, std::optional<QString> etag);

private:
    struct Blob {
        QStringList path; // below "/api/v3/client/rules"
        QString airportId;
        std::optional<QString> etag;
        QString sha256;
        qsizetype largestSize;
    };

    Task<RuleBlobBody> downloadV3Blob(Blob blob);
    QUrl v3BlobUri(const QStringList& path) const;
    bool isMiddlewareAllowlisted(const QUrl& url) const;

    const Services m_services;
};

// None for bytes that are no rule pack.
Task<std::optional<RoutingRulesPack>> decodeRuleBlob(QByteArray bytes);

} // namespace vossik
