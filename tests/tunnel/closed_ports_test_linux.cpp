#include "tunnel/closed_ports.h"

#include "tests/support/async.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace vossik {

// Windows always looks at a port as Linux does here, without SO_REUSEADDR.
TEST(ClosedPorts, AreFreeAtOnceAlthoughAProgramKeepsItsConnection) {
    ClosedPorts ports;
    const int port = ports.closeAny();
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(std::uint16_t(port))};
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int program = socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(connect(program, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    char answer;
    runUntil([&] { return recv(program, &answer, 1, MSG_DONTWAIT) == 0; });

    ports.open({port});
    const int core = socket(AF_INET, SOCK_STREAM, 0);
    EXPECT_EQ(bind(core, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    close(core);
    close(program);
}

} // namespace vossik
