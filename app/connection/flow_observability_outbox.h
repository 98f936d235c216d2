// Keeps the flows that are on their way to the service, and which ones it has, over crashes and restarts.
#pragma once

#include "base/json.h"
#include "foundation/stored_key.h"

namespace vossik {

struct FlowBatch {
    QString payloadId; // by which the service counts it once
    Json events = Json::array();
    std::int64_t pendingTotal = 0; // that the core holds, these included
    std::int64_t ringDroppedTotal = 0;
    bool exactAckSupported = false;

    QStringList recordKeys() const;
};

struct FlowOutboxState {
    std::optional<FlowBatch> pending;
    QStringList acknowledgedKeys; // of records that the service has, the oldest first
    // Whose flows they are; empty for nobody's.
    QString accountScope;
};

class FlowObservabilityOutbox {
public:
    static constexpr qsizetype mostKeys = 4096;
    // The scope of an account that nobody can name any more.
    static constexpr QStringView unscoped = u"legacy-unscoped";

    // `key` is storedNames::errorJournalKey, shared with the error journal.
    FlowObservabilityOutbox(RandomSource& random, StoredKey& key, const QString& folder);

    // All fail with a StateError or SystemError. What is asked for one after the other happens in that order.

    // Fails with a FormatError too, when the file is damaged.
    Task<FlowOutboxState> read();
    Task<> write(FlowOutboxState state);
    // A damaged file, which then lies beside its place until clear().
    Task<> putAside();
    Task<> clear();

private:
    Task<FlowOutboxState> readNow();
    Task<> writeNow(FlowOutboxState state);

    RandomSource& m_random;
    StoredKey& m_key;
    const QString m_file;
    Serial m_steps;
};

} // namespace vossik
