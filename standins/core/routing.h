// Finds the outbound for a connection by the rules of the configuration's routing section.
#pragma once

#include "asio.h"
#include "geo.h"
#include <array>
#include <optional>
#include <regex>
#include <set>

namespace standin {

using Address = asio::ip::address;

class DomainSet {
public:
    void add(const std::string& rule, const GeoData& geo);
    bool contains(const std::string& domain) const;

private:
    std::set<std::string, std::less<>> m_domains;
    std::set<std::string, std::less<>> m_suffixes;
    std::vector<std::string> m_keywords;
    std::vector<std::regex> m_expressions;
};

// Networks by prefix length; IPv4 ones lie in their IPv4-mapped range.
class AddressSet {
public:
    void add(const std::string& rule, const GeoData& geo);
    bool contains(const Address& address) const;

private:
    using Bytes = std::array<unsigned char, 16>;
    static Bytes masked(const Address& address, int prefix);

    std::map<int, std::set<Bytes>> m_networks;
};

class Router {
public:
    struct Route {
        std::string tag;
        std::string reason;
    };

    // Fails with a text for a rule that names an unknown outbound or cannot be read.
    Router(const Json& section, const std::set<std::string>& tags, const GeoData& geo);

    // The first rule that matches a TCP connection to the domain (empty when there is none) or addresses.
    std::optional<Route> match(const std::string& domain, const std::vector<Address>& addresses) const;
    // True when a domain that no rule matched is to be resolved and tried again by its addresses.
    bool resolvesUnmatched() const { return m_resolvesUnmatched; }

private:
    struct Rule {
        std::string tag;
        bool tcp = true;
        std::optional<DomainSet> domains;
        std::optional<AddressSet> addresses;
    };
    std::vector<Rule> m_rules;
    bool m_resolvesUnmatched = false;
};

} // namespace standin
