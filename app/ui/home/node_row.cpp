#include "ui/home/node_row.h"

#include "ui/common/layout.h"
#include "ui/common/text_label.h"
#include "ui/home/node_texts.h"

#include <QHBoxLayout>

namespace vossik {

constexpr int speedNeeds = 152; // below the name

// Empty for a node that the core cannot use, through which nothing flows.
static QString outboundTagOf(const ServerNode& node) {
    try {
        return outboundTagForNode(node);
    } catch (const std::exception&) {
        return {};
    }
}

NodeRow::NodeRow(const Notifier<LiveSpeeds>& speeds, QWidget* parent)
    : ListRow(parent)
    , m_title(new TextLabel({14, 600, 1.4}))
    , m_protocol(new TextLabel({12, 400, 1.4, &AppPalette::textSecondary}))
    , m_speed(new TrafficSpeedText(speeds))
    , m_latency(new TextLabel({12, 500, 1.4, &AppPalette::textSecondary}))
    , m_favorite(new AppButton(Icon::favorite, {u"收藏", u"Add to favorites"}))
    , m_mark(new IconLabel(Icon::none, 18, &AppPalette::accent)) {
    m_latency->setMaximumWidth(72);
    m_latency->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    m_favorite->setFixedSize(48, 48);
    connect(m_favorite, &QPushButton::clicked, this, [this] { Q_EMIT favoriteToggled(m_name); });

    auto* second = new QHBoxLayout;
    second->setSpacing(0);
    second->addWidget(m_protocol);
    second->addWidget(m_speed);
    second->addStretch();
    auto* texts = new QVBoxLayout;
    texts->setSpacing(1);
    texts->addStretch();
    texts->addWidget(m_title);
    texts->addLayout(second);
    texts->addStretch();
    auto* row = new QHBoxLayout(this);
    setRowMargins(*row, 16, 12, 0);
    row->setSpacing(0);
    row->addLayout(texts, 1);
    row->addSpacing(8);
    row->addWidget(m_latency);
    row->addSpacing(2);
    row->addWidget(m_favorite);
    row->addWidget(m_mark);
}

void NodeRow::setNode(const ServerNode& node, const AirportConfig& airport) {
    const LatencyLabel latency = latencyLabel(node, airport);
    const QString protocol = protocolLine(node, nodeMultiplierLabel(node).value_or(QString()));
    m_name = node.name();
    m_title->setText(m_name);
    m_title->setColor(latency.isUnreachable ? PaletteColor(&AppPalette::danger) : &AppPalette::textPrimary);
    m_protocol->setText(protocol);
    m_speed->setOutboundTag(outboundTagOf(node));
    m_latency->setText(latency.text.isEmpty() ? UiText(QStringLiteral("—")) : latency.text);
    m_latency->setColor(latency.color);
    m_favorite->setObjectName(QStringLiteral("node_favorite_") + m_name);
    setToolTip(UiText(QStringLiteral("选择 ") + m_name, QStringLiteral("Select ") + m_name).in(this));
    setText([name = m_name, protocol, latency = latency.text](const AppLocalizations& strings) {
        return QStringList{name, protocol, latency.in(strings)}.join(QStringLiteral(", "));
    });
}

void NodeRow::setSelected(bool isSelected) {
    ListRow::setSelected(isSelected);
    m_mark->setIcon(isSelected ? Icon::check : Icon::none);
}

void NodeRow::setFavorite(bool isFavorite) {
    m_favorite->setIcon(Icon::favorite, 18, isFavorite ? IconFill::shape : IconFill::lines);
    m_favorite->setIconColor([isFavorite](const AppPalette& palette) {
        return isFavorite ? palette.textSecondary : colorWithAlpha(palette.textSecondary, 0.55);
    });
    m_favorite->setName(isFavorite ? UiText(u"取消收藏", u"Remove from favorites")
                                   : UiText(u"收藏", u"Add to favorites"));
}

void NodeRow::resizeEvent(QResizeEvent* event) {
    ListRow::resizeEvent(event);
    m_speed->setMaximumWidth(m_latency->x() - m_title->x() >= speedNeeds ? QWIDGETSIZE_MAX : 0);
}

} // namespace vossik
