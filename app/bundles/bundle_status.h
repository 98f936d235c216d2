// What the core tells of its policy bundles: the kill switch by which the service stops its clients, and the
// policies that are active.
#pragma once

#include "base/json.h"
#include "base/log_line.h"

#include <QList>

namespace vossik {

// Which kill switch it is, and for whom.
struct KillSwitchOwner {
    QString switchId;
    std::int64_t sequence = 0;
    QString scope; // "global", "airport", "user", "node"
    std::optional<QString> scopeValue;

    // None unless the object names a switch and its scope.
    static std::optional<KillSwitchOwner> fromJson(const Json& object);
    // The node at which alone it stops the client, "<host>:<port>"; empty when it stops it everywhere.
    QString onlyNode() const;
    bool isSameSwitch(const KillSwitchOwner& other) const {
        return switchId == other.switchId && sequence == other.sequence;
    }
};

struct KillSwitchPolicy {
    QString switchId;
    QString reasonCode;
    QString reasonMessage;
    std::optional<QString> userMessage;
    std::int64_t engagedAt = 0;
    std::optional<std::int64_t> autoClearAt;
    std::int64_t sequence = 0;
    std::optional<QString> scope;
    std::optional<QString> scopeValue;

    // None when it does not tell enough to be cleared by.
    std::optional<KillSwitchOwner> owner() const;
    bool operator==(const KillSwitchPolicy&) const = default;
};
// A text of another type counts as absent: the switch must have an end.
KillSwitchPolicy parseKillSwitchPolicy(const Json& object);

// What the active policies of all kinds have in common. Those below fail with a TypeError when a text is
// none, and have a text for the log: "PacketTemplateStatus(templateId=web, schemaVersion=1, …)".
struct ActivePolicy {
    QString id;
    std::int64_t schemaVersion = 0;
    std::int64_t sequence = 0;
    std::int64_t activeSinceUnix = 0; // seconds since 1970; 0 when nobody knows

    bool operator==(const ActivePolicy&) const = default;
};

struct ScenarioPolicyStatus : ActivePolicy {
    QString schedulerKind; // "round_robin"
    std::int64_t candidateCount = 0;
    std::optional<QString> fallbackKind;

    static ScenarioPolicyStatus fromJson(const Json& object);
    Json toJson() const;
    QString text() const;
    bool operator==(const ScenarioPolicyStatus&) const = default;
};

struct FlowPersonaStatus : ActivePolicy {
    QString personaKind; // "low_latency"
    QStringList appliesToOutboundTags;
    std::optional<std::int64_t> priority;

    static FlowPersonaStatus fromJson(const Json& object);
    Json toJson() const;
    QString text() const;
    bool operator==(const FlowPersonaStatus&) const = default;
};

struct PacketTemplateStatus : ActivePolicy {
    QStringList appliesTo;
    QString recordSizeMode;
    QString paddingMode;

    static PacketTemplateStatus fromJson(const Json& object);
    Json toJson() const;
    QString text() const;
    bool operator==(const PacketTemplateStatus&) const = default;
};

struct ProtocolTemplateStatus : ActivePolicy {
    QStringList requiredCapabilities;

    static ProtocolTemplateStatus fromJson(const Json& object);
    Json toJson() const;
    QString text() const;
    bool operator==(const ProtocolTemplateStatus&) const = default;
};

// None when the core does not tell its policies of this kind.
template <class Policy>
using ActivePolicies = std::optional<QList<Policy>>;

struct BundleRuntimeStatus {
    bool running = false;
    QString activeBundleId;
    bool lkgLoaded = false; // the last known good bundles, which the core keeps
    std::int64_t lkgAgeSeconds = 0;
    bool legacyFallback = false;
    bool killSwitchEngaged = false;
    std::int64_t lastActivationTimestamp = 0;
    QString lastActivationResult = QStringLiteral("None");
    std::optional<KillSwitchPolicy> killSwitchPolicy;
    ActivePolicies<ProtocolTemplateStatus> protocolTemplates;
    ActivePolicies<PacketTemplateStatus> packetTemplates;
    ActivePolicies<FlowPersonaStatus> flowPersonas;
    ActivePolicies<ScenarioPolicyStatus> scenarioPolicies;

    bool operator==(const BundleRuntimeStatus&) const = default;
};

// Drops a policy that has no right form, and tells the log. Fails with a TypeError when a flag or a text of
// the status itself is none.
BundleRuntimeStatus parseBundleRuntimeStatus(const Json& object, const LogLine& log);

// A number without its fraction; none for anything else.
std::optional<std::int64_t> numberOf(const Json* value);

} // namespace vossik
