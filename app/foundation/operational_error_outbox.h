// Keeps events that the service must learn of until it has confirmed them, over crashes and restarts.
#pragma once

#include "base/async/clock.h"
#include "base/json.h"
#include "foundation/stored_key.h"

namespace vossik {

// An encrypted journal: every change is a line at its end, and now and then it is written anew without what
// was confirmed. Operations run one after the other; what the disk refuses is a SystemError for their
// callers.
class OperationalErrorOutbox {
public:
    // `key` is storedNames::errorJournalKey, shared with the error journal.
    OperationalErrorOutbox(Clock& clock, RandomSource& random, StoredKey& key, const QString& folder,
                           LogLine print);

    // Keeps an event once. One without an "event_id" gets one. An event that the service would not take is an
    // ArgumentError; too large a one, or one more than 256, a StateError.
    Task<> putEvent(Json event);
    Task<> acknowledgeEvent(QString eventId);
    // The oldest events, 1 to 100 of them.
    Task<std::vector<Json>> pendingEvents(int limit);
    // Forgets all events, as on a change of the account.
    Task<> clear();

private:
    Task<> put(Json event);
    Task<> acknowledge(QString eventId);
    Task<std::vector<Json>> pending(int limit);
    Task<> removeFiles();
    Task<std::vector<Json>> replay();
    Task<> append(Json record, std::vector<Json> events);

    Clock& m_clock;
    RandomSource& m_random;
    StoredKey& m_key;
    const QString m_file;
    const LogLine m_print;
    Serial m_queue;
};

} // namespace vossik
