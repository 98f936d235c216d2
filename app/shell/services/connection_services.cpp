/*
 * Completes events with device and user before they are queued, and supplies the rules and nodes
 * that connecting waits for.
 */
#include "shell/services/connection_services.h"

namespace vossik {

void ConnectionServices::sendEvent(ClientEvent event) {
    // Both ids have to be set before outboxRecord() makes the record from the event.
    event.deviceId = m_road.installation.current();
    event.userId = m_reports.context.userId();
    m_reports.events.enqueueOperationalEvent(event.outboxRecord()).detach();
}

Task<> ConnectionServices::ensureRulesReady() {
    co_await m_tunnel.rules.ensureReady();
}

Task<QList<ServerNode>> ConnectionServices::knownNodes() {
    m_nodes.subscriptions.forgetBackoff(); // who has none asks for them at once
    co_return (co_await m_nodes.subscriptions.fastLoad()).nodes;
}

} // namespace vossik
