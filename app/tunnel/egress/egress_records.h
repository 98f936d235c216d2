// What the client writes down of a switch to another node, so that a later start can bring it to an end.
#pragma once

#include "base/json.h"
#include "foundation/enumerations.h"

#include <vector>

namespace vossik {

// How far a switch has got: it is to be made, the core is ready for it, the core has made it, and the client
// has taken it over.
using EgressIntentPhase = TransactionalEgressRecoveryPhase;

struct EgressIntent {
    EgressIntentPhase phase = EgressIntentPhase::pending;
    QString operationId;
    QString stableNodeId; // of the node to switch to; see egress_identity.h for this and the scopes
    QString accountScope;
    QString airportScope;
    QString scopeId;
    QString configFingerprint;              // of the node's outbound, as the core gives it
    QString dialAddress;                    // in place of the node's own host; empty when that is dialled
    std::optional<std::int64_t> generation; // by which the core knows the switch; none while pending

    // The same switch, further on.
    EgressIntent at(EgressIntentPhase phase, std::int64_t generation) const;
    bool canBeReplacedBy(const EgressIntent& newer) const;

    Json toJson() const;
    static EgressIntent fromJson(const Json& value); // or a FormatError
    bool operator==(const EgressIntent&) const = default;
};

// The node that was chosen last.
struct SelectedNodeRecord {
    QString stableNodeId;
    QString accountScope;
    QString airportScope;
    QString scopeId;

    Json toJson() const;
    static SelectedNodeRecord fromJson(const Json& value); // or a FormatError
    bool operator==(const SelectedNodeRecord&) const = default;
};

inline constexpr std::size_t mostEgressIntents = 32;
QByteArray ledgerBytes(const std::vector<EgressIntent>& intents);
std::vector<EgressIntent> parseLedger(QByteArrayView bytes); // or a FormatError

// What the core calls the outbounds that can be switched.
inline constexpr char egressProtocolScope[] = "xray_outbound@1";

// "sha256:" or another prefix, and 64 hexadecimal digits
bool isDigest(const std::optional<QString>& text, QLatin1StringView prefix = {});
// At most 128 letters, digits, and "_", ".", ":" and "-"
bool isEgressOperationId(const QString& text);
// From 1 to 2^53 − 1, as an integer
std::optional<std::int64_t> generationOf(const Json* value);

// Whether the object has these keys and no other.
bool hasExactly(const Json& object, std::initializer_list<std::string_view> keys);

} // namespace vossik
