// Compares traffic through the stand-in with direct traffic in one run, and prices two calls that the client
// makes all the time. Build it optimised: cmake --build build/run --target vlkcore_benchmark
#include "support.h"
#include "tests/standins/core/server.h"
#include "vlkcore.h"
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>

using namespace standin;

namespace {
int proxyPort = 0;

double secondsFor(const std::function<void()>& work) {
    const auto started = Clock::now();
    work();
    return std::chrono::duration<double>(Clock::now() - started).count();
}

Json take(char* text) {
    Json value = Json::parse(text);
    vlk_frs(text);
    return value;
}

// Fetches so many bytes from the server, through the proxy or directly.
void fetch(const Server& server, int64_t size, bool proxied) {
    asio::io_context loop;
    tcp::socket socket(loop);
    const int port = proxied ? proxyPort : server.port();
    socket.connect({asio::ip::address_v4::loopback(), static_cast<uint16_t>(port)});
    socket.set_option(tcp::no_delay(true));
    if (proxied) {
        std::string request("\5\1\0\5\1\0\1\x7f\0\0\1", 11);
        request += {char(server.port() >> 8), char(server.port() & 255)};
        std::array<char, 12> reply;
        asio::write(socket, asio::buffer(request));
        asio::read(socket, asio::buffer(reply));
    }
    asio::write(socket, asio::buffer("GET /" + std::to_string(size) + " HTTP/1.1\r\n\r\n"));
    static thread_local std::vector<char> piece(256 * 1024);
    error_code end;
    int64_t total = 0;
    while (!end) {
        total += socket.read_some(asio::buffer(piece), end);
    }
    if (total < size) {
        std::cerr << "only " << total << " of " << size << " bytes came\n";
        std::exit(1);
    }
}

int64_t residentKilobytes() {
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;) {
        if (word == "VmRSS:") {
            int64_t value = 0;
            status >> value;
            return value;
        }
    }
    return 0;
}

// Fetches directly and through the stand-in by turns, so that a busy machine disturbs both alike.
void compare(const char* what, int pairs, const Server& server, int64_t size) {
    std::vector<double> direct, proxied;
    for (int i = 0; i < pairs; ++i) {
        direct.push_back(secondsFor([&] { fetch(server, size, false); }));
        proxied.push_back(secondsFor([&] { fetch(server, size, true); }));
    }
    std::ranges::sort(direct);
    std::ranges::sort(proxied);
    std::cout << what << ": " << direct[pairs / 2] / proxied[pairs / 2] << " of the direct rate (medians "
              << direct[pairs / 2] * 1e3 << " ms directly, " << proxied[pairs / 2] * 1e3
              << " ms through the stand-in)\n";
}

void price(const char* what, int times, const std::function<void()>& call) {
    call();
    const double seconds = secondsFor([&] {
        for (int i = 0; i < times; ++i) {
            call();
        }
    });
    std::cout << what << ": " << seconds / times * 1e6 << " us\n";
}
} // namespace

int main() {
    const auto folder = std::filesystem::temp_directory_path() / ("vlkcore-benchmark-" + randomHex(4));
    std::filesystem::create_directories(folder);
    const Json configuration = {
        {"I", {{{"t", "b1"}, {"p", 0}, {"l", "127.0.0.1"}, {"c", "b1"}}}},
        {"O", {{{"c", "a2"}, {"t", "p0"}}, {{"c", "b3"}, {"t", "d0"}}, {{"c", "b4"}, {"t", "x0"}}}},
        {"R", {{"ds", "as"}, {"rl", {{{"ip", {"10.0.0.0/8"}}, {"ot", "d0"}}}}}}};
    if (vlk_setup(folder.string().c_str()) != 0 || vlk_begin(configuration.dump().c_str()) != 0) {
        std::cerr << vlk_last_error() << "\n";
        return 1;
    }
    proxyPort = take(vlk_capabilities())["inbound_family"]["active_listeners"][0]["port"];
    const Server server;

    fetch(server, 50'000'000, true);
    const int64_t before = residentKilobytes();
    compare("1 GB over one connection", 7, server, 1'000'000'000);
    std::cout << "memory grew by " << residentKilobytes() - before << " KB meanwhile\n";
    compare("connections, one after another", 3000, server, 100);
    price("vlk_capabilities", 5000, [] { vlk_frs(vlk_capabilities()); });
    const int port = vlk_cored_start(0);
    price("a snapshot from the daemon, connection included", 2000, [port] {
        asio::io_context loop;
        tcp::socket socket(loop);
        socket.connect({asio::ip::address_v4::loopback(), static_cast<uint16_t>(port)});
        asio::write(socket, asio::buffer(std::string("GET /api/v1/traffic HTTP/1.1\r\n\r\n")));
        std::string answer;
        error_code end;
        asio::read(socket, asio::dynamic_buffer(answer), end);
    });
    vlk_cored_stop();
    vlk_end();
    std::filesystem::remove_all(folder);
}
