#include "handshake.h"
#include <algorithm>
#include <boost/beast/http.hpp>
#include <limits>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <sstream>

namespace standin {

namespace http = beast::http;

namespace {
[[noreturn]] void refuse(const std::string& why) {
    throw boost::system::system_error(asio::error::invalid_argument, why);
}

Async<std::string> take(tcp::socket& client, beast::flat_buffer& buffer, size_t count) {
    while (buffer.size() < count) {
        buffer.commit(co_await client.async_read_some(buffer.prepare(4096), awaited));
    }
    const std::string bytes(static_cast<const char*>(buffer.data().data()), count);
    buffer.consume(count);
    co_return bytes;
}

Async<> send(tcp::socket& client, std::string text) {
    co_await asio::async_write(client, asio::buffer(text), awaited);
}

uint16_t portOf(const std::string& text) {
    if (text.empty() || text.size() > 5 || text.find_first_not_of("0123456789") != std::string::npos ||
        std::stoi(text) > 65535) {
        refuse("\"" + text + "\" is no port");
    }
    return static_cast<uint16_t>(std::stoi(text));
}

// "host:port", "[address]:port", or either without the port.
Target parseAuthority(const std::string& text, uint16_t defaultPort) {
    const size_t bracket = text.starts_with('[') ? text.find(']') : std::string::npos;
    const size_t colon = text.find(':', bracket == std::string::npos ? 0 : bracket);
    Target target{bracket == std::string::npos ? text.substr(0, colon) : text.substr(1, bracket - 1),
                  defaultPort};
    if (colon != std::string::npos) {
        target.port = portOf(text.substr(colon + 1));
    }
    return target;
}

Async<Request> readSocks(tcp::socket& client, beast::flat_buffer& buffer, const Inbound& inbound) {
    const std::string greeting = co_await take(client, buffer, 2);
    const std::string methods = co_await take(client, buffer, static_cast<unsigned char>(greeting[1]));
    const bool needed = inbound.needsAccount(client.remote_endpoint().address());
    if (!needed && methods.find('\0') != std::string::npos) {
        co_await send(client, {"\5\0", 2});
    } else if (methods.find('\2') != std::string::npos) {
        co_await send(client, "\5\2");
        const std::string user = co_await take(client, buffer, 2);
        const std::string name = co_await take(client, buffer, static_cast<unsigned char>(user[1]));
        const std::string length = co_await take(client, buffer, 1);
        const std::string password = co_await take(client, buffer, static_cast<unsigned char>(length[0]));
        if (needed && !inbound.accepts(name, password)) {
            co_await send(client, "\1\1");
            refuse("wrong account");
        }
        co_await send(client, {"\1\0", 2});
    } else {
        co_await send(client, "\5\xff");
        refuse("no account given");
    }

    const std::string head = co_await take(client, buffer, 4);
    Request request;
    if (head[3] == 1) {
        const std::string bytes = co_await take(client, buffer, 4);
        asio::ip::address_v4::bytes_type address;
        std::ranges::copy(bytes, address.begin());
        request.target.host = asio::ip::address_v4(address).to_string();
    } else if (head[3] == 4) {
        const std::string bytes = co_await take(client, buffer, 16);
        asio::ip::address_v6::bytes_type address;
        std::ranges::copy(bytes, address.begin());
        request.target.host = asio::ip::address_v6(address).to_string();
    } else if (head[3] == 3) {
        const std::string length = co_await take(client, buffer, 1);
        request.target.host = co_await take(client, buffer, static_cast<unsigned char>(length[0]));
    }
    const std::string port = co_await take(client, buffer, 2);
    request.target.port =
        static_cast<uint16_t>(static_cast<unsigned char>(port[0]) << 8 | static_cast<unsigned char>(port[1]));
    if (head[1] != 1 || !isHostName(request.target.host)) {
        // 7: command not supported; 8: address type not supported
        const char code = head[1] != 1 ? 7 : 8;
        co_await send(client, std::string{'\5', code, '\0', '\1'} + std::string(6, '\0'));
        refuse("unsupported SOCKS request");
    }
    co_return request;
}

std::string statusLine(const char* status, const char* more = "") {
    return std::string("HTTP/1.1 ") + status + "\r\n" + more +
           "Connection: close\r\nContent-Length: 0\r\n\r\n";
}

bool hasAccount(const Inbound& inbound, const std::string& header) {
    if (!beast::iequals(header.substr(0, 6), "basic ")) {
        return false;
    }
    std::string encoded = header.substr(6);
    encoded.erase(std::remove(encoded.begin(), encoded.end(), ' '), encoded.end());
    std::string plain(encoded.size() + 3, '\0');
    const int length = EVP_DecodeBlock(reinterpret_cast<unsigned char*>(plain.data()),
                                       reinterpret_cast<const unsigned char*>(encoded.data()),
                                       static_cast<int>(encoded.size()));
    const auto padding = std::ranges::count(encoded, '=');
    if (length < padding) {
        return false;
    }
    plain.resize(length - padding);
    const size_t colon = plain.find(':');
    return colon != std::string::npos && inbound.accepts(plain.substr(0, colon), plain.substr(colon + 1));
}

Async<Request> readHttp(tcp::socket& client, beast::flat_buffer& buffer, const Inbound& inbound) {
    http::request_parser<http::empty_body> parser;
    parser.header_limit(64 * 1024);
    parser.body_limit(std::numeric_limits<uint64_t>::max());
    co_await http::async_read_header(client, buffer, parser, awaited);
    auto message = parser.get();
    if (inbound.needsAccount(client.remote_endpoint().address()) &&
        !hasAccount(inbound, std::string(message[http::field::proxy_authorization]))) {
        co_await send(client, statusLine("407 Proxy Authentication Required",
                                         "Proxy-Authenticate: Basic realm=\"proxy\"\r\n"));
        refuse("no account given");
    }

    Request request;
    std::string target = message.target().to_string();
    std::string wrong;
    try {
        if (message.method() == http::verb::connect) {
            request.kind = Request::Kind::Tunnel;
            request.target = parseAuthority(target, 443);
        } else if (beast::iequals(target.substr(0, 7), "http://")) {
            request.kind = Request::Kind::Plain;
            const size_t path = std::min(target.find_first_of("/?#", 7), target.size());
            const std::string authority = target.substr(7, path - 7);
            request.target = parseAuthority(authority.substr(authority.find('@') + 1), 80);
            target = target.substr(path);
        } else {
            refuse("not a proxy request");
        }
        if (!isHostName(request.target.host)) {
            refuse("no usable host name");
        }
    } catch (const std::exception& failure) {
        wrong = failure.what();
    }
    if (!wrong.empty()) {
        co_await send(client, statusLine("400 Bad Request"));
        refuse(wrong);
    }
    if (request.kind == Request::Kind::Plain) {
        // One request a connection: the next one may be for another server.
        message.target(target.starts_with('/') ? target : "/" + target);
        message.erase(http::field::proxy_authorization);
        message.erase(http::field::proxy_connection);
        message.erase(http::field::keep_alive);
        message.set(http::field::connection, "close");
        std::ostringstream head;
        head << message.base();
        request.head = head.str();
        if (!parser.chunked()) {
            request.bodyLength = parser.content_length().value_or(0);
        }
    }
    co_return request;
}
} // namespace

Inbound Inbound::read(const Json& entry) {
    Inbound inbound;
    inbound.tag = textOf(entry, "t");
    const std::string code = textOf(entry, "c");
    inbound.protocol = code == "b1" ? "socks" : code == "b2" ? "http" : code;
    const auto address = parseAddress(textOf(entry, "l"));
    const int64_t port = numberOf(entry, "p", -1);
    if (inbound.tag.empty() || !address || port < 0 || port > 65535 ||
        (inbound.protocol != "socks" && inbound.protocol != "http" && inbound.protocol != "mixed")) {
        throw Failure("inbound \"" + inbound.tag + "\" lacks a usable protocol, address or port");
    }
    inbound.endpoint = {*address, static_cast<uint16_t>(port)};
    const Json settings = entry.value("s", Json::object());
    inbound.freeLoopback = flagOf(settings, "noauth_loopback");
    if (settings.contains("accounts")) {
        for (const Json& account : settings["accounts"]) {
            inbound.accounts.emplace_back(textOf(account, "user"), textOf(account, "pass"));
        }
    }
    if (inbound.accounts.empty() && textOf(settings, "au") == "password") {
        throw Failure("inbound \"" + inbound.tag + "\" demands a password and names no account");
    }
    return inbound;
}

bool Inbound::needsAccount(const Address& peer) const {
    return !accounts.empty() && !(freeLoopback && peer.is_loopback());
}

bool Inbound::accepts(const std::string& user, const std::string& password) const {
    const auto same = [](const std::string& a, const std::string& b) {
        return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
    };
    return std::ranges::any_of(accounts, [&](const auto& account) {
        return same(account.first, user) && same(account.second, password);
    });
}

Async<Request> readRequest(tcp::socket& client, beast::flat_buffer& buffer, const Inbound& inbound) {
    buffer.commit(co_await client.async_read_some(buffer.prepare(4096), awaited));
    const bool socks = *static_cast<const char*>(buffer.data().data()) == 5;
    if (inbound.protocol != "mixed" && socks != (inbound.protocol == "socks")) {
        refuse("not the protocol of this port");
    }
    co_return socks ? co_await readSocks(client, buffer, inbound)
                    : co_await readHttp(client, buffer, inbound);
}

std::string answerTo(const Request& request, Outcome outcome) {
    if (request.kind == Request::Kind::Socks) {
        static constexpr char codes[] = {0, 2, 5, 4};
        return std::string{'\5', codes[static_cast<int>(outcome)], '\0', '\1'} + std::string(6, '\0');
    }
    switch (outcome) {
    case Outcome::Connected:
        return request.kind == Request::Kind::Tunnel ? "HTTP/1.1 200 Connection established\r\n\r\n" : "";
    case Outcome::Blocked:
        return statusLine("403 Forbidden");
    case Outcome::Refused:
        return statusLine("502 Bad Gateway");
    default:
        return statusLine("504 Gateway Timeout");
    }
}

} // namespace standin
