// Whatever a DNS server sends, over UDP or HTTPS, only addresses come out.
#include "api/dns_over_https.h"

#include <QHostAddress>

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const QByteArray bytes(data, qsizetype(size));
    QStringList addresses = readDnsAnswer(bytes, 0x3030).value_or(QStringList());
    addresses += readDnsOverHttps(bytes, QStringLiteral("a"), DnsType::ipv4).addresses;
    for (const QString& address : addresses)
        if (QHostAddress(address).isNull())
            std::abort();
    return 0;
}
