// Which way the traffic takes: the chosen node, and whether all of it goes there.
#pragma once

#include "ui/common/choice_group.h"
#include "ui/home/home_state.h"

namespace vossik {

class AirportConfig;

// A card that leads on when it is pressed.
class CardButton : public TappableSurface, public Backdrop {
    Q_OBJECT

public:
    CardButton(Icon icon, int height, const QString& key, QWidget* parent = nullptr);

    QVBoxLayout& texts() const { return *m_texts; }
    QColor backdrop(const AppPalette& palette) const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QVBoxLayout* m_texts;
};

class RouteSection : public QWidget {
    Q_OBJECT

public:
    RouteSection(const HomeActions& actions, QWidget* parent = nullptr);

    void setNode(const std::optional<ServerNode>& node, bool isLoading, const AirportConfig& airport);
    void setRouteMode(const HomeRouteMode& mode);

Q_SIGNALS:
    void nodePressed();

private:
    CardButton* m_node;
    TextLabel* m_name;
    TextLabel* m_about;
    ChoiceGroup* m_modes;
    HomeRouteMode m_mode;
    FollowingText m_ruleRemark{m_modes, [this](const QString& text) {
                                   if (auto* rule =
                                           m_modes->findChild<QWidget*>(QStringLiteral("route_mode_rule")))
                                       rule->setToolTip(text);
                               }};
};

} // namespace vossik
