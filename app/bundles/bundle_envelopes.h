// Policy bundles as they travel: the service signs the envelopes, the core opens them, and the client reads
// only what is written outside.
#pragma once

#include "bundles/bundle_status.h"

#include <chrono>
#include <map>

namespace vossik {

using Envelopes = std::vector<Json>;
// For each kind of payload the number up to which the client has it.
using BundleCursors = std::map<QString, std::int64_t>;
std::int64_t minCursor(const BundleCursors& cursors); // 0 for none

inline const QString killSwitchKind = QStringLiteral("kill_switch");

QString payloadKind(const Json& envelope); // empty when it tells none
std::int64_t sequenceOf(const Json& envelope);
QString bundleId(const Json& envelope);
bool isEngagedKillSwitch(const Json& envelope);
// Whose switch it is; none for all other envelopes.
std::optional<KillSwitchOwner> killSwitchOwner(const Json& envelope);
// Neither expired nor a kill switch that is off.
bool isLive(const Json& envelope, std::chrono::system_clock::time_point now);
// Written by the client itself for a switch that the core enforces.
bool isJournalOnly(const Json& envelope);
Json journalEnvelope(const KillSwitchOwner& owner);

// What the service says of its kill switches for this client, in all the scopes that it has looked at.
struct KillSwitchState {
    bool isEngaged = false;
    QStringList evaluatedScopes;

    // None unless the service answers for it.
    static std::optional<KillSwitchState> fromJson(const Json* value);
};

// One answer of the service: of each kind that has changed, all that holds now.
struct BundleFetchResponse {
    Envelopes envelopes;
    std::optional<std::int64_t> nextSinceSeq;
    BundleCursors nextSince;
    QStringList skippedKinds;
    std::optional<KillSwitchState> killSwitch;

    static BundleFetchResponse fromJson(const Json& object);
};

} // namespace vossik
