// A message of the support chat.
#pragma once

#include "base/json.h"

namespace vossik {

struct SupportChatMessage {
    std::int64_t number = 0; // within its conversation; 0 for one that the service does not have
    QString role = QStringLiteral("system"); // or "user", "agent", "ai"
    QString contentType = QStringLiteral("text");
    QString text;
    QString createdAt; // as the service writes it
    // Of one that the service has not taken: under which operation it goes out, now and when it is repeated.
    QString occasion;
    QString conversation;          // that it was sent to
    std::int64_t numberBefore = 0; // the last that was known there
    QByteArray picture;

    static SupportChatMessage fromJson(const Json& object);
    Json toJson() const;

    bool isOwn() const { return role == u"user"; }
    bool isPicture() const { return contentType == u"image"; }
    bool hasFailed() const { return !occasion.isEmpty(); }
    bool operator==(const SupportChatMessage&) const = default;
};

// What a list holds, leaving out what is no message.
QList<SupportChatMessage> supportMessagesIn(const Json* list);

} // namespace vossik
