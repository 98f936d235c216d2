// The JSON in which public resolvers answer over HTTPS.
#pragma once

#include "api/dns_message.h"

#include <chrono>

namespace vossik {

struct DnsOverHttpsAnswer {
    QStringList addresses;
    std::chrono::seconds timeToLive{};
};

// Empty for anything that does not answer this question.
DnsOverHttpsAnswer readDnsOverHttps(QByteArrayView body, const QString& host, DnsType type);

// Of addresses the first eight that are real, in their usual form and each once. Addresses from 198.18.0.0/15
// are not: a tunnel hands them out in place of real ones.
QStringList normaliseAddresses(const QStringList& texts);

// In small letters, without dots at the end.
QString plainHostName(const QString& host);

} // namespace vossik
