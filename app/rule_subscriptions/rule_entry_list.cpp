/*
 * Holds entries in a hash by key, with two lists of keys beside it: m_order for what is known and
 * m_shown for what matches the query, both sorted by rank. put and take change the three together
 * and raise m_revision, by which a suspended page request or search notices that it has to start
 * over. Changes by the user show at once, then go to the service and are undone if it refuses. A
 * failed merge cannot be undone that way, so it empties the list and loads it anew.
 */
#include "rule_subscriptions/rule_entry_list.h"

#include "base/text.h"
#include "routing_rules/rule_text.h"

namespace vossik {

static QString keyOf(const QString& host) {
    return RoutingRulesParse::entryKey(host);
}

const RuleEntry* RuleEntryList::findEntryByKey(const QString& host) const {
    // The pointer leads into the hash and may dangle after the next put or take, so callers must
    // not hold it across a co_await.
    const auto item = m_items.constFind(keyOf(host));
    return item == m_items.cend() ? nullptr : &item->entry;
}

bool RuleEntryList::matches(const RuleEntry& entry, const QString& query) const {
    // Every host contains the empty query, so without a search the action alone decides.
    return (!m_action || entry.action == *m_action) && entry.host.contains(query, Qt::CaseInsensitive);
}

// Binary search by rank. The list must be sorted and its keys must still be in m_items, because
// the result of constFind is dereferenced unchecked. Ranks are unique, so for a listed key this
// finds exactly its place.
QStringList::iterator RuleEntryList::placeIn(QStringList& list, std::int64_t rank) {
    return std::ranges::lower_bound(list, rank, {},
                                    [this](const QString& key) { return m_items.constFind(key)->rank; });
}

void RuleEntryList::put(const RuleEntry& entry, std::int64_t rank) {
    const QString key = keyOf(entry.host);
    const auto known = m_items.constFind(key);
    const bool isNew = known == m_items.cend();
    const bool wasShown = !isNew && matches(known->entry, m_query);
    const bool isShown = matches(entry, m_query);
    ++m_revision;
    // A known entry ignores the rank it is offered. Entries of a first page get 1, 2, 3 and one
    // added by the user -1, which sorts before them; putting the one with rank 2 again leaves it
    // between 1 and 3.
    rank = isNew ? rank : known->rank;
    if (isNew)
        m_order.insert(placeIn(m_order, rank), key);
    // An entry can stay known and yet leave the shown ones, for instance when its new action does
    // not fit the filter.
    if (wasShown && !isShown)
        m_shown.erase(placeIn(m_shown, rank));
    else if (!wasShown && isShown)
        m_shown.insert(placeIn(m_shown, rank), key);
    m_items.insert(key, {entry, rank});
}

std::optional<std::int64_t> RuleEntryList::take(const QString& key) {
    const auto known = m_items.constFind(key);
    if (known == m_items.cend())
        return std::nullopt;
    const std::int64_t rank = known->rank;
    // placeIn looks the ranks up in m_items, so the key has to leave both lists before it leaves
    // the hash.
    if (matches(known->entry, m_query))
        m_shown.erase(placeIn(m_shown, rank));
    m_order.erase(placeIn(m_order, rank));
    m_items.remove(key);
    ++m_revision;
    return rank;
}

// --- Pages and search ---

ScopedTask RuleEntryList::loadMore() {
    // The first call passes this test, as a list starts neither loading nor complete, so m_loading
    // has a value below. Callers during a load share the running one.
    if (!m_isLoading && !m_isComplete)
        m_loading = load();
    return *m_loading;
}

ScopedTask RuleEntryList::load() {
    m_isLoading = true;
    m_loadFailure = nullptr;
    tell();
    qsizetype found = 0;
    do {
        // A search repeats this until it gains something: with 12 shown before and after a page it
        // asks for another, with 15 it stops. m_isAllWanted is read again after each page, so
        // compare can extend a load that is already running.
        found = m_shown.size();
        co_await loadPage();
    } while (!m_isComplete && !m_loadFailure &&
             (m_isAllWanted || (!m_query.isEmpty() && m_shown.size() <= found)));
    m_isLoading = false;
    tell();
}

ScopedTask RuleEntryList::loadPage() {
    try {
        std::optional<RuleEntryPage> page;
        while (!page) {
            const std::uint64_t revision = m_revision;
            page = co_await m_rules.listEntries(m_subscriptionId, m_cursor, m_action);
            if (revision != m_revision)
                page.reset(); // it may lack what the user has changed meanwhile
        }
        for (const RuleEntry& entry : page->entries)
            put(entry, ++m_lastRank);
        if (page->nextCursor && m_cursors.contains(*page->nextCursor)) // or a search would never end
            throw StateError(QStringLiteral("Rule entry pagination repeated cursor: ") + *page->nextCursor);
        // Not reached after a failure, so the cursor stays and the next loadMore asks for the same
        // page again.
        m_cursor = page->nextCursor;
        m_cursors.insert(m_cursor.value_or(QString()));
        m_isComplete = !m_cursor;
    } catch (const std::exception&) {
        m_loadFailure = std::current_exception();
    }
    // C++ allows no co_await inside a catch block, hence the stored exception and this step after
    // it.
    if (m_loadFailure && m_order.isEmpty())
        for (const RuleEntry& entry : co_await m_rules.editedEntries(m_subscriptionId))
            put(entry, ++m_lastRank);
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
        // A copy, because put and take may change m_order during afterOthers.
        const QStringList order = m_order;
        for (qsizetype i = 0; i < order.size(); ++i) {
            // First true at index 4999, so a shorter list is searched in one go.
            if (i % atOnce == atOnce - 1)
                co_await afterOthers();
            if (search != m_searches)
                co_return; // the user has typed on
            const auto item = m_items.constFind(order[i]);
            if (item != m_items.cend() && matches(item->entry, query))
                found += order[i];
        }
    } while (revision != m_revision);
    // Nothing suspends between the last comparison of revisions and this line, so what was found
    // still fits m_items.
    m_query = query;
    m_shown = found;
    tell();
    if (!m_query.isEmpty() && !m_loadFailure)
        loadMore(); // whoever searches means all of them
}

