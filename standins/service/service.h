// The stand-in for the airport's service: a TLS server with accounts, devices and nodes, for development and
// tests.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <vector>

namespace standin {

struct ServiceOptions {
    std::filesystem::path folder; // keeps its state and its root there; without one both end with the service
    uint16_t port = 0;            // any free one
    std::optional<uint16_t> controlPort; // takes the control requests of other processes
    std::string airport;                 // the build's own when empty
    bool isLegacy = false;               // it does not speak the new contract yet
};

// Answers from its own thread, so a test's event loop stays free for the client. All methods can be called
// from any thread.
class Service {
public:
    explicit Service(const ServiceOptions& options = {});
    ~Service();

    std::string origin() const;          // "https://127.0.0.1:<port>"
    bool isLegacy() const;               // as the options say
    std::string rootCertificate() const; // PEM; whoever trusts it trusts the service

    // Scripts faults and events, and tells what has happened: README.md lists what it takes.
    nlohmann::json control(const nlohmann::json& command);
    // What a correct client never does, such as a nonce that was used twice.
    std::vector<std::string> complaints();

private:
    struct Parts;
    std::unique_ptr<Parts> m_parts;
};

} // namespace standin
