#include "ui/settings/chain_proxy_dialog.h"

#include "base/text.h"
#include "proxy_config/outbound_list.h"
#include "ui/common/error_display.h"
#include "ui/common/layout.h"
#include "ui/common/progress_ring.h"
#include "ui/common/row_list.h"
#include "ui/settings/chain_proxy_loading.h"

#include <QScrollBar>
#include <QVBoxLayout>

namespace vossik {

constexpr int rowHeight = 60;
constexpr int lowWindow = 700;

static TextLabel* paragraph(const TextStyle& style, const UiText& text = {}) {
    auto* label = new TextLabel(style, text);
    label->setMaximumLines(0);
    return label;
}

// Why a node cannot be the exit.
static UiText refusalOf(const ServerNode& node) {
    const QString network = trimmed(node.network().value_or(QString())).toLower();
    const bool isUdp =
        QStringList{QStringLiteral("hysteria2"), QStringLiteral("tuic"), QStringLiteral("wireguard")}
            .contains(node.type()) ||
        network == u"udp" || network == u"quic" || network == u"kcp";
    if (isUdp)
        return {
            u"此节点不能作为链式出口。请选择受支持的 TCP 节点；Hysteria2、TUIC、WireGuard 及其他 UDP/QUIC "
            u"节点不可用。",
            u"This node cannot be used as a chain exit. Choose a supported TCP node; Hysteria2, TUIC, "
            u"WireGuard, and other UDP/QUIC nodes are unavailable."};
    return {u"此协议未声明可安全用于 TCP 链式出口。",
            u"This protocol does not advertise safe TCP chain-exit support."};
}

static QWidget* makeEmptyState() {
    auto* empty = new QWidget;
    auto* column = new QVBoxLayout(empty);
    column->setContentsMargins(0, 24, 0, 24);
    column->setSpacing(12);
    column->addWidget(new IconLabel(Icon::chain, 28, &AppPalette::textTertiary), 0, Qt::AlignHCenter);
    column->addWidget(
        centredText(appTextTheme::dialogContent, {u"尚未导入个人节点", u"No personal nodes imported yet"}));
    return empty;
}

static bool isExit(const UserSubscription& subscription, const ServerNode& node) {
    return findChainExitNode(subscription, {node}).has_value();
}

ChainProxyDialog::ChainProxyDialog(UserSubscriptionService& personalNodes, bool canChain,
                                   std::function<void(bool)> close, QWidget* parent)
    : DialogSurface(parent)
    , m_personalNodes(personalNodes)
    , m_canChain(canChain)
    , m_close(std::move(close))
    , m_refresh(new AppButton(Icon::refresh, &AppLocalizations::refresh))
    , m_link(new FormTextField({u"订阅地址或节点分享链接", u"Subscription URL or node share link"}))
    , m_import(new AppButton(ButtonKind::filled, {u"导入", u"Import"}))
    , m_message(paragraph(appTextTheme::dialogContent))
    , m_ring(new ProgressRing(28, 3))
    , m_count(new TextLabel(appTextTheme::labelMedium))
    , m_scrollHint(paragraph(appTextTheme::bodySmall, {u"可滚动浏览，拖动右侧滚动条查看更多",
                                                       u"Scroll to browse; drag the scrollbar to see more"}))
    , m_list(RowList::of<TextRow>([this](TextRow& row, int index) { fillRow(row, index); }))
    , m_empty(makeEmptyState())
    , m_disable(new DialogButton({u"关闭链式代理", u"Disable chain proxy"}))
    , m_change(personalNodes.observe([this] { showNodes(); })) {
    setObjectName(QStringLiteral("chain_proxy_dialog"));
    setPreferredWidth(560);
    m_refresh->setObjectName(QStringLiteral("chain_proxy_refresh"));
    m_message->setObjectName(QStringLiteral("chain_proxy_message"));
    m_message->setSelectable(); // its trace identifier
    m_count->setObjectName(QStringLiteral("chain_proxy_node_count"));
    m_scrollHint->setObjectName(QStringLiteral("chain_proxy_scroll_hint"));
    m_list->setObjectName(QStringLiteral("chain_proxy_node_list"));
    m_list->verticalScrollBar()->setObjectName(QStringLiteral("chain_proxy_node_scrollbar"));
    m_list->setAccessibleName(UiText(u"选择个人出口", u"Choose personal exit").in(this));
    m_list->setRowHeight(rowHeight);
    m_empty->setObjectName(QStringLiteral("chain_proxy_empty_state"));
    m_disable->setObjectName(QStringLiteral("chain_proxy_disable"));
    auto* cancel = new DialogButton(&AppLocalizations::cancel);

    auto* title = new QHBoxLayout;
    title->addWidget(new TextLabel(appTextTheme::dialogTitle, {u"链式代理", u"Chain proxy"}), 1);
    title->addWidget(m_refresh);
    QVBoxLayout& column = content();
    column.setSpacing(12);
    column.addLayout(title);
    column.addWidget(
        paragraph(appTextTheme::dialogContent,
                  {u"流量路径：当前机场节点 → 个人出口 → 目标。链式代理仅处理经代理的 TCP "
                   u"流量；任一跳失败都会停止连接，不会改为直连。",
                   u"Path: current airport node → personal exit → target. Chain proxy handles proxied TCP "
                   u"traffic only; if "
                   u"either hop fails, the connection stops instead of falling back to direct."}));
    column.addWidget(makeImport());
    column.addWidget(m_message);
    auto* heading = new QHBoxLayout;
    heading->addWidget(new TextLabel(appTextTheme::titleSmall, {u"选择个人出口", u"Choose personal exit"}),
                       1);
    heading->addWidget(m_count);
    column.addLayout(heading);
    column.addWidget(m_ring, 0, Qt::AlignCenter);
    column.addWidget(m_scrollHint);
    column.addWidget(m_list);
    column.addWidget(m_empty);
    setButtons({m_disable, cancel});

    connect(m_refresh, &QPushButton::clicked, this, &ChainProxyDialog::refresh);
    connect(m_list, &RowList::activated, this, &ChainProxyDialog::select);
    connect(m_disable, &QPushButton::clicked, this, &ChainProxyDialog::disable);
    connect(cancel, &QPushButton::clicked, this, [this] { m_close(false); });
    showMessage({});
    load();
}

QWidget* ChainProxyDialog::makeImport() {
    m_link->setObjectName(QStringLiteral("chain_proxy_link"));
    m_link->setHint(QStringLiteral("https://… / vmess://… / vless://…"));
    m_link->setInputAction(FormTextField::InputAction::done);
    m_import->setObjectName(QStringLiteral("chain_proxy_import"));
    auto* controls = new QWidget;
    controls->setObjectName(QStringLiteral("chain_proxy_import_controls"));
    auto* row = new QHBoxLayout(controls);
    row->setContentsMargins({});
    row->setSpacing(10);
    row->addWidget(m_link, 1);
    row->addWidget(m_import, 0, Qt::AlignTop);
    m_import->setFixedHeight(m_link->sizeHint().height());
    connect(m_import, &QPushButton::clicked, this, &ChainProxyDialog::import);
    connect(m_link, &FormTextField::submitted, this, &ChainProxyDialog::import);
    return controls;
}

void ChainProxyDialog::showNodes() {
    // The field's label needs the whole width of a narrow window.
    auto* importRow = static_cast<QBoxLayout*>(m_link->parentWidget()->layout());
    importRow->setDirection(isCompactWidth(this) ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
    m_nodes = m_personalNodes.nodes();
    const bool hasNodes = !m_nodes.isEmpty();
    m_ring->setVisible(m_isLoading);
    m_list->setVisible(hasNodes && !m_isLoading);
    m_list->setCount(m_nodes.size());
    const int mostRows = window()->height() < lowWindow ? 3 : 4;
    m_list->setFixedHeight(rowHeight * std::clamp(int(m_nodes.size()), 1, mostRows));
    m_scrollHint->setVisible(m_nodes.size() > mostRows && !m_isLoading);
    m_count->setVisible(hasNodes && !m_isLoading);
    m_count->setText([count = m_nodes.size()](const AppLocalizations& strings) {
        return QString::number(count) + UiText(u" 个节点", u" nodes").in(strings);
    });
    m_empty->setVisible(!hasNodes && !m_isLoading);
    m_disable->setVisible(m_personalNodes.isChainEnabled());
}

void ChainProxyDialog::fillRow(TextRow& row, int index) const {
    const auto& [subscription, node] = m_nodes[index];
    const bool canBeExit = isChainSafe(node);
    row.setTexts(node.name(), canBeExit ? subscription.name + QStringLiteral(" · ") + node.type().toUpper()
                                        : refusalOf(node).in(this));
    row.setIcon(canBeExit ? Icon::server : Icon::block,
                canBeExit ? &AppPalette::textSecondary : &AppPalette::textTertiary);
    row.setSelected(m_personalNodes.isChainEnabled() && isExit(subscription, node));
}

void ChainProxyDialog::showMessage(const QString& message) {
    m_message->setText(message);
    m_message->setVisible(!message.isEmpty());
}

void ChainProxyDialog::setLoading(bool isLoading) {
    m_isLoading = isLoading;
    m_refresh->setEnabled(!isLoading && m_canChain);
    showNodes();
}

ScopedTask ChainProxyDialog::load() {
    setLoading(true);
    const QString message = co_await loadPersonalNodes(this, m_personalNodes, m_canChain);
    if (!message.isEmpty()) // else what stands there is about something that the user did meanwhile
        showMessage(message);
    setLoading(false);
}

ScopedTask ChainProxyDialog::refresh() {
    setLoading(true);
    showMessage({});
    if (const std::exception_ptr failure = co_await m_personalNodes.refreshAll().failure())
        showMessage(
            failureText(this, failure, u"chain-proxy-refresh",
                        {u"刷新个人节点失败，请重试。", u"Unable to refresh personal nodes. Please retry."}));
    else if (m_personalNodes.nodes().isEmpty())
        showMessage(UiText(u"没有获取到可用的个人节点。", u"No personal nodes were returned.").in(this));
    setLoading(false);
}

ScopedTask ChainProxyDialog::import() {
    if (m_import->isBusy())
        co_return;
    const QString link = trimmed(m_link->text());
    if (!UserSubscriptionService::isImportable(link)) {
        showMessage(UiText(u"请输入有效的 HTTP(S) 订阅地址或节点分享链接。",
                           u"Enter a valid HTTP(S) subscription URL or node share link.")
                        .in(this));
        co_return;
    }
    const Busy busy(m_import);
    showMessage({});
    if (const std::exception_ptr failure = co_await m_personalNodes.import(link).failure())
        showMessage(failureText(this, failure, u"chain-proxy-import",
                                {u"导入失败：链接不可访问、格式无效或未包含支持的节点。",
                                 u"Import failed: the link is unreachable, invalid, or contains no supported "
                                 u"nodes."}));
    else if (trimmed(m_link->text()) == link) // else he has typed the next one meanwhile
        m_link->setText({});
}

void ChainProxyDialog::select(int index) {
    const auto& [subscription, node] = m_nodes[index];
    if (!m_canChain)
        return;
    if (!isChainSafe(node))
        return showMessage(refusalOf(node).in(this)); // the row has no room for all of it
    apply(m_personalNodes.selectChainExit(subscription.id, node), QStringLiteral("chain-proxy-select"),
          {u"保存链式代理设置失败，请重试。", u"Unable to save chain-proxy settings. Please retry."});
}

void ChainProxyDialog::disable() {
    apply(m_personalNodes.disableChain(), QStringLiteral("chain-proxy-disable"),
          {u"关闭链式代理失败，请重试。", u"Unable to disable chain proxy. Please retry."});
}

ScopedTask ChainProxyDialog::apply(Task<> change, QString scenario, UiText failed) {
    std::exception_ptr failure;
    try {
        co_await change;
    } catch (const ChainProxyException& refusal) {
        failure = std::current_exception();
        failed = refusal.message();
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (failure)
        showMessage(failureText(this, failure, scenario, failed));
    else
        m_close(true);
}

} // namespace vossik
