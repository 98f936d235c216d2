// Reads nodes from share links of the public schemes and from lists of links.
#pragma once

#include "proxy_config/server_node.h"

namespace vossik {

// Reads share links, one a line, plain or as one base64 text. What is no link of a known scheme is
// skipped.
QList<ServerNode> parseLinkList(const QString& text, const LogLine& print);
// The text itself unless it is a list of links in base64, which may be broken into lines.
QString plainLinkList(const QString& text);
// Each reads one share link; none when it is not one of the scheme or cannot be read.
std::optional<ServerNode> fromLinkVless(const QString& link);
std::optional<ServerNode> fromLinkTrojan(const QString& link);
std::optional<ServerNode> fromLinkShadowsocks(const QString& link);
std::optional<ServerNode> fromLinkHysteria2(const QString& link);
std::optional<ServerNode> fromLinkWireGuard(const QString& link);
std::optional<ServerNode> fromLinkTuic(const QString& link);
std::optional<ServerNode> fromLinkAnyTls(const QString& link);
// This one fails with a FormatError instead.
ServerNode fromLinkVmess(const QString& link);

} // namespace vossik
