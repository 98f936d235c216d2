#include "tunnel/local_ports.h"

#include <arpa/inet.h>
#include <cerrno>
#include <sys/socket.h>
#include <unistd.h>

namespace vossik {

namespace {

struct BoundSocket {
    int socket = -1;
    int error = 0;
};

BoundSocket bindSocket(const char* address, int port) {
    sockaddr_in ipv4{.sin_family = AF_INET, .sin_port = htons(std::uint16_t(port))};
    sockaddr_in6 ipv6{.sin6_family = AF_INET6, .sin6_port = htons(std::uint16_t(port))};
    const bool isIpv4 = inet_pton(AF_INET, address, &ipv4.sin_addr) == 1;
    if (!isIpv4)
        inet_pton(AF_INET6, address, &ipv6.sin6_addr);

    const int socket = ::socket(isIpv4 ? AF_INET : AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (socket < 0)
        return {.error = errno};
    // Closed connections of the last core do not occupy the port.
    const int on = 1;
    setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    const int result = isIpv4 ? bind(socket, reinterpret_cast<const sockaddr*>(&ipv4), sizeof ipv4)
                              : bind(socket, reinterpret_cast<const sockaddr*>(&ipv6), sizeof ipv6);
    if (result == 0)
        return {.socket = socket};
    const int error = errno;
    close(socket);
    return {.error = error};
}

} // namespace

int tryToBind(const char* address, int port) {
    const BoundSocket bound = bindSocket(address, port);
    if (!bound.error)
        close(bound.socket);
    return bound.error;
}

bool isAddressInUse(int systemError) {
    return systemError == EADDRINUSE;
}

std::optional<qintptr> listenAlone(int port) {
    const BoundSocket bound = bindSocket("127.0.0.1", port);
    if (bound.error)
        return std::nullopt;
    if (listen(bound.socket, SOMAXCONN) == 0)
        return bound.socket;
    close(bound.socket);
    return std::nullopt;
}

void endSending(qintptr socket) {
    shutdown(int(socket), SHUT_WR);
}

void resetWhenClosed(qintptr socket) {
    const linger atOnce{.l_onoff = 1, .l_linger = 0};
    setsockopt(int(socket), SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
}

} // namespace vossik
