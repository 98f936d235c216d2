#include "engine/plugins/connectivity.h"

#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include <winsock2.h>
#include <ws2tcpip.h>

#include <iphlpapi.h>
#include <netioapi.h>

namespace vossik {

namespace {

class WindowsConnectivity final : public Connectivity {
public:
    // The system calls on threads of its own.
    WindowsConnectivity() {
        auto onInterface = [](void* self, MIB_IPINTERFACE_ROW*, MIB_NOTIFICATION_TYPE) {
            static_cast<WindowsConnectivity*>(self)->readLater();
        };
        NotifyIpInterfaceChange(AF_UNSPEC, onInterface, this, FALSE, &m_interfaceNotification);
        // The way out comes after the interface, and is told of by itself. A tunnel sets many other routes.
        auto onRoute = [](void* self, MIB_IPFORWARD_ROW2* route, MIB_NOTIFICATION_TYPE) {
            if (route && route->DestinationPrefix.PrefixLength == 0)
                static_cast<WindowsConnectivity*>(self)->readLater();
        };
        NotifyRouteChange2(AF_UNSPEC, onRoute, this, FALSE, &m_routeNotification);
        kinds.set(read());
    }

    ~WindowsConnectivity() override {
        for (const HANDLE notification : {m_interfaceNotification, m_routeNotification})
            if (notification)
                CancelMibChangeNotify2(notification);
    }

private:
    void readLater() {
        QMetaObject::invokeMethod(&m_deliveries, [this] { kinds.set(read()); }, Qt::QueuedConnection);
    }

    static QList<ConnectivityKind> read() {
        constexpr ULONG flags = GAA_FLAG_INCLUDE_GATEWAYS | GAA_FLAG_SKIP_ANYCAST | GAA_FLAG_SKIP_MULTICAST |
                                GAA_FLAG_SKIP_DNS_SERVER | GAA_FLAG_SKIP_FRIENDLY_NAME;
        std::vector<std::byte> buffer;
        ULONG size = 16 * 1024;
        ULONG error = ERROR_BUFFER_OVERFLOW;
        for (int attempt = 0; attempt < 3 && error == ERROR_BUFFER_OVERFLOW; ++attempt) {
            buffer.resize(size);
            error = GetAdaptersAddresses(AF_UNSPEC, flags, nullptr,
                                         reinterpret_cast<IP_ADAPTER_ADDRESSES*>(buffer.data()), &size);
        }
        QList<ConnectivityKind> found;
        bool hasNetwork = false;
        if (error == ERROR_SUCCESS) {
            for (auto* adapter = reinterpret_cast<const IP_ADAPTER_ADDRESSES*>(buffer.data()); adapter;
                 adapter = adapter->Next) {
                const ConnectivityKind kind = kindOf(*adapter);
                if (adapter->OperStatus != IfOperStatusUp || kind == ConnectivityKind::None)
                    continue;
                // Adapters that only reach virtual machines have no gateway; those of VPNs need none.
                const bool leadsOut = adapter->FirstGatewayAddress || kind == ConnectivityKind::Vpn;
                if (leadsOut && !found.contains(kind))
                    found << kind;
                // A tunnel, like our own, stays up when the network below it has gone. While that is there,
                // the tunnel may have taken its gateway away, but not its lease.
                const bool hasLease = adapter->Dhcpv4Server.iSockaddrLength > 0;
                hasNetwork |= adapter->IfType != IF_TYPE_PROP_VIRTUAL && (leadsOut || hasLease);
            }
        }
        if (found.isEmpty() || !hasNetwork)
            found << ConnectivityKind::None;
        return found;
    }

    static ConnectivityKind kindOf(const IP_ADAPTER_ADDRESSES& adapter) {
        switch (adapter.IfType) {
        case IF_TYPE_SOFTWARE_LOOPBACK:
            return ConnectivityKind::None;
        case IF_TYPE_ETHERNET_CSMACD:
            return ConnectivityKind::Ethernet;
        case IF_TYPE_IEEE80211:
            return ConnectivityKind::Wifi;
        case 243: // mobile broadband, GSM and CDMA
        case 244:
            return ConnectivityKind::Mobile;
        case IF_TYPE_PPP:
        case IF_TYPE_PROP_VIRTUAL:
            return ConnectivityKind::Vpn;
        default:
            return ConnectivityKind::Other;
        }
    }

    HANDLE m_interfaceNotification = nullptr;
    HANDLE m_routeNotification = nullptr;
    QObject m_deliveries;
};

} // namespace

void registerConnectivity(Registrar& registrar) {
    registrar.publish(std::make_unique<WindowsConnectivity>());
}

} // namespace vossik
