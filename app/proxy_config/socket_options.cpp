#include "proxy_config/socket_options.h"

#include "base/text.h"
#include "proxy_config/node_settings.h"

namespace vossik {

const Json* findSockoptMap(const Json& settings) {
    if (const Json* own = firstMap(settings, {"sockopt", "sockOpt", "so"}))
        return own;
    const Json* stream = firstMap(settings, {"streamSettings", "ss", "_tolvenar_streamSettings"});
    return stream ? firstMap(*stream, {"sockopt", "sockOpt", "so"}) : nullptr;
}

std::optional<Json> readFragmentOptions(const Json* map) {
    if (!map)
        return std::nullopt;
    const Json* inner = firstMap(*map, {"fragment", "fragmentOpt", "fragment_opt"});
    const auto read = [&](std::string_view name, std::initializer_list<std::string_view> flatNames) {
        const Json* value = inner ? firstMember(*inner, {name}) : nullptr;
        return asText(value ? value : firstMember(*map, flatNames));
    };
    Json block = Json::object();
    putFilled(block, "packets", read("packets", {"fragmentPackets", "fragment_packets", "fragment-packets"}));
    putFilled(block, "length", read("length", {"fragmentLength", "fragment_length", "fragment-length"}));
    putFilled(block, "interval",
              read("interval", {"fragmentInterval", "fragment_interval", "fragment-interval"}));
    if (block.empty())
        return std::nullopt;
    return block;
}

std::optional<Json> readSocketOptions(const Json& settings) {
    const Json* inner = findSockoptMap(settings);
    const auto read = [&](std::initializer_list<std::string_view> names) {
        const Json* value = inner ? firstMember(*inner, names) : nullptr;
        return value ? value : firstMember(settings, names);
    };
    Json block = Json::object();
    putGiven(block, "mark", asInt(read({"mark"})));
    putGiven(block, "tcpFastOpen", parseTruthy(asText(read({"tcpFastOpen", "tcp_fast_open"}))));
    putGiven(block, "tcpKeepAliveInterval", asInt(read({"tcpKeepAliveInterval", "tcp_keep_alive_interval"})));
    putGiven(block, "tcpNoDelay", parseTruthy(asText(read({"tcpNoDelay", "tcp_no_delay"}))));
    putFilled(block, "tcpCongestion", asText(read({"tcpCongestion", "tcp_congestion"})));
    putFilled(block, "interface", asText(read({"interface"})));
    putFilled(block, "bindAddr", asText(read({"bindAddr", "bind_addr"})));
    auto fragment = readFragmentOptions(inner);
    if (!fragment)
        fragment = readFragmentOptions(asStringMap(&settings));
    putGiven(block, "fragment", fragment);
    if (block.empty())
        return std::nullopt;
    return block;
}

std::optional<Json> readMorvaneSocketOptions(const Json& settings) {
    const auto all = readSocketOptions(settings);
    Json block = Json::object();
    if (all) {
        putPresent(block, "mark", member(*all, "mark"));
        putPresent(block, "tcpNoDelay", member(*all, "tcpNoDelay"));
    }
    if (block.empty())
        return std::nullopt;
    return block;
}

std::optional<std::int64_t> readHandshakeRace(const Json& settings) {
    const auto read = [](const Json& map) {
        return asInt(firstMember(map, {"handshakeRace", "handshake_race", "handshake-race", "hr"}));
    };
    if (const auto race = read(settings))
        return race;
    for (const char* name : {"realitySettings", "reality-opts", "realityOpts", "tlsSettings", "tls-settings",
                             "tls-opts", "tlsOpts"}) {
        const Json* inner = asStringMap(member(settings, name));
        const auto race = inner ? read(*inner) : std::nullopt;
        if (race)
            return race;
    }
    return std::nullopt;
}

std::optional<QString> readIpVersion(const ServerNode& node) {
    const auto text = asText(firstMember(node.settings(), {"ip-version", "ipVersion", "ip_version"}));
    const QString version = trimmed(text.value_or(QString())).toLower();
    if (version.isEmpty() || version == u"dual")
        return std::nullopt;
    return version;
}

} // namespace vossik
