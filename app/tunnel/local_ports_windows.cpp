#include "tunnel/local_ports.h"

#include <winsock2.h>

#include <ws2tcpip.h>

namespace vossik {

// The event loop has its sockets from Qt, which has started Winsock by then; a further start is free.
int tryToBind(const char* address, int port) {
    WSADATA data;
    if (const int error = WSAStartup(MAKEWORD(2, 2), &data))
        return error;
    sockaddr_in ipv4{};
    ipv4.sin_family = AF_INET;
    ipv4.sin_port = htons(u_short(port));
    sockaddr_in6 ipv6{};
    ipv6.sin6_family = AF_INET6;
    ipv6.sin6_port = htons(u_short(port));
    const bool isIpv4 = inet_pton(AF_INET, address, &ipv4.sin_addr) == 1;
    if (!isIpv4)
        inet_pton(AF_INET6, address, &ipv6.sin6_addr);

    int error = 0;
    const SOCKET socket = ::socket(isIpv4 ? AF_INET : AF_INET6, SOCK_STREAM, 0);
    if (socket == INVALID_SOCKET) {
        error = WSAGetLastError();
    } else {
        // Without this, Windows lets two programs share a port.
        const BOOL on = TRUE;
        setsockopt(socket, SOL_SOCKET, SO_EXCLUSIVEADDRUSE, reinterpret_cast<const char*>(&on), sizeof on);
        const int result = isIpv4 ? bind(socket, reinterpret_cast<const sockaddr*>(&ipv4), sizeof ipv4)
                                  : bind(socket, reinterpret_cast<const sockaddr*>(&ipv6), sizeof ipv6);
        if (result != 0)
            error = WSAGetLastError();
        closesocket(socket);
    }
    WSACleanup();
    return error;
}

bool isAddressInUse(int systemError) {
    return systemError == WSAEADDRINUSE;
}

} // namespace vossik
