#include "engine/plugins/connectivity.h"

#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include <QNetworkInterface>
#include <QSocketNotifier>
#include <linux/rtnetlink.h>
#include <sys/socket.h>
#include <unistd.h>

namespace vossik {

namespace {

class LinuxConnectivity final : public Connectivity {
public:
    LinuxConnectivity()
        : m_socket(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE))
        , m_notifier(m_socket, QSocketNotifier::Read)
        , m_known(kinds()) {
        sockaddr_nl address{};
        address.nl_family = AF_NETLINK;
        address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
        bind(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        connect(&m_notifier, &QSocketNotifier::activated, this, [this] {
            char messages[8192];
            while (recv(m_socket, messages, sizeof messages, 0) > 0) {
            }
            if (const auto now = kinds(); std::exchange(m_known, now) != now)
                Q_EMIT kindsChanged();
        });
    }

    ~LinuxConnectivity() override {
        m_notifier.setEnabled(false);
        close(m_socket);
    }

    QList<ConnectivityKind> kinds() const override {
        QList<ConnectivityKind> found;
        for (const QNetworkInterface& interface : QNetworkInterface::allInterfaces()) {
            const auto flags = interface.flags();
            if (!flags.testFlags(QNetworkInterface::IsUp | QNetworkInterface::IsRunning) ||
                flags.testFlag(QNetworkInterface::IsLoopBack) || interface.addressEntries().isEmpty())
                continue;
            const ConnectivityKind kind = kindOf(interface);
            if (!found.contains(kind))
                found << kind;
        }
        return found.isEmpty() ? QList{ConnectivityKind::None} : found;
    }

private:
    static ConnectivityKind kindOf(const QNetworkInterface& interface) {
        switch (interface.type()) {
        case QNetworkInterface::Ethernet:
            return ConnectivityKind::Ethernet;
        case QNetworkInterface::Wifi:
            return ConnectivityKind::Wifi;
        case QNetworkInterface::Ppp:
        case QNetworkInterface::Virtual:
            return ConnectivityKind::Vpn;
        default:
            return ConnectivityKind::Other;
        }
    }

    int m_socket;
    QSocketNotifier m_notifier;
    QList<ConnectivityKind> m_known;
};

} // namespace

void registerConnectivity(Registrar& registrar) {
    registrar.publish(std::make_unique<LinuxConnectivity>());
}

} // namespace vossik
