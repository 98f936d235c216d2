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
    RuleEntryList(RuleSubscriptions& rules, QString subscriptionId, std::optional<RuleAction> action)
        : m_rules(rules)
        , m_subscriptionId(std::move(subscriptionId))
        , m_action(action) {}

    const std::optional<RuleAction>& actionFilter() const { return m_action; }

    // What the search leaves of them.
    qsizetype count() const { return m_shown.size(); }
    const RuleEntry& operator[](qsizetype index) const { return m_items.constFind(m_shown[index])->entry; }
    // The entry with the same rule, however it is written. Null when there is none.
    const RuleEntry* findEntryByKey(const QString& host) const;

    bool isLoading() const { return m_isLoading; }
    bool isComplete() const { return m_isComplete; }
    // Why the last page did not come.
    const std::exception_ptr& loadFailure() const { return m_loadFailure; }
    [[nodiscard]] Subscription observe(std::function<void()> observer) {
        return m_changes.listen([observer = std::move(observer)](const auto&) { observer(); });
    }

    // The next page, unless one is under way or there is none; during a search, until something is found.
    // Never fails.
    ScopedTask loadMore();
    // Keeps the entries in sight that contain the text, whatever its letter case.
    ScopedTask search(QString text);

    // These fail as RuleSubscriptions::mutateLocalEntries does.
    ScopedTaskOf<LocalMutationResult> add(RuleEntry entry);
    ScopedTaskOf<LocalMutationResult> changeAction(RuleEntry entry, RuleAction action);
    ScopedTaskOf<LocalMutationResult> remove(RuleEntry entry);

    struct Differences {
        QList<RuleEntry> added;
        QList<RuleEntry> changed; // known with another action
        qsizetype count() const { return added.size() + changed.size(); }
    };
    // With all pages, as far as they come.
    ScopedTaskOf<Differences> compare(QList<RuleEntry> entries);
    // Goes on without the list. Fails as RuleSubscriptions::merge does.
    ScopedTaskOf<RuleSubscriptions::Merged> merge(Differences differences);

    TaskScope& taskScope() { return m_scope; }

private:
    struct Item {
        RuleEntry entry;
        std::int64_t rank; // by which they stand in their order, so that one can go back to its place
    };
    ScopedTask load();
    ScopedTask loadPage();
    bool matches(const RuleEntry& entry, const QString& query) const;
    QStringList::iterator placeIn(QStringList& list, std::int64_t rank);
    // A known one keeps its place.
    void put(const RuleEntry& entry, std::int64_t rank);
    // Gives the rank that it had; none when there is no such entry.
    std::optional<std::int64_t> take(const QString& key);
    void tell() { m_changes.emit({}); }

    RuleSubscriptions& m_rules;
    const QString m_subscriptionId;
    const std::optional<RuleAction> m_action;
    QHash<QString, Item> m_items; // by their keys
    QStringList m_order;          // of the keys
    QStringList m_shown;          // those that match the query
    QString m_query;
    std::int64_t m_firstRank = 0;
    std::int64_t m_lastRank = 0;
    std::uint64_t m_revision = 0;
    std::uint64_t m_searches = 0;
    std::optional<QString> m_cursor;
    QSet<QString> m_cursors; // all so far
    bool m_isLoading = false;
    std::optional<ScopedTask> m_loading;
    bool m_isAllWanted = false;
    bool m_isComplete = false;
    std::exception_ptr m_loadFailure;
    Stream<std::monostate> m_changes;
    TaskScope m_scope;
};

} // namespace vossik
