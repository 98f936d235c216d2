#include "shell/services/support_services.h"

namespace vossik {

Task<QString> SupportServices::readAccount() {
    co_return m_road.airport.effectiveAirportId() + u'/' +
        (co_await m_road.identity.readAccountOwner()).value_or(QString());
}

Task<Json> SupportServices::send(SupportChatMessage message, QString session) {
    if (message.isPicture())
        return pictureExchange().uploadImage(message.picture, session, message.occasion);
    return m_road.api.requestFor(message.occasion, QStringLiteral("cs.send"),
                                 {{"session_uuid", session}, {"text", message.text}});
}

} // namespace vossik
