#include "tunnel/local_ports.h"

#include <winsock2.h>

#include <ws2tcpip.h>

namespace vossik {

namespace {

struct BoundSocket {
    SOCKET socket = INVALID_SOCKET;
    int error = 0;
};

BoundSocket bindSocket(const char* address, int port, bool isAlone) {
    // Winsock stays started for as long as the program runs.
    static const int startError = [] {
        WSADATA data;
        return WSAStartup(MAKEWORD(2, 2), &data);
    }();
    if (startError)
        return {.error = startError};
    sockaddr_in ipv4{};
    ipv4.sin_family = AF_INET;
    ipv4.sin_port = htons(u_short(port));
    sockaddr_in6 ipv6{};
    ipv6.sin6_family = AF_INET6;
    ipv6.sin6_port = htons(u_short(port));
    const bool isIpv4 = inet_pton(AF_INET, address, &ipv4.sin_addr) == 1;
    if (!isIpv4)
        inet_pton(AF_INET6, address, &ipv6.sin6_addr);

    // A program that the client starts must not keep the port.
    const SOCKET socket = WSASocketW(isIpv4 ? AF_INET : AF_INET6, SOCK_STREAM, 0, nullptr, 0,
                                     WSA_FLAG_OVERLAPPED | WSA_FLAG_NO_HANDLE_INHERIT);
    if (socket == INVALID_SOCKET)
        return {.error = WSAGetLastError()};
    // Without this, Windows lets two programs share a port. With it, connections of the last core that are
    // not wholly closed may occupy it.
    const BOOL on = isAlone;
    setsockopt(socket, SOL_SOCKET, SO_EXCLUSIVEADDRUSE, reinterpret_cast<const char*>(&on), sizeof on);
    const int result = isIpv4 ? bind(socket, reinterpret_cast<const sockaddr*>(&ipv4), sizeof ipv4)
                              : bind(socket, reinterpret_cast<const sockaddr*>(&ipv6), sizeof ipv6);
    if (result == 0)
        return {.socket = socket};
    const int error = WSAGetLastError();
    closesocket(socket);
    return {.error = error};
}

} // namespace

int tryToBind(const char* address, int port) {
    const BoundSocket bound = bindSocket(address, port, false);
    if (!bound.error)
        closesocket(bound.socket);
    return bound.error;
}

bool isAddressInUse(int systemError) {
    return systemError == WSAEADDRINUSE;
}

std::optional<qintptr> listenAlone(int port) {
    const BoundSocket bound = bindSocket("127.0.0.1", port, true);
    if (bound.error)
        return std::nullopt;
    if (listen(bound.socket, SOMAXCONN) == 0)
        return qintptr(bound.socket);
    closesocket(bound.socket);
    return std::nullopt;
}

void endSending(qintptr socket) {
    shutdown(SOCKET(socket), SD_SEND);
}

void resetWhenClosed(qintptr socket) {
    const linger atOnce{.l_onoff = 1, .l_linger = 0};
    setsockopt(SOCKET(socket), SOL_SOCKET, SO_LINGER, reinterpret_cast<const char*>(&atOnce), sizeof atOnce);
}

} // namespace vossik
