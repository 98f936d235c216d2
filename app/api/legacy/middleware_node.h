// One gateway to a service that does not speak the new contract yet.
#pragma once

#include "base/json.h"

#include <chrono>

namespace vossik {

struct MiddlewareNode {
    QString url;
    std::int64_t latency = -1; // milliseconds of the last good check; -1 when it is not known
    std::optional<std::chrono::system_clock::time_point> lastCheck;
    bool isHealthy = true;
    std::int64_t failCount = 0; // in a row
    // The service itself has named it. Earlier releases took the word of anybody on the way, and stored no
    // mark.
    bool isVouchedFor = false;
    // Of a request, on the steady clock; not stored.
    std::optional<std::chrono::nanoseconds> lastValidatedSuccess = {};

    // Fails with a TypeError.
    static MiddlewareNode fromJson(const Json& row);
    Json toJson() const;

    bool isUsable() const { return isHealthy && latency > 0; }
    void noteFailure(std::chrono::system_clock::time_point now);
};

// Without blanks around it and slashes at its end; none for what is no plain address of a server.
std::optional<QString> middlewareUrl(const QString& text);
// Whoever listens on the way to any other address reads all that is not sealed, and can answer in its place.
bool isSecure(const QString& url);
// As logs have an address that somebody else wrote.
QString shortenedUrl(const QString& url);

} // namespace vossik
