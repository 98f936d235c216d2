#include "outbound_form.h"
#include "dialler.h"
#include <algorithm>

namespace standin {

namespace {
// An object lists its members, "?" behind those that may be missing; a list of one form holds any number of
// such values. "text" may be empty, "name" may not. "$" stands for one of the shared forms.
const Json& forms() {
    static const Json all = Json::parse(R"({
        "$server": {"a": "name", "p": "port", "pw": "text"},
        "$tls": {"sn?": "text", "ais?": "flag", "al?": ["text"], "fp?": "text", "handshakeRace?": "integer"},
        "$reality": {"sn?": "text", "fp?": "any", "pk": "name", "si?": "any", "sx?": "any",
            "handshakeRace?": "integer", "ais": "flag", "sh": "flag", "al?": ["text"]},
        "$socket": {"mark?": "integer", "tcpFastOpen?": "flag", "tcpKeepAliveInterval?": "integer",
            "tcpNoDelay?": "flag", "tcpCongestion?": "text", "interface?": "text", "bindAddr?": "text",
            "fragment?": {"packets?": "text", "length?": "text", "interval?": "text"}, "ki?": "integer",
            "nd?": "flag"},
        "$stream": {"n?": "text", "sc?": "security", "ts?": "$tls", "rs?": "$reality", "so?": "$socket",
            "ws?": {"pa": "name", "host?": "name"}, "gr?": {"svn?": "name", "mm?": "flag"},
            "ht?": {"pa?": "name", "host?": ["name"]},
            "xhttpSettings?": {"path": "name", "host?": "name", "headers?": "object", "mode?": "name"},
            "tc?": {"hdr": {"tp": "any", "rq?": {"hd?": {"h": ["name"]}, "pa?": ["name"]}}},
            "hy?": {"v": "integer", "au": "name", "cg": "text", "up?": "text", "down?": "text"},
            "morvane?": "object"},

        "a1": {"vn": [{"a": "name", "p": "port", "us": [{"i": "text", "ai": "integer", "sc": "text"}]}],
            "ds?": "strategy"},
        "a2": {"vn": [{"a": "name", "p": "port", "us": [{"i": "text", "en": "any", "fl?": "any"}]}],
            "ds?": "strategy"},
        "a3": {"sv": ["$server"], "ds?": "strategy"},
        "a4": {"m": "name", "sv": [{"a": "name", "p": "port", "pw": "text", "m": "name", "ut": "flag"}],
            "ds?": "strategy"},
        "a5": {"v": "integer", "a": "name", "p": "port", "pw": "name", "ds?": "strategy"},
        "a6": {"sk": "name", "a": ["text"], "pr": [{"ep": "name", "pk": "name", "ka?": "integer", "aip?": ["name"]}],
            "mt": "integer", "shareTunnel?": "flag", "rv?": ["any"]},
        "a7": {"sv": [{"a": "name", "p": "port", "ui": "any", "pw": "any", "cc": "any", "ur": "any"}]},
        "anytls": {"sv": ["$server"], "ds?": "strategy"},
        "morvane": {"address": "name", "port": "port", "password": "text", "serverName?": "any",
            "templateId?": "name", "ticket?": "any", "h2ProfileSpec?": "structure", "ds?": "strategy"},
        "tarrick": {"endpoint": {"ip?": "name", "domain?": "name", "port": "port"},
            "tls": {"sni?": "any", "alpn_tcp?": ["any"], "alpn_udp?": ["any"], "publicKey": "key", "shortId?": "name",
                "fingerprint?": "any", "spiderX?": "any", "handshakeRace?": "integer", "poolSize?": "integer",
                "h2InitialWindowSize?": "any"},
            "tarrick": {"transport_pref": ["text"], "token_version?": "integer", "0rtt_enabled?": "flag",
                "session_path?": "any", "key_handle?": "any", "master_key_hex?": "any", "key_epoch?": "integer",
                "user_id_hex?": "any", "session_resume_window_secs?": "integer"}},
        "b3": {"ds": "text"},
        "b4": {}
    })");
    return all;
}

bool isOneOf(const Json& value, std::initializer_list<const char*> texts) {
    return std::ranges::any_of(texts, [&](const char* text) { return value == text; });
}

bool isA(const std::string& kind, const Json& value) {
    if (kind == "text" || kind == "name") {
        return value.is_string() && (kind == "text" || !value.get_ref<const std::string&>().empty());
    }
    if (kind == "integer" || kind == "port") {
        return value.is_number_integer() && (kind == "integer" || (value >= 1 && value <= 65535));
    }
    if (kind == "flag") {
        return value.is_boolean();
    }
    if (kind == "object" || kind == "structure") {
        return value.is_object() || (kind == "structure" && value.is_array());
    }
    if (kind == "security") {
        return isOneOf(value, {"tls", "reality", "none"});
    }
    if (kind == "strategy") {
        return isOneOf(value, {"UseIPv4", "PreferIPv4", "UseIPv6", "PreferIPv6"});
    }
    if (kind == "key") {
        return value.is_string() && value.get_ref<const std::string&>().size() == 64 &&
               value.get_ref<const std::string&>().find_first_not_of("0123456789abcdef") == std::string::npos;
    }
    return kind == "any";
}

void check(const Json& form, const Json& value, const std::string& place) {
    if (form.is_string() && form.get_ref<const std::string&>().starts_with('$')) {
        check(forms()[form.get<std::string>()], value, place);
    } else if (form.is_string()) {
        if (!isA(form, value)) {
            throw Failure("\"" + place + "\" is no " + form.get<std::string>() + ": " + encode(value));
        }
    } else if (form.is_array()) {
        if (!value.is_array()) {
            throw Failure("\"" + place + "\" is no list");
        }
        for (const Json& element : value) {
            check(form[0], element, place);
        }
    } else {
        if (!value.is_object()) {
            throw Failure("\"" + place + "\" is no object");
        }
        for (const auto& [name, member] : form.items()) {
            const bool required = !name.ends_with('?');
            if (required && !value.contains(name)) {
                throw Failure("\"" + place + "\" lacks \"" + name + "\"");
            }
        }
        for (const auto& [name, member] : value.items()) {
            const auto known = form.contains(name) ? form.find(name) : form.find(name + "?");
            if (known == form.end()) {
                throw Failure("\"" + place + "\" has the unknown member \"" + name + "\"");
            }
            check(*known, member, place + "." + name);
        }
    }
}
} // namespace

void checkOutbound(const Json& outbound) {
    const std::string code = textOf(outbound, "c");
    if (code.empty() || code.starts_with('$') || !forms().contains(code)) {
        throw Failure("no outbound has the code \"" + code + "\"");
    }
    const Json own = {{"c", "name"},
                      {"s?", forms()[code]},
                      {"ss?", "$stream"},
                      {"tvCaps?", {"text"}},
                      {"t?", "name"},
                      {"proxySettings?", {{"tag", "name"}}},
                      {"connection_session_id?", "text"}};
    check(own, outbound, code);
    if (!outbound.contains("s") && code != "b4") {
        throw Failure("\"" + code + "\" lacks \"s\"");
    }
    const Json stream = outbound.value("ss", Json::object());
    if ((textOf(stream, "sc") == "reality") != stream.contains("rs")) {
        throw Failure("\"" + code + "\" has REALITY by half");
    }
    if (code != "b3" && code != "b4" && !serverOf(outbound)) {
        throw Failure("\"" + code + "\" names no server");
    }
}

} // namespace standin
