#include "diagnostics/own_addresses.h"

#include "base/regex.h"
#include "base/text.h"

#include <QHostAddress>
#include <QNetworkInterface>

namespace vossik {

QList<LocalAddress> readLocalAddresses() {
    QList<LocalAddress> addresses;
    for (const QNetworkInterface& adapter : QNetworkInterface::allInterfaces()) {
        if (!adapter.flags().testFlag(QNetworkInterface::IsUp) ||
            adapter.flags().testFlag(QNetworkInterface::IsLoopBack))
            continue;
        for (const QNetworkAddressEntry& entry : adapter.addressEntries())
            if (entry.ip().protocol() == QAbstractSocket::IPv4Protocol)
                addresses += {adapter.humanReadableName(), entry.ip().toString()};
    }
    return addresses;
}

std::optional<QString> lanAddress(const QList<LocalAddress>& addresses) {
    static const QRegularExpression virtualAdapter =
        regex(u"(?<![a-z])(docker|veth|virtual|virtualbox|vnic|vmware|vbox|vmnet|vboxnet|virbr|wg|vethernet|"
              u"hyper-v|wsl|"
              u"tailscale|tun|utun|tap|zerotier|bridge|awdl|llw)(?![a-z])",
              QRegularExpression::CaseInsensitiveOption);
    std::optional<QString> other;
    for (const auto& [adapter, address] : addresses) {
        if (address.startsWith(u"127.") || address.startsWith(u"169.254.") || address.startsWith(u"0.") ||
            address == u"255.255.255.255")
            continue;
        if (!virtualAdapter.match(adapter).hasMatch())
            return address;
        if (!other)
            other = address;
    }
    return other;
}

bool isPrivateIpv4(const QString& address) {
    const QStringList parts = address.split(u'.');
    if (parts.size() != 4)
        return false;
    const int second = parts[1].toInt();
    return parts[0] == u"10" || (parts[0] == u"192" && second == 168) ||
           (parts[0] == u"172" && second >= 16 && second <= 31);
}

Task<std::optional<QString>> lookupPublicIp(HttpClient& http, QUrl url) {
    HttpRequest request = HttpRequest::get(std::move(url));
    request.timeLimit = std::chrono::seconds(10);
    try {
        const HttpResponse response = co_await http.send(request);
        const QString address = trimmed(response.text());
        // A hotel's sign-in page answers with 200 too.
        if (response.status == 200 && !QHostAddress(address).isNull())
            co_return address;
    } catch (const std::exception&) {
        // Whoever asks says that it cannot be had.
    }
    co_return std::nullopt;
}

} // namespace vossik
