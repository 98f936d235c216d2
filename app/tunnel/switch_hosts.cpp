#include "tunnel/switch_hosts.h"

namespace vossik {

SwitchHosts::SwitchHosts(Services services)
    : m_services(std::move(services)) {}

Task<std::optional<SwitchHostPlan>> SwitchHosts::prepareSwitchHosts(ServerNode node) {
    const ServerNode target =
        co_await m_services.addresses.resolveNode(co_await m_services.nodeRoutes.rewriteForConnect(node));
    const QStringList addresses = co_await m_services.addresses.ofNode(target);
    if (!m_services.session.baseline || addresses.isEmpty()) {
        m_services.control.set(&ConnectionState::lastErrorMessage,
                               QStringLiteral("transactional_tun_target_unresolved"));
        log(QStringLiteral(
            "TUN in-place switch refused: target endpoint could not be resolved without releasing the "
            "current tunnel"));
        co_return std::nullopt;
    }
    const QStringList before = *m_services.session.baseline;
    co_return SwitchHostPlan{target, addresses, before, together(before, addresses)};
}

Task<std::optional<int>> SwitchHosts::update(QStringList addresses, QString stage) {
    addresses.sort();
    std::optional<int> status;
    try {
        status = co_await m_services.changes.apply(
            [&](std::stop_token stop) { return m_services.bindings.updateNativeTunBypass(addresses, stop); });
    } catch (const std::exception&) {
        log(QStringLiteral("TUN in-place bypass %1 threw %2")
                .arg(stage, errorTypeName(std::current_exception())));
    }
    m_services.session.noteAnswer(status);
    co_return status;
}

Task<bool> SwitchHosts::applyHostBypass(SwitchHostPlan plan) {
    const qsizetype additions = plan.additions().size();
    if (additions == 0)
        co_return true;
    const std::optional<int> status = co_await update(plan.plannedBaseline, QStringLiteral("apply"));
    if (status != 0) {
        if (status)
            log(QStringLiteral("TUN in-place bypass apply returned %1 (may_have_mutated=%2)")
                    .arg(*status)
                    .arg(jsonText(TunSession::mayHaveMutated(*status))));
        log(QStringLiteral(
                "TUN in-place switch kept the current connection: host bypass apply failed; session-owned "
                "cleanup retains any partially-applied routes (additions=%1)")
                .arg(additions));
        co_return false;
    }
    m_services.session.baseline = std::make_shared<const QStringList>(plan.plannedBaseline);
    ++m_services.session.generation;
    log(QStringLiteral("TUN in-place switch prepared host bypass routes (additions=%1, total=%2)")
            .arg(additions)
            .arg(plan.plannedBaseline.size()));
    co_return true;
}

Task<> SwitchHosts::restoreHostBypass(SwitchHostPlan plan, QString reason) {
    const qsizetype additions = plan.additions().size();
    if (additions == 0)
        co_return;
    if (co_await update(plan.previousBaseline, QStringLiteral("restore (%1)").arg(reason)) != 0) {
        log(QStringLiteral(
                "TUN in-place bypass restore (%1) could not be confirmed; the data plane is no longer "
                "trusted")
                .arg(reason));
        co_return;
    }
    m_services.session.baseline = std::make_shared<const QStringList>(plan.previousBaseline);
    ++m_services.session.generation;
    log(QStringLiteral("TUN in-place bypass restored after %1 (removed=%2, total=%3)")
            .arg(reason)
            .arg(additions)
            .arg(plan.previousBaseline.size()));
}

void SwitchHosts::keep(const SwitchHostPlan& plan) {
    m_services.session.nodeAddresses = together(m_services.session.nodeAddresses, plan.targetAddresses);
}

Task<bool> SwitchHosts::entryPoolInvolved(ServerNode target) {
    const ConnectionState state = m_services.control.state();
    for (const std::optional<ServerNode>& node :
         {state.activeNode, state.effectiveNode, std::optional(target)})
        if (node && co_await m_services.nodeRoutes.isEntryPoolMapped(*node))
            co_return true;
    co_return false;
}

} // namespace vossik
