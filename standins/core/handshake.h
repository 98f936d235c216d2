// Reads what a local client asks of a SOCKS5 or HTTP proxy, and words the answers.
#pragma once

#include "dialler.h"
#include <boost/beast/core/flat_buffer.hpp>

namespace standin {

namespace beast = boost::beast;

struct Inbound {
    std::string tag;
    std::string protocol; // "socks", "http" or "mixed"
    tcp::endpoint endpoint;
    std::vector<std::pair<std::string, std::string>> accounts;
    bool freeLoopback = false;

    static Inbound read(const Json& entry);
    bool needsAccount(const Address& peer) const;
    bool accepts(const std::string& user, const std::string& password) const;
};

struct Request {
    enum class Kind { Socks, Tunnel, Plain };
    Kind kind = Kind::Socks;
    Target target;
    std::string head;                   // of a plain request: what the server gets first
    std::optional<uint64_t> bodyLength; // of a plain request: what follows; none: until the client ends
};

enum class Outcome { Connected, Blocked, Refused, Unreachable };

// Ends with an error, and has answered the client, when the request can't be served. Bytes that the client
// sent beyond its request stay in the buffer.
Async<Request> readRequest(tcp::socket& client, beast::flat_buffer& buffer, const Inbound& inbound);
std::string answerTo(const Request& request, Outcome outcome);

} // namespace standin
