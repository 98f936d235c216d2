/*
 * Gathers the changes to the picker's content into one signal for each turn of the event loop, and
 * picks and orders the nodes for a search.
 */
#include "ui/home/node_list_state.h"

#include "base/text.h"

#include <QSet>

namespace vossik {

void NodeListState::changed() {
    // While closed, the first test ends the line before m_isScheduled is set, so a change then
    // leaves nothing pending.
    if (!m_isOpen || std::exchange(m_isScheduled, true))
        return;
    QMetaObject::invokeMethod(
        this,
        [this] {
            // Cleared before the signal, so that a change made by a listener schedules another
            // round. The picker may have closed since the call was queued, hence the second look
            // at m_isOpen.
            m_isScheduled = false;
            if (m_isOpen)
                Q_EMIT listRevised();
        },
        Qt::QueuedConnection);
}

QList<ServerNode> visibleNodes(const NodeListContent& content, const QString& query) {
    const QString wanted = trimmed(query);
    const QSet<QString> favorites(content.favorites.begin(), content.favorites.end());
    // Both parts keep the order of the subscription.
    QList<ServerNode> first, others;
    for (const ServerNode& node : content.nodes.nodes)
        if (wanted.isEmpty() || node.name().contains(wanted, Qt::CaseInsensitive) ||
            node.type().contains(wanted, Qt::CaseInsensitive))
            (favorites.contains(node.name()) ? first : others) += node;
    return first + others;
}

} // namespace vossik
