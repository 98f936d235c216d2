#include "connection/node_list.h"

namespace vossik {

void NodeList::replace(QList<ServerNode> nodes) {
    ShownNodes shown = m_shown.value();
    if (shown.selected)
        if (std::optional<ServerNode> refreshed = ServerNode::findRefreshed(nodes, *shown.selected))
            shown.selected = std::move(refreshed);
    shown.nodes = std::move(nodes);
    shown.loadError.clear();
    shown.loadErrorTraceId.clear();
    m_shown.set(std::move(shown));
}

void NodeList::showLoadError(QString message, QString traceId) {
    m_shown.set({.nodes = QList<ServerNode>(),
                 .isRefreshing = m_shown.value().isRefreshing,
                 .loadError = std::move(message),
                 .loadErrorTraceId = std::move(traceId)});
}

void NodeList::setRefreshing(bool isRefreshing) {
    ShownNodes shown = m_shown.value();
    shown.isRefreshing = isRefreshing;
    m_shown.set(std::move(shown));
}

void NodeList::select(std::optional<ServerNode> node) {
    ShownNodes shown = m_shown.value();
    shown.selected = std::move(node);
    m_shown.set(std::move(shown));
}

} // namespace vossik
