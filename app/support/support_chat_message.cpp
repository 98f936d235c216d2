/*
 * Turns chat messages into JSON and back, for the service's answers and the cache. Missing fields
 * get defaults, so reading a message does not fail for want of one.
 */
#include "support/support_chat_message.h"

namespace vossik {

SupportChatMessage SupportChatMessage::fromJson(const Json& object) {
    const auto text = [&object](const char* name, QString otherwise = {}) {
        return textOf(member(object, name)).value_or(std::move(otherwise));
    };
    // Lends its defaults: a message without a role counts as "system".
    const SupportChatMessage usual;
    return {.number = asInt(member(object, "seq")).value_or(0),
            .role = text("role", usual.role),
            .contentType = text("content_type", usual.contentType),
            .text = text("text"),
            .createdAt = text("created_at")};
}

Json SupportChatMessage::toJson() const {
    // Occasion, conversation, numberBefore and picture are not written and are lost on the way.
    return {{"seq", number},
            {"role", role},
            {"content_type", contentType},
            {"text", text},
            {"created_at", createdAt}};
}

QList<SupportChatMessage> supportMessagesIn(const Json* list) {
    QList<SupportChatMessage> messages;
    // Null, as for a missing member, gives an empty list.
    if (list && list->is_array())
        for (const Json& message : *list)
            if (message.is_object())
                messages += SupportChatMessage::fromJson(message);
    return messages;
}

} // namespace vossik
