#include "proxy_config/inbound_section.h"

#include "base/error.h"

namespace vossik {

Json buildInbounds(const InboundSettings& settings) {
    const auto& lan = settings.lanCredentials;
    if (lan && (lan->user.isEmpty() || lan->password.isEmpty()))
        throw StateError(
            QStringLiteral("LAN proxy exposure requires non-empty user + pass. Generate or enter "
                           "credentials in Settings → LAN Proxy."));

    Json http = Json::object();
    if (lan) {
        Json account;
        account["user"] = lan->user;
        account["pass"] = lan->password;
        http["accounts"] = Json::array({account});
        http["noauth_loopback"] = true;
    }
    Json socks;
    socks["au"] = lan ? "password" : "noauth";
    socks["u"] = !lan;
    socks.update(http);

    Json inbounds = Json::array();
    const auto add = [&](const char* tag, int port, const char* code, const Json& protocolSettings) {
        Json inbound;
        inbound["t"] = tag;
        inbound["p"] = port;
        inbound["l"] = lan ? "0.0.0.0" : "127.0.0.1";
        inbound["c"] = code;
        inbound["s"] = protocolSettings;
        inbound["sf"]["e"] = true;
        inbound["sf"]["dov"] = Json::array({"http", "tls"});
        inbounds.push_back(inbound);
    };
    if (settings.socksEnabled)
        add("b1", settings.socksPort, settings.mixedInboundSupported ? "mixed" : "b1", socks);
    add("b2", settings.httpPort, "b2", http);
    return inbounds;
}

std::optional<ListenerSummary> parseListenerSummary(const Json& value) {
    const auto tag = textOf(member(value, "tag"));
    const auto protocol = textOf(member(value, "protocol"));
    const auto addr = textOf(member(value, "addr"));
    const auto port = intOf(member(value, "port"));
    const auto udp = boolOf(member(value, "udp"));
    const auto security = textOf(member(value, "security"));
    if (!tag || !protocol || !addr || !port || *port < 1 || *port > 65535 || !udp || !security)
        return std::nullopt;
    return ListenerSummary{*tag, *protocol, *addr, static_cast<int>(*port), *udp, *security};
}

} // namespace vossik
