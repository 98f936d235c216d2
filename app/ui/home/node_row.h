// A node as it is offered for choice.
#pragma once

#include "proxy_config/server_node.h"
#include "ui/common/app_button.h"
#include "ui/common/list_row.h"
#include "ui/common/traffic_speed_text.h"

namespace vossik {

class AirportConfig;

class NodeRow : public ListRow {
    Q_OBJECT

public:
    explicit NodeRow(const Notifier<LiveSpeeds>& speeds, QWidget* parent = nullptr);

    void setNode(const ServerNode& node, const AirportConfig& airport);
    void setSelected(bool isSelected) override;
    void setFavorite(bool isFavorite);

Q_SIGNALS:
    void favoriteToggled(const QString& nodeName);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QString m_name;
    TextLabel* m_title;
    TextLabel* m_protocol;
    TrafficSpeedText* m_speed;
    TextLabel* m_latency;
    AppButton* m_favorite;
    IconLabel* m_mark;
};

} // namespace vossik
