// The account's nodes as every screen shows them, and the one that the user has chosen.
#pragma once

#include "base/async/notifier.h"
#include "l10n/ui_text.h"
#include "proxy_config/server_node.h"

namespace vossik {

struct ShownNodes {
    std::optional<QList<ServerNode>> nodes; // none until they were loaded first
    std::optional<ServerNode> selected;
    bool isRefreshing = false;
    // Why there are none.
    UiText loadError;
    QString loadErrorTraceId;
};

// By its name without the blanks that may surround it, as the settings keep that of the node used last.
std::optional<ServerNode> findByName(const QList<ServerNode>& nodes, const QString& name);

class NodeList {
public:
    const ShownNodes& shown() const { return m_shown; }
    // Told after each change, and not when a refresh has brought the same again.
    [[nodiscard]] Subscription observe(std::function<void(const ShownNodes&)> observer) const {
        return m_changes.listen(std::move(observer));
    }

    // Keeps the choice: the selected node becomes its own newer form, as far as that can be told.
    void replace(QList<ServerNode> nodes);
    // The same; while nothing is selected, the node of this name is, or else the first.
    void show(QList<ServerNode> nodes, const QString& lastUsed);
    // The node as the list has it now, and itself when it is gone.
    ServerNode newestOf(const ServerNode& node) const;
    void showLoadError(UiText message, QString traceId = {});
    void setRefreshing(bool isRefreshing);
    void select(std::optional<ServerNode> node);
    // Selects the node by which the client is connected, as the list has it.
    void showInUse(const ServerNode& node);
    // As the running connection has measured it.
    void setLatency(const ServerNode& node, std::int64_t milliseconds);
    // Of an account that was left.
    void clear();

private:
    ShownNodes m_shown;
    QList<ServerNode> m_former;        // before the last change
    QList<ServerNode> m_selectedForms; // the selected node, as the lists have had it
    Stream<ShownNodes> m_changes;
};

} // namespace vossik
