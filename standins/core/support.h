// What all files of the stand-in share: JSON, failures that carry a status, time and random identifiers.
#pragma once

#include <chrono>
#include <cstdint>
#include <nlohmann/json.hpp>
#include <stdexcept>
#include <string>

namespace standin {

using Json = nlohmann::json;
using Clock = std::chrono::steady_clock;

inline constexpr const char* version = "2.18.1+standin";

// Ends a call with this status; its text becomes the last error of the calling thread.
class Failure : public std::runtime_error {
public:
    explicit Failure(const std::string& text, int status = -1)
        : std::runtime_error(text)
        , m_status(status) {}
    int status() const { return m_status; }

private:
    int m_status;
};

// Peers' texts may hold bytes that are no UTF-8; they are replaced, never fatal.
std::string encode(const Json& value);
Json decode(const std::string& text);

// Members of an object by their type; anything else, or no object at all, gives the fallback.
std::string textOf(const Json& object, const char* key);
int64_t numberOf(const Json& object, const char* key, int64_t fallback = 0);
bool flagOf(const Json& object, const char* key);

std::string lowerCase(std::string text); // of ASCII letters alone
std::string hexText(const unsigned char* bytes, size_t size);
int64_t unixMilliseconds();
std::string randomHex(size_t bytes);

} // namespace standin
