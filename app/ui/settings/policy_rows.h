// The policies that are active in the core, one row each: pressed, a row leads to more about its policy.
#pragma once

#include "bundles/bundle_status.h"
#include "ui/common/tappable_surface.h"

namespace vossik {

// `now` in seconds since 1970.
TappableSurface* buildFlowPersonaRow(const FlowPersonaStatus& persona, std::int64_t now);
TappableSurface* buildPacketTemplateRow(const PacketTemplateStatus& packets, std::int64_t now);
TappableSurface* buildProtocolTemplateRow(const ProtocolTemplateStatus& protocol, std::int64_t now);
TappableSurface* buildScenarioPolicyRow(const ScenarioPolicyStatus& scenario, std::int64_t now);

// "Active for 5m"
UiText activeSinceText(std::int64_t activeSince, std::int64_t now);

// "seq: 12"
QWidget* labeledChip(const UiText& label, const UiText& value);
// Takes no room without values.
QWidget* valueChips(const QStringList& values);

} // namespace vossik
