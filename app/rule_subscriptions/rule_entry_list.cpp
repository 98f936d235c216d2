#include "rule_subscriptions/rule_entry_list.h"

#include "base/text.h"
#include "routing_rules/rule_text.h"

namespace vossik {

RuleEntryList::RuleEntryList(RuleSubscriptions& rules, QString subscriptionId,
                             std::optional<RuleAction> action)
    : m_rules(rules)
    , m_subscriptionId(std::move(subscriptionId))
    , m_action(action) {}

QString RuleEntryList::keyOf(const RuleEntry& entry) {
    return RoutingRulesParse::entryKey(entry.host);
}

const RuleEntry* RuleEntryList::find(const QString& host) const {
    const auto entry = m_entries.constFind(RoutingRulesParse::entryKey(host));
    return entry == m_entries.cend() ? nullptr : &*entry;
}

bool RuleEntryList::matches(const RuleEntry& entry, const QString& query) const {
    return (!m_action || entry.action == *m_action) && entry.host.contains(query, Qt::CaseInsensitive);
}

void RuleEntryList::tell() {
    m_changes.emit({});
}

void RuleEntryList::put(const RuleEntry& entry, Place place) {
    const QString key = keyOf(entry);
    const auto known = m_entries.constFind(key);
    const bool isNew = known == m_entries.cend();
    const bool wasShown = !isNew && matches(*known, m_query);
    ++m_revision;
    m_entries.insert(key, entry);
    if (isNew)
        m_order.insert(std::min(place.inAll, m_order.size()), key);
    if (wasShown == matches(entry, m_query))
        return;
    if (wasShown)
        m_shown.removeOne(key);
    else
        m_shown.insert(std::clamp<qsizetype>(place.inShown, 0, m_shown.size()), key);
}

void RuleEntryList::take(const QString& key) {
    ++m_revision;
    m_entries.remove(key);
    m_order.removeOne(key);
    m_shown.removeOne(key);
}

// --- Pages and search ---

ScopedTask RuleEntryList::loadMore() {
    if (m_isLoading || m_isComplete)
        co_return;
    m_isLoading = true;
    m_loadFailure = nullptr;
    tell();
    try {
        std::optional<RuleEntryPage> page;
        while (!page) {
            const std::uint64_t revision = m_revision;
            page = co_await m_rules.listEntries(m_subscriptionId, m_cursor, m_action);
            if (revision != m_revision)
                page.reset(); // it may lack what the user has changed meanwhile
        }
        for (const RuleEntry& entry : page->entries)
            put(entry, {m_order.size(), m_shown.size()});
        m_cursor = page->nextCursor;
        m_isComplete = !m_cursor;
    } catch (const std::exception&) {
        m_loadFailure = std::current_exception();
    }
    m_isLoading = false;
    tell();
}

ScopedTask RuleEntryList::search(QString text) {
    constexpr qsizetype atOnce = 5000; // or the window would stand still
    const QString query = trimmed(text);
    const std::uint64_t search = ++m_searches;
    QStringList found;
    std::uint64_t revision = 0;
    do {
        revision = m_revision;
        found.clear();
        const QStringList order = m_order;
        for (qsizetype i = 0; i < order.size(); ++i) {
            if (i % atOnce == atOnce - 1)
                co_await afterOthers();
            if (search != m_searches)
                co_return; // the user has typed on
            const auto entry = m_entries.constFind(order[i]);
            if (entry != m_entries.cend() && matches(*entry, query))
                found += order[i];
        }
    } while (revision != m_revision);
    m_query = query;
    m_shown = found;
    tell();
}

// --- Changes ---

ScopedTaskOf<RuleEntryList::Edit> RuleEntryList::add(RuleEntry entry) {
    put(entry, {0, 0});
    tell();
    std::exception_ptr failure;
    try {
        co_return co_await m_rules.edit(m_subscriptionId, {.add = {entry}});
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (const RuleEntry* present = find(entry.host); present && *present == entry)
        take(keyOf(entry));
    tell();
    std::rethrow_exception(failure);
}

ScopedTaskOf<RuleEntryList::Edit> RuleEntryList::setAction(RuleEntry entry, RuleAction action) {
    const RuleEntry changed{entry.host, action};
    const Place place = placeOf(keyOf(entry));
    put(changed, place);
    tell();
    std::exception_ptr failure;
    try {
        co_return co_await m_rules.edit(m_subscriptionId, {.update = {changed}});
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (const RuleEntry* present = find(entry.host); present && *present == changed)
        put(entry, place);
    tell();
    std::rethrow_exception(failure);
}

ScopedTaskOf<RuleEntryList::Edit> RuleEntryList::remove(RuleEntry entry) {
    const Place place = placeOf(keyOf(entry));
    take(keyOf(entry));
    tell();
    std::exception_ptr failure;
    try {
        co_return co_await m_rules.edit(m_subscriptionId, {.remove = {entry.host}});
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (!find(entry.host))
        put(entry, place);
    tell();
    std::rethrow_exception(failure);
}

ScopedTaskOf<RuleEntryList::Differences> RuleEntryList::compare(QList<RuleEntry> entries) {
    constexpr qsizetype atOnce = 2000;
    Differences differences;
    for (qsizetype i = 0; i < entries.size(); ++i) {
        if (i % atOnce == atOnce - 1)
            co_await afterOthers();
        const RuleEntry* known = find(entries[i].host);
        if (!known)
            differences.added += entries[i];
        else if (known->action != entries[i].action)
            differences.changed += entries[i];
    }
    co_return differences;
}

ScopedTaskOf<RuleEntryList::Merged> RuleEntryList::merge(Differences differences) {
    constexpr qsizetype atOnce = 1000;
    Merged merged;
    for (qsizetype i = 0; i < differences.added.size() || i < differences.changed.size(); i += atOnce) {
        const RuleEntryMutation changes{.add = differences.added.mid(i, atOnce),
                                        .update = differences.changed.mid(i, atOnce)};
        for (const QList<RuleEntry>& list : {changes.update, changes.add})
            for (const RuleEntry& entry : list)
                put(entry, {0, 0});
        tell();
        const Edit edit = co_await m_rules.edit(m_subscriptionId, changes);
        const qsizetype applied = edit.report.survivingEntries(changes.add + changes.update).size();
        merged.applied += applied;
        merged.skipped += changes.count() - applied;
        merged.localOnly += applied - edit.queuedCount;
        merged.synced.push_back(edit.synced);
    }
    co_return merged;
}

} // namespace vossik
