#include "connection/node_list.h"

#include "base/async/worker.h"
#include "base/text.h"

namespace vossik {

// Nodes are equal when the core would do the same with them; users see more, such as the name and the price.
static bool looksSame(const ServerNode& a, const ServerNode& b) {
    return a.name() == b.name() && a == b && a.settings() == b.settings();
}

std::optional<ServerNode> findByName(const QList<ServerNode>& nodes, const QString& name) {
    const auto found =
        std::ranges::find(nodes, name, [](const ServerNode& node) { return trimmed(node.name()); });
    return found == nodes.end() ? std::nullopt : std::optional(*found);
}

// What a change of the list has made of a node; itself when it is gone.
static ServerNode successorOf(const ServerNode& node, QList<ServerNode> former,
                              const QList<ServerNode>& nodes) {
    const auto isIt = std::bind_front(looksSame, node);
    if (std::ranges::none_of(former, isIt))
        former += node; // away for a while
    // Its id tells it, or its address, where no neighbour has the same.
    if (ServerNode::findRefreshed(former, node))
        if (const auto refreshed = ServerNode::findRefreshed(nodes, node))
            return *refreshed;
    const auto isThere = [&node](const ServerNode& it) { // also by new credentials
        return it.type() == node.type() && it.server() == node.server() && it.port() == node.port();
    };
    if (std::ranges::count_if(former, isThere) == 1 && std::ranges::count_if(nodes, isThere) == 1)
        return *std::ranges::find_if(nodes, isThere);

    // Else all the former nodes take places in the new list, one each: first where both name and settings are
    // the same, then where the settings are, then where the name is.
    QSet<qsizetype> taken;
    const auto findBy = [&](auto signOf) {
        QMultiHash<decltype(signOf(node)), qsizetype> places;
        for (qsizetype i = nodes.size() - 1; i >= 0; --i) // the last to go in is found first
            if (!taken.contains(i))
                places.insert(signOf(nodes[i]), i);
        std::optional<ServerNode> found;
        former.removeIf([&](const ServerNode& it) {
            const auto place = places.constFind(signOf(it));
            if (place == places.constEnd())
                return false;
            if (!found && isIt(it))
                found = nodes[*place];
            taken += *place;
            places.erase(place);
            return true;
        });
        return found;
    };
    if (const auto found = findBy([](const ServerNode& it) { return std::pair(it.name(), it); }))
        return *found;
    if (const auto found = findBy([](const ServerNode& it) { return it; }))
        return *found;
    if (const auto found = findBy([](const ServerNode& it) { return it.name(); }))
        return *found;
    const auto twin = std::ranges::find(nodes, node); // leads to the same server by another name
    return twin == nodes.end() ? node : *twin;
}

void NodeList::replace(QList<ServerNode> nodes) {
    if (m_shown.nodes && m_shown.loadError.isEmpty() && std::ranges::equal(*m_shown.nodes, nodes, looksSame))
        return;
    if (m_shown.nodes && !m_shown.nodes->isEmpty())
        releaseOnWorker(std::exchange(m_former, *m_shown.nodes));
    m_shown.nodes = std::move(nodes);
    if (m_shown.selected) {
        m_shown.selected = successorOf(*m_shown.selected, m_former, *m_shown.nodes);
        m_selectedForms += *m_shown.selected;
    }
    m_shown.loadError = {};
    m_shown.loadErrorTraceId.clear();
    m_changes.emit(m_shown);
}

ServerNode NodeList::newestOf(const ServerNode& node) const {
    // All that is made of a node shares its results, such as what a connection dials.
    const auto isIt = [&node](const ServerNode& it) {
        return looksSame(it, node) ||
               (it.name() == node.name() && &it.probeResults() == &node.probeResults());
    };
    const QList<ServerNode> nodes = m_shown.nodes.value_or(QList<ServerNode>());
    if (const auto listed = std::ranges::find_if(nodes, isIt); listed != nodes.end())
        return *listed;
    // The selected one was followed from list to list, which is surer than to look for it now.
    if (m_shown.selected && std::ranges::any_of(m_selectedForms, isIt))
        return *m_shown.selected;
    const auto before = std::ranges::find_if(m_former, isIt); // with its neighbours of then
    return before == m_former.end() ? successorOf(node, {}, nodes) : successorOf(*before, m_former, nodes);
}

void NodeList::show(QList<ServerNode> nodes, const QString& lastUsed) {
    if (!nodes.isEmpty() && !m_shown.selected)
        select(findByName(nodes, lastUsed).value_or(nodes.first()));
    replace(std::move(nodes));
}

void NodeList::showLoadError(UiText message, QString traceId) {
    m_shown = {.nodes = QList<ServerNode>(),
               .isRefreshing = m_shown.isRefreshing,
               .loadError = std::move(message),
               .loadErrorTraceId = std::move(traceId)};
    m_changes.emit(m_shown);
}

void NodeList::setRefreshing(bool isRefreshing) {
    if (isRefreshing == m_shown.isRefreshing)
        return;
    m_shown.isRefreshing = isRefreshing;
    m_changes.emit(m_shown);
}

void NodeList::select(std::optional<ServerNode> node) {
    const auto newest = node ? std::optional(newestOf(*node)) : std::nullopt; // there may have been a refresh
    if (node)
        m_selectedForms += *node;
    if (newest.has_value() == m_shown.selected.has_value() &&
        (!newest || looksSame(*newest, *m_shown.selected)))
        return;
    m_selectedForms = newest ? QList{*node, *newest} : QList<ServerNode>();
    m_shown.selected = newest;
    m_changes.emit(m_shown);
}

void NodeList::showInUse(const ServerNode& node) {
    if (m_shown.selected && m_shown.selected->name() == node.name())
        return;
    select(node);
}

void NodeList::setLatency(const ServerNode& node, std::int64_t milliseconds) {
    node.probeResults() = {.latencyMs = milliseconds};
    m_changes.emit(m_shown);
}

void NodeList::clear() {
    m_shown = {};
    m_former.clear();
    m_selectedForms.clear();
    m_changes.emit(m_shown);
}

} // namespace vossik
