// What the node picker shows. The home page keeps it, so that a picker that is opened again stands as it was
// left.
#pragma once

#include "ui/home/home_state.h"

#include <QObject>

namespace vossik {

struct NodeListContent {
    HomeNodes nodes;
    QStringList favorites; // names
    bool isConnected = false;
    bool isPlanExpired = false;
};

class NodeListState : public QObject {
    Q_OBJECT

public:
    const NodeListContent& content() const { return m_content; }
    template <class Change>
    void change(Change change) {
        change(m_content);
        changed();
    }

    QString searchText;
    int scrollPosition = 0;

    // While a picker is open, `listRevised` tells it of changes: once for all of a turn of the event loop.
    void setOpen(bool isOpen) { m_isOpen = isOpen; }
    bool isOpen() const { return m_isOpen; }

Q_SIGNALS:
    void listRevised();

private:
    void changed();

    NodeListContent m_content;
    bool m_isOpen = false;
    bool m_isScheduled = false;
};

// Those whose name or protocol has the text in it, favourites first.
QList<ServerNode> visibleNodes(const NodeListContent& content, const QString& query);

} // namespace vossik
