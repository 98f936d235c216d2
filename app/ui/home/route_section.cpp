#include "ui/home/route_section.h"

#include "ui/common/layout.h"
#include "ui/common/painted_part.h"
#include "ui/common/text_label.h"
#include "ui/home/node_texts.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vossik {

constexpr int globalChoice = 0, ruleChoice = 1;

CardButton::CardButton(Icon icon, int height, const QString& key, QWidget* parent)
    : TappableSurface({}, parent)
    , m_texts(new QVBoxLayout) {
    setObjectName(key);
    setRadius(14);
    setMinimumHeight(height);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    m_texts->setSpacing(1);
    auto* row = new QHBoxLayout(this);
    setRowMargins(*row, 16, 12, 6);
    row->setSpacing(12);
    row->addWidget(new IconLabel(icon, 20));
    auto* middle = new QVBoxLayout;
    middle->addStretch();
    middle->addLayout(m_texts);
    middle->addStretch();
    row->addLayout(middle, 1);
    row->addWidget(new IconLabel(Icon::next, 18, &AppPalette::textTertiary));
}

QColor CardButton::backdrop(const AppPalette& palette) const {
    return palette.card;
}

void CardButton::paintEvent(QPaintEvent*) {
    const AppPalette& palette = appThemeOf(this).palette;
    QPainter painter(this);
    paintBox(painter, {.background = palette.card, .border = palette.border, .radius = 14}, palette.accent);
}

RouteSection::RouteSection(const HomeActions& actions, QWidget* parent)
    : QWidget(parent)
    , m_node(new CardButton(Icon::route, 64, QStringLiteral("home_selected_route")))
    , m_name(new TextLabel({16, 600, 1.35}))
    , m_about(new TextLabel({12, 400, 1.4, &AppPalette::textSecondary, 0, true}))
    , m_modes(new ChoiceGroup(ChoiceLook::segments, &AppLocalizations::routingRules)) {
    new PaintedPart(m_node, "home_selected_route_surface");
    m_name->setMaximumLines(2);
    m_node->texts().addWidget(m_name);
    m_node->texts().addWidget(m_about);
    connect(m_node, &QPushButton::clicked, this, &RouteSection::nodePressed);

    m_modes->setObjectName(QStringLiteral("home_route_mode_controls"));
    m_modes->setChoices({{.title = &AppLocalizations::globalMode, .key = QStringLiteral("route_mode_global")},
                         {.title = &AppLocalizations::ruleMode, .key = QStringLiteral("route_mode_rule")}});
    connect(m_modes, &ChoiceGroup::chosen, this, [this, actions](int index) {
        if (actions.setRouteMode)
            actions.setRouteMode(index == globalChoice ? RouteMode::global : RouteMode::rule);
        setRouteMode(m_mode); // which may have been refused
    });

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(8);
    column->addWidget(m_node);
    column->addWidget(m_modes);
    if (actions.onManageRoutingRules) {
        const UiText label(u"管理分流规则", u"Manage routing rules");
        auto* manage = new CardButton(Icon::rules, 48, QStringLiteral("home_manage_routing_rules"));
        manage->texts().addWidget(new TextLabel({14, 500, 1.4}, label));
        manage->setText(label);
        connect(manage, &QPushButton::clicked, this, [actions] { actions.onManageRoutingRules(); });
        column->addWidget(manage);
    }
}

void RouteSection::setNode(const std::optional<ServerNode>& node, bool isLoading,
                           const AirportConfig& airport) {
    const UiText name = node        ? UiText(node->name())
                        : isLoading ? UiText(u"正在加载节点…", u"Loading nodes…")
                                    : &AppLocalizations::noNodeSelected;
    const auto about = [node, latency = node ? latencyLabel(*node, airport, u" ms").text
                                             : UiText()](const AppLocalizations& strings) {
        return node ? protocolLine(*node, latency.in(strings)) : QString();
    };
    m_name->setText(name);
    m_about->setText(about);
    m_about->setVisible(node.has_value());
    m_node->setText([name, about](const AppLocalizations& strings) {
        return QStringLiteral("%1: %2. %3").arg(strings.selectNode(), name.in(strings), about(strings));
    });
}

void RouteSection::setRouteMode(const HomeRouteMode& mode) {
    m_mode = mode;
    m_modes->setCurrent(mode.mode == RouteMode::global ? globalChoice : ruleChoice);
    m_modes->setChoiceEnabled(ruleChoice, mode.isRuleAllowed);
    m_ruleRemark.set(mode.isRuleAllowed
                         ? UiText()
                         : UiText(u"当前内核不支持 TUN 规则模式", u"This core has no rule mode for TUN"));
}

} // namespace vossik
