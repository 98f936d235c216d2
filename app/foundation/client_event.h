// One event of the client that the service learns of, and the forms in which it is sent and kept.
#pragma once

#include "base/enumeration.h"
#include "base/json.h"

#include <chrono>

namespace vossik {

VOSSIK_ENUMERATION(ClientEventType, operationalError, connectionSessionStart, connectionSessionConnected,
                   connectionSessionFailed, connectionSessionEnded, certificatePinningFailed);
VOSSIK_ENUMERATION(EventLevel, info, warning, error);

// "operational_error", …
QString wireText(ClientEventType type);
EventLevel defaultLevel(ClientEventType type);

struct ClientEvent {
    QString id; // makeIdentifier(u"event", …)
    std::optional<std::int64_t> sequence;
    QString deviceId;
    ClientEventType type = ClientEventType::operationalError;
    std::optional<EventLevel> level;
    std::chrono::system_clock::time_point time;
    Json data; // an object, or null
    std::optional<QString> traceId;
    std::optional<QString> userId;
    bool isRealtime = false;

    Json singleEvent() const;
    // Of a batch, which names the device once.
    Json batchElement() const;
    // As the outbox keeps it, with a level in any case.
    Json outboxRecord() const;
};

} // namespace vossik
