// What the service tells its users, and the chat with its support.
#pragma once

#include "shell/services/account_services.h"
#include "support/announcements.h"
#include "support/legacy_pictures.h"
#include "support/support_chat.h"
#include "support/support_pictures.h"

namespace vossik {

struct SupportServices {
private:
    const ClientPlace& m_place;
    StorageServices& m_storage;
    ServiceRoad& m_road;

public:
    // `readContext` tells how the client stands.
    SupportServices(const ClientPlace& place, StorageServices& storage, ServiceRoad& road,
                    std::function<Task<SupportContext>()> readContext)
        : m_place(place)
        , m_storage(storage)
        , m_road(road)
        , m_readContext(std::move(readContext)) {}

private:
    const std::function<Task<SupportContext>()> m_readContext;

public:
    Announcements announcements{{m_road.api, m_road.directHttp, m_storage.preferences, m_road.session,
                                 m_road.airport, m_storage.clock}};

    SupportPictures pictures{{.http = m_road.http,
                              .mutations = m_road.mutations,
                              .airport = m_road.airport,
                              .session = m_road.session,
                              .deviceId = m_road.readDeviceId,
                              .authority = [this] { return m_road.identity.identityRequestContext(true); },
                              .clock = m_storage.clock}};
    LegacyPictures legacyPictures{m_road.api, m_storage.print};
    SupportCache cache{m_storage.preferences, m_place.supportFolder, [this] { return readAccount(); }};
    SupportChat chat{
        {.accountBound = m_storage.accountBound,
         .calls = m_road.api,
         .cache = cache,
         .session = m_road.session,
         .airport = m_road.airport,
         .clock = m_storage.clock,
         .random = m_storage.random,
         .readContext = m_readContext,
         .send = [this](SupportChatMessage message,
                        QString session) { return send(std::move(message), std::move(session)); },
         .downloadPicture =
             [this](QString session, std::int64_t number) {
                 return pictureExchange().downloadImage(std::move(session), number);
             },
         .log = m_storage.log,
         .print = m_storage.print}};

private:
    PictureExchange& pictureExchange() {
        return m_road.isLegacy ? static_cast<PictureExchange&>(legacyPictures) : pictures;
    }
    Task<QString> readAccount();
    Task<Json> send(SupportChatMessage message, QString session);
};

} // namespace vossik
