// The panel in which the user chooses a node.
#pragma once

#include "ui/common/panel.h"
#include "ui/common/row_list.h"
#include "ui/common/traffic_speed_text.h"
#include "ui/home/node_list_state.h"

class QVBoxLayout;

namespace vossik {

class AirportConfig;
class NodePickerHeader;

class NodePicker : public Panel {
    Q_OBJECT

public:
    struct Services {
        NodeListState& state;
        HomeActions actions;
        std::function<void(const QString& nodeName)> onToggleFavorite;
        const AirportConfig& airport;
        const Notifier<LiveSpeeds>& speeds;
    };
    // As a sheet it rises from the lower edge of a narrow window.
    NodePicker(Services services, bool isSheet, QWidget* parent = nullptr);

Q_SIGNALS:
    void closeRequested();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void search(const QString& text);
    void refresh();
    void showBody(const NodeListContent& content);
    QWidget* failure(const HomeNodes& nodes);

    const Services m_services;
    QString m_query;
    QList<ServerNode> m_shown;
    NodePickerHeader* m_header;
    RowList* m_list;
    QVBoxLayout* m_body;
    QWidget* m_notice = nullptr; // in place of the list
};

} // namespace vossik
