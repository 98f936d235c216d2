#include "connection/node_list.h"

#include "base/text.h"
#include "nodes/entry_address.h"

namespace vossik {

// Nodes are equal when the core would do the same with them; users see more, such as the name and the price.
static bool looksSame(const ServerNode& a, const ServerNode& b) {
    return a.name() == b.name() && a == b && a.settings() == b.settings();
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
        m_former = *m_shown.nodes;
    m_shown.nodes = std::move(nodes);
    if (m_shown.selected)
        m_shown.selected = newestOf(*m_shown.selected);
    m_shown.loadError = {};
    m_shown.loadErrorTraceId.clear();
    m_changes.emit(m_shown);
}

ServerNode NodeList::newestOf(const ServerNode& node) const {
    const QList<ServerNode> nodes = m_shown.nodes.value_or(QList<ServerNode>());
    if (std::ranges::any_of(nodes, [&node](const ServerNode& listed) { return looksSame(listed, node); }))
        return node;
    // A connection may dial it elsewhere.
    ServerNodeFields fields = node.fields();
    fields.server = originHost(node);
    fields.port = originPort(node);
    const ServerNode own = node.withFields(std::move(fields));
    // Where neighbours shared its address, the one that still has it may be one of them.
    if (std::ranges::count_if(m_former, std::bind_front(ServerNode::isSameNode, own)) < 2)
        if (const auto refreshed = ServerNode::findRefreshed(nodes, own))
            return *refreshed;
    // At another address, or with new credentials. Where several share both, their names may have moved on.
    const auto sameName = std::ranges::find(nodes, node.name(), &ServerNode::name);
    const auto same = std::ranges::find(nodes, own);
    if (same != nodes.end() && (sameName == nodes.end() || *sameName != own))
        return *same;
    return sameName == nodes.end() ? node : *sameName;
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
    if (node) // a refresh may have come while he was on the way to it
        node = newestOf(*node);
    if (node.has_value() == m_shown.selected.has_value() && (!node || looksSame(*node, *m_shown.selected)))
        return;
    m_shown.selected = std::move(node);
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
    m_changes.emit(m_shown);
}

} // namespace vossik