// --- Changes ---

ScopedTaskOf<LocalMutationResult> RuleEntryList::add(RuleEntry entry) {
    put(entry, --m_firstRank);
    tell();
    const Task<LocalMutationResult> change = m_rules.mutateLocalEntries(m_subscriptionId, {.add = {entry}});
    // failure() gives the exception as a value, so that the list can be put right before it is
    // rethrown.
    const std::exception_ptr failure = co_await change.failure();
    if (!failure)
        co_return co_await change;
    take(keyOf(entry.host));
    tell();
    std::rethrow_exception(failure);
}

ScopedTaskOf<LocalMutationResult> RuleEntryList::changeAction(RuleEntry entry, RuleAction action) {
    const RuleEntry changed{entry.host, action};
    put(changed, ++m_lastRank);
    tell();
    const Task<LocalMutationResult> change =
        m_rules.mutateLocalEntries(m_subscriptionId, {.update = {changed}});
    const std::exception_ptr failure = co_await change.failure();
    if (!failure)
        co_return co_await change;
    // Undone only if the entry is still as this call left it; a later change or removal by the
    // user stands.
    if (const RuleEntry* present = findEntryByKey(entry.host); present && *present == changed)
        put(entry, ++m_lastRank);
    tell();
    std::rethrow_exception(failure);
}

ScopedTaskOf<LocalMutationResult> RuleEntryList::remove(RuleEntry entry) {
    const std::optional<std::int64_t> rank = take(keyOf(entry.host));
    tell();
    const Task<LocalMutationResult> change =
        m_rules.mutateLocalEntries(m_subscriptionId, {.remove = {entry.host}});
    const std::exception_ptr failure = co_await change.failure();
    if (!failure)
        co_return co_await change;
    // With its old rank the entry returns between its former neighbours. Without one it was not in
    // the list, and nothing is put back.
    if (rank)
        put(entry, *rank);
    tell();
    std::rethrow_exception(failure);
}

ScopedTaskOf<RuleEntryList::Differences> RuleEntryList::compare(const QList<RuleEntry> entries) {
    constexpr qsizetype atOnce = 2000;
    m_isAllWanted = true;
    // When a page fails, entries that were not loaded count as added below.
    co_await loadMore();
    m_isAllWanted = false;
    Differences differences;
    for (qsizetype i = 0; i < entries.size(); ++i) {
        if (i % atOnce == atOnce - 1)
            co_await afterOthers();
        const RuleEntry* known = findEntryByKey(entries[i].host);
        if (!known)
            differences.added += entries[i];
        else if (known->action != entries[i].action)
            differences.changed += entries[i];
    }
    co_return differences;
}

ScopedTaskOf<RuleSubscriptions::Merged> RuleEntryList::merge(Differences differences) {
    constexpr qsizetype atOnce = 300;
    // It runs on when the list goes.
    const Task<RuleSubscriptions::Merged> merging =
        m_rules.merge(m_subscriptionId, differences.added, differences.changed);
    m_items.reserve(m_items.size() + differences.added.size()); // growing takes long, once there are many
    qsizetype count = 0;
    for (const QList<RuleEntry>* const entries : {&differences.changed, &differences.added}) {
        for (const RuleEntry& entry : *entries) {
            // Counts across both lists, so others get their turn at 300, 600 and so on.
            if (++count % atOnce == 0) {
                if (entries == &differences.changed)
                    tell(); // some may have left the list
                co_await afterOthers();
            }
            put(entry, --m_firstRank);
        }
        tell();
    }
    const std::exception_ptr failure = co_await merging.failure();
    if (!failure)
        co_return co_await merging;
    // Nobody can tell how far it came.
    m_items.clear();
    m_order.clear();
    m_shown.clear();
    m_cursor.reset();
    m_cursors.clear();
    m_isComplete = false;
    // Makes a page request or search that began before the reset discard its result.
    ++m_revision;
    co_await loadMore();
    std::rethrow_exception(failure);
}

} // namespace vossik
