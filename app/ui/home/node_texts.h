// What the screens say of a node: how fast it answered, and at which rate its traffic counts.
#pragma once

#include "proxy_config/server_node.h"
#include "ui/common/palette.h"
#include "ui/common/ui_text.h"

namespace vossik {

class AirportConfig;

// "2x", "0.5x"; none where traffic counts as it is. The node's own fields go before its name.
std::optional<QString> nodeMultiplierLabel(const ServerNode& node);
std::optional<QString> multiplierFromNodeFields(const Json& fields);
std::optional<QString> parseMultiplierFromName(const QString& text);
std::optional<QString> formatTrafficMultiplier(double value);

// "VLESS  ·  2x"
QString protocolLine(const ServerNode& node, const QString& end);

struct LatencyLabel {
    UiText text; // "87ms", or why there is none; empty when the node was never tested
    PaletteColor color = &AppPalette::textSecondary;
    bool isUnreachable = false;
};
LatencyLabel latencyLabel(const ServerNode& node, const AirportConfig& airport, QStringView unit = u"ms");

} // namespace vossik
