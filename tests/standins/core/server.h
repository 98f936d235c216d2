// A local HTTP server for the tests.
#pragma once

#include "standins/core/asio.h"
#include <atomic>
#include <mutex>
#include <thread>

// Serves HTTP on a free loopback port from one thread of its own, with one coroutine that accepts
// and another for each connection. A connection gets a single answer and closes when its coroutine
// ends. The count of body bytes is atomic because tests read it from their own threads.
class Server {
public:
    // Answers "/<n>" with n bytes, and anything else with the whole request as it came.
    Server()
        : m_acceptor(m_loop, {boost::asio::ip::address_v4::loopback(), 0}) {
        // Spawned before the thread starts, since run() returns at once when there is no work.
        boost::asio::co_spawn(m_loop, accept(), boost::asio::detached);
        m_thread = std::thread([this] { m_loop.run(); });
    }
    ~Server() {
        m_loop.stop();
        m_thread.join();
    }

    int port() const { return m_acceptor.local_endpoint().port(); }
    std::string url(const std::string& path, const std::string& host = "localhost") const {
        return "http://" + host + ":" + std::to_string(port()) + path;
    }
    int64_t sent() const { return m_sent; }

private:
    standin::Async<> accept() {
        for (;;) {
            auto socket = co_await m_acceptor.async_accept(standin::awaited);
            boost::asio::co_spawn(m_loop, answer(std::move(socket)), boost::asio::detached);
        }
    }
    standin::Async<> answer(standin::tcp::socket socket) {
        std::string request;
        const auto buffer = boost::asio::dynamic_buffer(request);
        const size_t head =
            co_await boost::asio::async_read_until(socket, buffer, "\r\n\r\n", standin::awaited);
        // Without the header find() gives npos, which is never below head. The 16 skips
        // "Content-Length: ".
        if (const size_t length = request.find("Content-Length: "); length < head) {
            const size_t whole = head + std::strtoul(request.c_str() + length + 16, nullptr, 10);
            while (request.size() < whole)
                co_await boost::asio::async_read(socket, buffer, boost::asio::transfer_at_least(1),
                                                 standin::awaited);
        }
        // "/2000" gives 2000; "/path" gives 0, which means the echo.
        const size_t size = std::strtoul(request.c_str() + request.find('/') + 1, nullptr, 10);
        const std::string body = size ? std::string(std::min<size_t>(size, 65536), 'x') : request;
        const std::string start =
            "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(size ? size : body.size()) + "\r\n\r\n";
        co_await boost::asio::async_write(socket, boost::asio::buffer(start), standin::awaited);
        // The block is sent repeatedly: 150000 bytes go as 65536, 65536 and 18928.
        for (size_t left = size ? size : body.size(); left > 0;) {
            const size_t piece = std::min(left, body.size());
            co_await boost::asio::async_write(socket, boost::asio::buffer(body, piece), standin::awaited);
            left -= piece;
            // Counted after the write, so a client that stops reading stops the count.
            m_sent += piece;
        }
    }

    boost::asio::io_context m_loop{1};
    standin::tcp::acceptor m_acceptor;
    std::atomic<int64_t> m_sent = 0;
    std::thread m_thread;
};
