// The routing rules of one airport or rule subscription: which traffic goes direct, through the proxy or
// nowhere. A plain value whose copies share their lists.
#pragma once

#include "base/error.h"
#include "base/json.h"
#include "routing_rules/rule_action.h"
#include "routing_rules/rule_text.h"
#include "routing_rules/rule_text_list.h"

#include <QSet>
#include <chrono>
#include <optional>

namespace vossik {

using Instant = std::chrono::sys_time<std::chrono::microseconds>;
using SystemTime = std::chrono::system_clock::time_point;

struct RoutingRulesPack {
    QString version;
    QString airportId;
    Instant fetchedAt;
    RuleTextList directDomains;
    RuleTextList directIps;
    RuleTextList blockDomains;
    RuleTextList proxyDomains;
    RuleTextList blockIps;
    RuleTextList proxyIps;

    bool operator==(const RoutingRulesPack&) const = default;

    RuleTextList& listOf(RuleAction action, RuleKind kind);

    // The bytes of ".rlrb" files. Decoding fails with RoutingRulesBinaryDecodeException or FormatError,
    // encoding with ArgumentError when the version or the airport is too long.
    static RoutingRulesPack decodeBinary(QByteArrayView bytes);
    QByteArray encodeBinary() const;

    // A stored pack of the time before ".rlrb" files; none without version or airport.
    static std::optional<RoutingRulesPack> fromLegacyJson(const Json& map, SystemTime now);
    // The lists that the service sent within its answer.
    static RoutingRulesPack fromInlineJson(const Json& map, const QString& airportId, SystemTime fetchedAt);

    static RoutingRulesPack emptyLocalFile(const QString& airportId, SystemTime now);

    bool isFresh(SystemTime now) const;
    bool belongsTo(const QString& airport) const;
    qsizetype entryCount() const;
    bool hasAnyEntries() const { return entryCount() > 0; }

    // Without the lists of the groups "airport_direct", "airport_block" and "airport_proxy" in the set.
    RoutingRulesPack withoutDisabledAirportGroups(const QSet<QString>& disabledGroups) const;
};

class RoutingRulesBinaryDecodeException : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("RoutingRulesBinaryDecodeException"); }
    QString text() const override { return typeName() + QStringLiteral(": ") + message(); }
};

} // namespace vossik
