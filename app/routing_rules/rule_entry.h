// One rule that a user keeps: its text as written and what to do with the traffic it matches.
#pragma once

#include "routing_rules/rule_action.h"

#include <QList>
#include <QStringList>

namespace vossik {

struct RuleEntry {
    QString host;
    RuleAction action = RuleAction::direct;
    bool deliverable = true;

    bool operator==(const RuleEntry&) const = default;

    QString normalizedHost() const { return host.toLower(); }

    // The form of the service and of stored queues; it does not carry `deliverable`.
    Json toJson() const;
    static RuleEntry fromJson(const Json& map);
};

// One change of a list of entries; hosts to remove are rule texts.
struct RuleEntryMutation {
    QList<RuleEntry> add;
    QStringList remove;
    QList<RuleEntry> update;

    bool operator==(const RuleEntryMutation&) const = default;

    qsizetype count() const { return add.size() + remove.size() + update.size(); }
};

} // namespace vossik

// So that lists of many grow without a copy of each.
Q_DECLARE_TYPEINFO(vossik::RuleEntry, Q_RELOCATABLE_TYPE);
