#include "connection/node_list.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "nodes/entry_address.h"

namespace vossik {

// Nodes are equal when the core would do the same with them; users see more, such as the name and the price.
static bool looksSame(const ServerNode& a, const ServerNode& b) {
    return a.name() == b.name() && a == b && a.settings() == b.settings();
}

// All that is made of a node shares its results, such as what a connection dials.
static bool isMadeOfSame(const ServerNode& a, const ServerNode& b) {
    return &a.probeResults() == &b.probeResults();
}

// By the panel's id, which a node keeps whatever else changes.
static std::optional<ServerNode> findById(const QList<ServerNode>& nodes, const ServerNode& node) {
    ServerNodeFields fields = node.fields();
    fields.type.clear(); // so that its address does not tell it
    return ServerNode::findRefreshed(nodes, node.withFields(std::move(fields)));
}

static QMultiHash<QString, ServerNode> byName(const QList<ServerNode>& nodes) {
    QMultiHash<QString, ServerNode> named;
    for (const ServerNode& node : nodes)
        named.insert(node.name(), node);
    return named;
}

std::optional<ServerNode> findUsedLast(const QList<ServerNode>& nodes, const QString& lastUsedNode) {
    const auto found =
        std::ranges::find(nodes, lastUsedNode, [](const ServerNode& node) { return trimmed(node.name()); });
    return found == nodes.end() ? std::nullopt : std::optional(*found);
}

void NodeList::replace(QList<ServerNode> nodes) {
    if (m_shown.nodes && m_shown.loadError.isEmpty() && std::ranges::equal(*m_shown.nodes, nodes, looksSame))
        return;
    if (m_shown.nodes && !m_shown.nodes->isEmpty())
        releaseOnWorker(std::exchange(m_former, *m_shown.nodes));
    m_shown.nodes = std::move(nodes);
    if (const auto before = std::exchange(m_shown.selected, std::nullopt)) {
        m_shown.selected = newestOf(*before);
        m_selectedForms += *m_shown.selected;
    }
    m_shown.loadError = {};
    m_shown.loadErrorTraceId.clear();
    m_changes.emit(m_shown);
}

ServerNode NodeList::newestOf(const ServerNode& node) const {
    const QList<ServerNode> nodes = m_shown.nodes.value_or(QList<ServerNode>());
    if (std::ranges::any_of(nodes, std::bind_front(looksSame, node)))
        return node;
    if (const auto known = findById(nodes, node))
        return *known;
    // The selected one was followed from list to list, which tells more than the last change alone.
    if (m_shown.selected && std::ranges::any_of(m_selectedForms, std::bind_front(isMadeOfSame, node)))
        return *m_shown.selected;
    return successorOf(node);
}

ServerNode NodeList::successorOf(const ServerNode& node) const {
    const QList<ServerNode> nodes = m_shown.nodes.value_or(QList<ServerNode>());
    // A connection may dial it elsewhere.
    ServerNodeFields fields = node.fields();
    fields.server = originHost(node);
    fields.port = originPort(node);
    ServerNode own = node.withFields(std::move(fields));
    // As the list had it before its last change: a tunnel or an older list has it otherwise.
    if (const auto before = ServerNode::findRefreshed(m_former, own); before && before->name() == own.name())
        own = *before;
    const QMultiHash<QString, ServerNode> former = byName(m_former);
    const QMultiHash<QString, ServerNode> present = byName(nodes);
    const bool wasListed = former.contains(own.name(), own);
    QSet<ServerNode> gone;
    for (const ServerNode& it : m_former)
        if (!present.contains(it.name(), it))
            gone += it;
    const auto isAlike = [&](const ServerNode& listed) {
        return listed == own || isMadeOfSame(listed, node);
    };
    QList<ServerNode> same;
    QList<ServerNode> changed;
    for (const ServerNode& listed : nodes) {
        const bool isOwn = listed.name() == own.name() && listed == own;
        if (wasListed && !isOwn && former.contains(listed.name(), listed))
            continue; // a neighbour, which is as it was
        if (isAlike(listed))
            same += listed;
        else if (!gone.contains(listed)) // else a neighbour has another name now
            changed += listed;
    }
    const QList<ServerNode>& candidates = same.isEmpty() ? changed : same;
    // Its address tells it only where no neighbour shared that.
    if (!same.isEmpty() || ServerNode::findRefreshed(m_former, own) == own)
        if (const auto refreshed = ServerNode::findRefreshed(candidates, own))
            return *refreshed;
    const auto sameName = std::ranges::find(candidates, node.name(), &ServerNode::name);
    if (sameName != candidates.end())
        return *sameName;
    const auto alike = std::ranges::find_if(nodes, isAlike);
    return alike == nodes.end() ? node : *alike;
}

void NodeList::show(QList<ServerNode> nodes, const QString& lastUsed) {
    if (!nodes.isEmpty() && !m_shown.selected)
        select(findUsedLast(nodes, lastUsed).value_or(nodes.first()));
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
