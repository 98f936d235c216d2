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
    WindowsConnectivity() {
        kinds.set(read());
        // Called on a thread of the system's.
        auto onChange = [](void* self, MIB_IPINTERFACE_ROW*, MIB_NOTIFICATION_TYPE) {
            auto* connectivity = static_cast<WindowsConnectivity*>(self);
            QMetaObject::invokeMethod(
                &connectivity->m_deliveries, [connectivity] { connectivity->kinds.set(read()); },
                Qt::QueuedConnection);
        };
        NotifyIpInterfaceChange(AF_UNSPEC, onChange, this, FALSE, &m_notification);
    }

    ~WindowsConnectivity() override {
        if (m_notification)
            CancelMibChangeNotify2(m_notification);
    }

private:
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
        bool leadsAnywhere = false;
        if (error == ERROR_SUCCESS) {
            for (auto* adapter = reinterpret_cast<const IP_ADAPTER_ADDRESSES*>(buffer.data()); adapter;
                 adapter = adapter->Next) {
                const ConnectivityKind kind = kindOf(*adapter);
                // Adapters that only reach virtual machines have no gateway; those of VPNs need none.
                const bool leadsOut = adapter->FirstGatewayAddress || kind == ConnectivityKind::Vpn;
                if (adapter->OperStatus != IfOperStatusUp || kind == ConnectivityKind::None || !leadsOut)
                    continue;
                // A tunnel, like our own, stays up when the network below it has gone.
                leadsAnywhere |= adapter->IfType != IF_TYPE_PROP_VIRTUAL;
                if (!found.contains(kind))
                    found << kind;
            }
        }
        if (!leadsAnywhere)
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

    HANDLE m_notification = nullptr;
    QObject m_deliveries;
};

} // namespace

void registerConnectivity(Registrar& registrar) {
    registrar.publish(std::make_unique<WindowsConnectivity>());
}

} // namespace vossik
