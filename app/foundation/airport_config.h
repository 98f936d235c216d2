// The airport that the client serves now, for all who need to know.
#pragma once

#include "base/async/clock.h"
#include "base/async/notifier.h"
#include "foundation/airport_profile.h"

namespace vossik {

class AirportConfig {
public:
    // None before the service has told one.
    const std::optional<AirportProfile>& current() const { return m_current; }
    void setConfig(AirportProfile profile);
    // The same for one that the service's bootstrap gave, with the address that served it.
    void acceptConfig(AirportProfile profile, QString serviceOrigin);
    // The same where requests do not depend on who served the configuration: work that has begun goes on.
    void setConfig(AirportProfile profile, QString serviceOrigin);
    void clearConfig();
    // Told of every document that is set, also of one that equals the last.
    [[nodiscard]] Subscription listen(std::function<void(const AirportProfile&)> listener);

    // Empty for as long as nothing has chosen an airport.
    const QString& currentAirportId() const { return m_currentAirportId; }
    void setCurrentAirportId(QString id) { m_currentAirportId = std::move(id); }
    // The chosen airport, else the one that the client was built for.
    QString effectiveAirportId() const;

    // Where requests of the present airport go ("https://api.example"); none before it was accepted.
    std::optional<QString> serviceOrigin() const;
    // Grows when another configuration or address is accepted, so that work begun under the former can tell.
    std::uint64_t generation() const { return m_generation; }

private:
    std::optional<AirportProfile> m_current;
    QString m_serviceOrigin;
    std::uint64_t m_generation = 0;
    QString m_currentAirportId;
    Stream<AirportProfile> m_updates;
};

// An airport's document as it came, and when.
class CachedAirportConfig {
public:
    CachedAirportConfig() = default;
    CachedAirportConfig(Json config, std::chrono::system_clock::time_point obtainedAt);

    // However old it is.
    const std::optional<Json>& config() const { return m_config; }
    std::chrono::system_clock::time_point obtainedAt() const { return m_obtainedAt; }
    void clear() { *this = {}; }

private:
    std::optional<Json> m_config;
    std::chrono::system_clock::time_point m_obtainedAt;
};

} // namespace vossik
