#include "support.h"
#include <random>

namespace standin {

std::string encode(const Json& value) {
    return value.dump(-1, ' ', false, Json::error_handler_t::replace);
}

Json decode(const std::string& text) {
    Json value = Json::parse(text, nullptr, false);
    if (value.is_discarded()) {
        throw Failure("the text is not JSON in UTF-8");
    }
    return value;
}

std::string textOf(const Json& object, const char* key) {
    const auto found = object.is_object() ? object.find(key) : object.end();
    return found != object.end() && found->is_string() ? found->get<std::string>() : std::string();
}

int64_t numberOf(const Json& object, const char* key, int64_t fallback) {
    const auto found = object.is_object() ? object.find(key) : object.end();
    return found != object.end() && found->is_number_integer() ? found->get<int64_t>() : fallback;
}

bool flagOf(const Json& object, const char* key) {
    const auto found = object.is_object() ? object.find(key) : object.end();
    return found != object.end() && found->is_boolean() && found->get<bool>();
}

std::string lowerCase(std::string text) {
    for (char& unit : text) {
        if (unit >= 'A' && unit <= 'Z') {
            unit += 'a' - 'A';
        }
    }
    return text;
}

std::string hexText(const unsigned char* bytes, size_t size) {
    std::string text;
    for (size_t i = 0; i < size; ++i) {
        text += "0123456789abcdef"[bytes[i] >> 4];
        text += "0123456789abcdef"[bytes[i] & 15];
    }
    return text;
}

int64_t unixMilliseconds() {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

std::string randomHex(size_t bytes) {
    thread_local std::mt19937_64 generator{std::random_device{}()};
    std::string text;
    while (text.size() < bytes * 2) {
        text += "0123456789abcdef"[generator() % 16];
    }
    return text;
}

} // namespace standin
