#include "routing.h"
#include <algorithm>

namespace standin {

namespace {
// Splits "prefix:rest"; a text without a prefix gives an empty one.
std::pair<std::string, std::string> splitRule(const std::string& rule) {
    const size_t colon = rule.find(':');
    if (colon == std::string::npos) {
        return {"", rule};
    }
    return {rule.substr(0, colon), rule.substr(colon + 1)};
}

std::vector<std::string> texts(const Json& list) {
    std::vector<std::string> result;
    for (const Json& value : list) {
        if (!value.is_string()) {
            throw Failure("a rule is not a text");
        }
        result.push_back(value);
    }
    return result;
}
} // namespace

void DomainSet::add(const std::string& rule, const GeoData& geo) {
    const auto [kind, value] = splitRule(rule);
    if (kind == "domain") {
        m_suffixes.insert(lowerCase(value));
    } else if (kind == "full") {
        m_domains.insert(lowerCase(value));
    } else if (kind == "keyword") {
        m_keywords.push_back(lowerCase(value));
    } else if (kind == "regexp") {
        try {
            m_expressions.emplace_back(value, std::regex::ECMAScript | std::regex::optimize);
        } catch (const std::regex_error&) {
            throw Failure("\"" + rule + "\" is no regular expression");
        }
    } else if (kind == "geosite") {
        for (const std::string& member : geo.sites.rules(value)) {
            add(member, geo);
        }
    } else {
        throw Failure("\"" + rule + "\" is no domain rule");
    }
}

bool DomainSet::contains(const std::string& domain) const {
    if (m_domains.contains(domain)) {
        return true;
    }
    for (std::string_view rest = domain;;) {
        if (m_suffixes.contains(rest)) {
            return true;
        }
        const size_t dot = rest.find('.');
        if (dot == std::string_view::npos) {
            break;
        }
        rest.remove_prefix(dot + 1);
    }
    return std::ranges::any_of(
               m_keywords, [&](const std::string& word) { return domain.find(word) != std::string::npos; }) ||
           std::ranges::any_of(m_expressions, [&](const std::regex& expression) {
               return std::regex_search(domain, expression);
           });
}

AddressSet::Bytes AddressSet::masked(const Address& address, int prefix) {
    const auto whole =
        address.is_v6() ? address.to_v6() : asio::ip::make_address_v6(asio::ip::v4_mapped, address.to_v4());
    Bytes bytes = whole.to_bytes();
    for (int i = 0; i < 16; ++i) {
        const int kept = std::clamp(prefix - i * 8, 0, 8);
        bytes[i] &= static_cast<unsigned char>(0xff00 >> kept);
    }
    return bytes;
}

void AddressSet::add(const std::string& rule, const GeoData& geo) {
    if (rule.starts_with("geoip:")) {
        for (const std::string& member : geo.networks.rules(rule.substr(6))) {
            add(member, geo);
        }
        return;
    }
    const size_t slash = rule.find('/');
    boost::system::error_code failed;
    const Address address = asio::ip::make_address(rule.substr(0, slash), failed);
    const int longest = address.is_v4() ? 32 : 128;
    int prefix = longest;
    if (slash != std::string::npos) {
        const std::string digits = rule.substr(slash + 1);
        const bool plain = !digits.empty() && digits.size() <= 3 &&
                           digits.find_first_not_of("0123456789") == std::string::npos;
        prefix = plain ? std::stoi(digits) : -1;
    }
    if (failed || prefix < 0 || prefix > longest) {
        throw Failure("\"" + rule + "\" is no address or network");
    }
    prefix += 128 - longest;
    m_networks[prefix].insert(masked(address, prefix));
}

bool AddressSet::contains(const Address& address) const {
    return std::ranges::any_of(
        m_networks, [&](const auto& entry) { return entry.second.contains(masked(address, entry.first)); });
}

Router::Router(const Json& section, const std::set<std::string>& tags, const GeoData& geo)
    : m_resolvesUnmatched(textOf(section, "ds") == "in") {
    const Json rules = section.is_object() ? section.value("rl", Json::array()) : Json();
    if (!rules.is_array()) {
        throw Failure("routing section without a rule list");
    }
    for (const Json& entry : rules) {
        const std::string place = "routing.rules[" + std::to_string(m_rules.size()) + "]";
        Rule rule;
        rule.tag = textOf(entry, "ot");
        if (!tags.contains(rule.tag)) {
            throw Failure(place + " names the unknown outbound \"" + rule.tag + "\"");
        }
        rule.tcp = !entry.contains("network") || textOf(entry, "network").find("tcp") != std::string::npos;
        try {
            if (entry.contains("do")) {
                rule.domains.emplace();
                for (const std::string& text : texts(entry["do"])) {
                    rule.domains->add(text, geo);
                }
            }
            if (entry.contains("ip")) {
                rule.addresses.emplace();
                for (const std::string& text : texts(entry["ip"])) {
                    rule.addresses->add(text, geo);
                }
            }
        } catch (const Failure& failure) {
            throw Failure(place + ": " + failure.what());
        }
        m_rules.push_back(std::move(rule));
    }
}

std::optional<Router::Route> Router::match(const std::string& domain,
                                           const std::vector<Address>& addresses) const {
    for (size_t i = 0; i < m_rules.size(); ++i) {
        const Rule& rule = m_rules[i];
        const auto held = [&](const Address& address) { return rule.addresses->contains(address); };
        if (rule.tcp && (!rule.domains || (!domain.empty() && rule.domains->contains(domain))) &&
            (!rule.addresses || std::ranges::any_of(addresses, held))) {
            return Route{rule.tag, "rule " + std::to_string(i)};
        }
    }
    return std::nullopt;
}

} // namespace standin
