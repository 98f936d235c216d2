// The entries of one group as an editor shows them: page by page from the service, with what the user changes
// in the list at once, and back as it was when that is refused. Holds hundreds of thousands.
#pragma once

#include "base/async/scoped_task.h"
#include "rule_subscriptions/rule_subscriptions.h"

#include <QHash>

namespace vossik {

class RuleEntryList {
public:
    // With an action it holds the entries with that action alone.
    RuleEntryList(RuleSubscriptions& rules, QString subscriptionId, std::optional<RuleAction> action);

    const QString& subscriptionId() const { return m_subscriptionId; }
    const std::optional<RuleAction>& action() const { return m_action; }

    // What the search leaves of them.
    qsizetype count() const { return m_shown.size(); }
    const RuleEntry& operator[](qsizetype index) const { return *m_entries.constFind(m_shown[index]); }
    // The entry with the same rule, however it is written. Null when there is none.
    const RuleEntry* find(const QString& host) const;

    bool isLoading() const { return m_isLoading; }
    bool isComplete() const { return m_isComplete; }
    // Why the last page did not come.
    const std::exception_ptr& loadFailure() const { return m_loadFailure; }
    [[nodiscard]] Subscription observe(std::function<void()> observer) {
        return m_changes.listen([observer = std::move(observer)](const auto&) { observer(); });
    }

    // The next page, unless one is under way or there is none. Never fails.
    ScopedTask loadMore();
    // Keeps the entries in sight that contain the text, whatever its letter case.
    ScopedTask search(QString text);

    using Edit = RuleSubscriptions::Edit;
    // These fail as RuleSubscriptions::edit does.
    ScopedTaskOf<Edit> add(RuleEntry entry);
    ScopedTaskOf<Edit> setAction(RuleEntry entry, RuleAction action);
    ScopedTaskOf<Edit> remove(RuleEntry entry);

    struct Differences {
        QList<RuleEntry> added;
        QList<RuleEntry> changed; // known with another action
        qsizetype count() const { return added.size() + changed.size(); }
    };
    ScopedTaskOf<Differences> compare(QList<RuleEntry> entries);
    struct Merged {
        qsizetype applied = 0;
        qsizetype skipped = 0;   // nothing that this device understands
        qsizetype localOnly = 0; // of the applied ones
        std::vector<RuleSync::Outcome> synced;
    };
    // What is in force by then stays when it fails half-way.
    ScopedTaskOf<Merged> merge(Differences differences);

    TaskScope& taskScope() { return m_scope; }

private:
    static QString keyOf(const RuleEntry& entry);
    struct Place {
        qsizetype inAll;
        qsizetype inShown;
    };
    Place placeOf(const QString& key) const { return {m_order.indexOf(key), m_shown.indexOf(key)}; }
    bool matches(const RuleEntry& entry, const QString& query) const;
    // A known one stays where it is; a new one comes here, or to the end.
    void put(const RuleEntry& entry, Place place);
    void take(const QString& key);
    void tell();

    RuleSubscriptions& m_rules;
    const QString m_subscriptionId;
    const std::optional<RuleAction> m_action;
    QHash<QString, RuleEntry> m_entries; // by their keys
    QStringList m_order;                 // of the keys
    QStringList m_shown;                 // those that match the query
    QString m_query;
    std::uint64_t m_revision = 0;
    std::uint64_t m_searches = 0;
    std::optional<QString> m_cursor;
    bool m_isLoading = false;
    bool m_isComplete = false;
    std::exception_ptr m_loadFailure;
    Stream<std::monostate> m_changes;
    TaskScope m_scope;
};

} // namespace vossik
