// What the service tells its users, and which of it they have seen on this machine.
#pragma once

#include "base/async/clock.h"
#include "foundation/http_client.h"
#include "foundation/preferences_store.h"
#include "foundation/service_calls.h"
#include "identity/request_scope.h"
#include "support/announcement_content.h"

namespace vossik {

struct Notice {
    std::int64_t id = 0;
    QString title;
    AnnouncementContent content;
    std::optional<QDateTime> createdAt; // local time
    std::optional<QDateTime> updatedAt;

    static Notice fromJson(const Json& object);
};

class Announcements {
public:
    struct Services {
        ServiceCalls& calls;
        HttpClient& http;
        PreferencesStore& preferences;
        const SessionGeneration& session;
        const AirportConfig& airport;
        Clock& clock;
    };
    explicit Announcements(Services services)
        : m_services(std::move(services)) {}

    // As last told to this account; none before that.
    std::optional<QList<Notice>> known() const;
    // The same while nobody has to ask again.
    std::optional<QList<Notice>> fresh() const;
    // Asks the service. Fails as ServiceCalls does.
    Task<QList<Notice>> fetchNotices();
    // From where the service keeps its own, and nowhere else.
    Task<QByteArray> fetchPicture(QUrl link);

    // Not yet shown on this machine. One without a date is never new.
    bool isNew(const Notice& notice);
    Task<> markSeen(std::int64_t id);

private:
    QStringList& seen();

    const Services m_services;
    std::optional<QList<Notice>> m_notices;
    std::optional<RequestScope> m_toldTo;
    std::optional<std::chrono::system_clock::time_point> m_fetchedAt;
    std::optional<QStringList> m_seen; // identifiers; read when it is first asked for
};

} // namespace vossik
