// Rules for the texts that say where a subscription comes from: what may be stored, logged or reused.
#pragma once

#include "base/async/clock.h"

#include <QString>

namespace vossik {

// What follows this prefix is no address but the subscription's content itself.
inline constexpr QStringView rawContentPrefix = u"tolv-v2-raw://";

// Whether the text begins like a link to a node, in any letter case.
bool isShareLink(QStringView text);

// Whether a web address holds, or may hold, what grants access to the subscription.
bool urlCarriesSecret(const QString& url);
// Whether the source may be written to disk in the clear.
bool isPersistableSubscriptionUrl(const QString& source);
// The source without its secrets, for the log.
QString redactSubscriptionUrl(const QString& source);

// Equal for sources that give the same content: 64 hexadecimal digits.
QString subscriptionIdentity(const QString& source, const QString& airportId);

// Holds the source of the signed-in account's subscription for 12 hours, in memory alone.
class SubscriptionUrlSlot {
public:
    explicit SubscriptionUrlSlot(Clock& clock)
        : m_clock(clock) {}

    void rememberSubscriptionUrl(const QString& source);
    std::optional<QString> recentSubscriptionUrl();
    void clearSubscriptionUrl() { m_entry.reset(); }

private:
    struct Entry {
        QString source;
        std::chrono::system_clock::time_point storedAt;
    };
    Clock& m_clock;
    std::optional<Entry> m_entry;
};

} // namespace vossik
