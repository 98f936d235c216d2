// How fast traffic runs through each outbound right now, for the rows of the node list.
#pragma once

#include "base/async/notifier.h"
#include "core_bridge/cored_client.h"

namespace vossik {

class CoredTrafficRate {
public:
    // Bytes per second
    struct Rate {
        double upload = 0;
        double download = 0;

        bool operator==(const Rate&) const = default;
    };
    using Rates = std::map<QString, Rate>;

    // The core names the node in use "p0". Its rate is also filed under the tag that the node list knows it
    // by, which `connectedNodeTag` gives, or an empty text.
    CoredTrafficRate(CoredClient& client, std::function<QString()> connectedNodeTag, LogLine log);

    // Does nothing when it runs already, or when the daemon could not be started before.
    void start();
    void stop(bool stopsDaemon = false);
    const Notifier<Rates>& rates() const { return m_rates; }

private:
    void take(const TrafficSnapshot& snapshot);
    void reset();
    void log(const QString& line) const { m_log(QStringLiteral("[CoredTrafficRate] ") + line); }

    CoredClient& m_client;
    const std::function<QString()> m_connectedNodeTag;
    const LogLine m_log;
    bool m_isDisabled = false;
    std::optional<TrafficSnapshot> m_last;
    Notifier<Rates> m_rates;
    std::unique_ptr<TrafficStream> m_stream;
};

} // namespace vossik
