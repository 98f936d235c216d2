#include "ui/settings/chain_proxy_section.h"

#include "ui/common/feedback_toast.h"
#include "ui/settings/chain_proxy_dialog.h"

namespace vossik {

ChainProxySection::ChainProxySection(UserSubscriptionService& personalNodes, QWidget* parent)
    : SectionCard({u"链式代理", u"Chain proxy"}, {}, parent)
    , m_personalNodes(personalNodes)
    , m_exit(new SettingRow(Icon::chain, {u"个人出口节点", u"Personal exit"}))
    , m_change(personalNodes.observe([this] { showChain(); })) {
    m_exit->setObjectName(QStringLiteral("settings_chain_proxy"));
    addRow(m_exit);
    connect(m_exit, &SettingRow::clicked, this, &ChainProxySection::editChainProxy);
    personalNodes.ensureInitialized().ignoreFailure(); // the dialog tells it
    showChain();
}

void ChainProxySection::setCoreFeatures(const CoreFeatures& features) {
    m_core = features;
    showChain();
}

void ChainProxySection::showChain() {
    // A chain that cannot work stops every connection.
    setVisible(m_core.chainsNodes || m_personalNodes.isChainEnabled());
    if (m_personalNodes.isChainEnabled() && !m_personalNodes.isChainExitActive())
        return m_exit->setSubtitle(
            {u"已启用 · 尚未选择出口，无法连接", u"On · no exit chosen, so nothing can connect"});
    if (!m_personalNodes.isChainEnabled())
        return m_exit->setSubtitle(
            {u"未启用 · 当前机场 → 个人出口 → 目标", u"Off · airport → personal exit → target"});
    const auto exit = std::ranges::find_if(m_personalNodes.subscriptions(), &UserSubscription::hasChainExit);
    m_exit->setSubtitle(
        [name = exit->chainExitNodeName.value_or(QString())](const AppLocalizations& strings) {
            return UiText(u"已选择：", u"Selected: ").in(strings) +
                   (name.isEmpty() ? UiText(u"个人节点", u"personal node").in(strings) : name);
        });
}

ScopedTask ChainProxySection::editChainProxy() {
    const auto isChanged = co_await showAppDialog<bool>(this, [this](std::function<void(bool)> close) {
        return new ChainProxyDialog(m_personalNodes, m_core.chainsSafely, std::move(close),
                                    this); // its first texts are made before it is shown
    });
    if (isChanged.value_or(false))
        showAppSnackBar(this,
                        {u"链式代理配置已保存，将在下次连接或重连后生效。",
                         u"Chain proxy saved. It will apply on the next connection or reconnect."},
                        SnackBarKind::success);
}

} // namespace vossik
