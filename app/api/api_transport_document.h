// The signed document in which the service says how its API can be reached through the core.
#pragma once

#include "base/error.h"
#include "base/json.h"

#include <QUrl>
#include <chrono>

namespace vossik {

struct ApiTransportDocument {
    // A server that takes in requests behind the look of an ordinary website.
    struct Entry {
        QString address;
        int port = 0;
        QString serverName;
        QString publicKey;
        QString shortId;
        QString fingerprint;
    };

    // `airportId` is the airport that the client is built for. Fails with a FormatError that names the first
    // fault.
    static ApiTransportDocument parse(const QString& payload, const QString& airportId);

    bool isInForce(std::chrono::system_clock::time_point now) const;
    bool isForThisSystem() const { return platforms.contains(QStringLiteral("windows")); }

    QString scope;
    std::int64_t revision = 0;
    std::int64_t expiresAt = 0; // Unix seconds
    bool isEnabled = false;     // for ordinary requests
    QStringList origins;        // that may be reached this way
    QList<Entry> entries;
    QStringList platforms;
};

// "https://api.example", with a port other than the usual one.
QString originOf(const QUrl& url);

} // namespace vossik
