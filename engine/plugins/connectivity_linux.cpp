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
        , m_notifier(m_socket, QSocketNotifier::Read) {
        sockaddr_nl address{};
        address.nl_family = AF_NETLINK;
        address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
        bind(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        kinds.set(read());
        QObject::connect(&m_notifier, &QSocketNotifier::activated, [this] {
            char messages[8192];
            while (recv(m_socket, messages, sizeof messages, 0) > 0) {
            }
            kinds.set(read());
        });
    }

    ~LinuxConnectivity() override {
        m_notifier.setEnabled(false);
        close(m_socket);
    }

private:
    static QList<ConnectivityKind> read() {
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
};

} // namespace

void registerConnectivity(Registrar& registrar) {
    registrar.publish(std::make_unique<LinuxConnectivity>());
}

} // namespace vossik
