// A share link taken apart, and the writers with which its parser turns the query into settings.
#pragma once

#include "proxy_config/server_node.h"
#include "proxy_config/uri.h"

namespace vossik {

// How deep the JSON texts inside links and documents may be nested. The stored list of nodes, a few levels
// above them, must stay readable.
constexpr JsonLimits nodeJsonLimits{.depth = 64};

class ShareLink {
public:
    using Names = std::initializer_list<std::string_view>;

    // None when the link does not begin with the scheme or cannot be read.
    static std::optional<ShareLink> parse(const QString& link, QStringView scheme,
                                          std::int64_t defaultPort = 0);

    const QString& user() const { return m_uri.userInfo; }
    const QString& host() const { return m_uri.host; }
    std::int64_t port() const { return m_port; }
    // The first of the names that the query has, whatever its value.
    const Json* find(Names names) const { return firstMember(m_query, names); }
    std::optional<QString> text(Names names) const { return asText(find(names)); }
    QString textOr(Names names, const QString& fallback) const { return text(names).value_or(fallback); }
    // The query value read as JSON.
    std::optional<Json> json(Names names) const;

    Json settings = Json::object();
    // Write a setting from the first of the names that the query has: always, when it is not empty, or when
    // it is a flag.
    void putAny(std::string_view setting, Names names);
    void putFilled(std::string_view setting, Names names);
    void putFlag(std::string_view setting, Names names);
    // The same for settings that the query names alike.
    void putAny(Names settingNames);
    void putFilled(Names settingNames);

    void putServer();
    void putDialling();
    // The node with these settings, its type and all that the link says of it; the caller adds the rest.
    ServerNodeFields fields(const QString& type) const;

private:
    Uri m_uri;
    std::int64_t m_port = 0;
    Json m_query;
};

// The pairs of a query. Those that cannot be decoded are left out, and the last of each name holds.
Json readLinkQuery(QStringView query);
QString nameFromFragment(const QString& fragment, const QString& defaultName);

// UTF-8 text in base64 of any form.
std::optional<QString> base64Text(QStringView text);
// The same, failing with a FormatError that never quotes the text.
QString decodeBase64Text(QStringView text);
// None for a text that is absent, blank or no JSON.
std::optional<Json> decodeJsonOption(const std::optional<QString>& text);

} // namespace vossik
