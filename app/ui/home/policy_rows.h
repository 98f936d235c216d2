// The policies that are active in the core, one row each: pressed, a row leads to more about its policy.
#pragma once

#include "ui/common/tappable_surface.h"

#include <QStringList>

namespace vossik {

struct ActivePolicy {
    QString id;
    std::int64_t version = 0;
    std::int64_t sequence = 0;
    std::int64_t activeSince = 0; // seconds since 1970; 0 when nobody knows
};
struct FlowPersona : ActivePolicy {
    QString kind; // "low_latency"
    QStringList boundOutbounds;
};
struct PacketTemplate : ActivePolicy {
    QString record;
    QString padding;
    QStringList appliesTo;
};
struct ProtocolTemplate : ActivePolicy {
    QStringList requiredCapabilities;
};
struct ScenarioPolicy : ActivePolicy {
    QString scheduler; // "round_robin"
    std::int64_t candidates = 0;
};

// `now` in seconds since 1970.
TappableSurface* flowPersonaRow(const FlowPersona& persona, std::int64_t now);
TappableSurface* packetTemplateRow(const PacketTemplate& packets, std::int64_t now);
TappableSurface* protocolTemplateRow(const ProtocolTemplate& protocol, std::int64_t now);
TappableSurface* scenarioPolicyRow(const ScenarioPolicy& scenario, std::int64_t now);

// "Active for 5m"
UiText activeSinceText(std::int64_t activeSince, std::int64_t now);

// "seq: 12"
QWidget* labeledChip(const UiText& label, const UiText& value);
// Takes no room without values.
QWidget* valueChips(const QStringList& values);

} // namespace vossik
