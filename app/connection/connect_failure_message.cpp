/*
 * Makes the text that the user reads when a connection fails or the service refuses it. An error
 * text is diagnosed into a kind and a code; kindMessage() has a sentence for the kind, and
 * ownMessage() takes precedence where the error itself tells more, such as the name of a rule.
 * Results are mostly UiText closures that hold copies of what they need and pick the language when
 * they are shown.
 */
#include "connection/connect_failure_message.h"

#include "base/regex.h"
#include "tunnel/connection_cleanup.h"
#include "tunnel/egress/in_place_switch.h"
#include "tunnel/readable_rules.h"

namespace vossik {

// The switch has no default, so a compiler can point out a kind that was added without a sentence.
// An unknown kind breaks out to the general advice at the end.
static QString kindMessage(const AppLocalizations& strings, const ConnectDiagnosis& diagnosis) {
    switch (diagnosis.kind) {
        using enum ConnectionFailureKind;
    case unknown:
        break;
    case cleanupPending:
        return strings.previousConnectionShuttingDown();
    case macTunCleanupUnconfirmed:
        return strings.tunCleanupUnconfirmed();
    case macTunHelperUnavailable:
        return strings.macosTunHelperMissing();
    case localPortInUse: {
        QStringList ports;
        // Ports 7890 and 7891 become "7890, 7891"; without a port the sentence that names none is
        // used.
        for (const int port : diagnosis.ports)
            ports += QString::number(port);
        return ports.isEmpty() ? strings.localProxyPortInUse()
                               : strings.localProxyPortsInUse(ports.join(QStringLiteral(", ")));
    }
    case startupRecoveryRequired:
        return strings.previousNodeSwitchNotRecovered();
    case systemProxyRestoreFailed:
        return strings.macosProxyRestoreFailed();
    case windowsSystemProxyRestoreFailed:
        return strings.windowsProxyRestoreFailed();
    case coreUnavailable:
    case corePanic:
    case engineState:
        return strings.bundledEngineStartFailed();
    case hostPreparationFailed:
        return strings.connectionPrepareFailed();
    case nodeConfiguration:
        return strings.nodeConfigInvalid();
    case capabilityMissing:
        return strings.nodeNeedsUnsupportedFeature();
    case routeFailed:
        return strings.routeFailed();
    case authOrPolicy:
        return strings.connectionBlockedByPolicy();
    case realityHandshake:
    case tlsHandshake:
    case handshake:
        return strings.secureHandshakeFailed();
    case warmupTimeout:
        return strings.engineWarmupIncomplete();
    case connectTimeout:
        return strings.connectionTimedOut();
    case dnsFailure:
        return strings.nodeAddressUnresolved();
    case noNetwork:
        return strings.networkUnavailable();
    case connectionRefused:
        return strings.nodeRefusedConnection();
    case connectionReset:
        return strings.connectionResetDuringSetup();
    case listenerFailed:
        return strings.localProxyListenerFailed();
    case vpnPermissionDenied:
        return strings.vpnPermissionDenied();
    case vpnEstablishmentTimeout:
        return strings.systemVpnStartTimeout();
    case tunUnavailable:
        return strings.tunCannotStartOnDevice();
    case tunRouteFailure:
        return strings.tunPhysicalRouteFailed();
    case tunDnsFailure:
        return strings.tunLocalDnsFailed();
    case tunDataPlaneFailure:
        return strings.tunTrafficProcessingFailed();
    case tunResourceGuard:
        return strings.tunStoppedMemoryOrLoop();
    case chainCoreUnsupported:
        return strings.twoHopUnsupported();
    case chainExitUnavailable:
        return strings.personalExitUnavailable();
    case chainEntryProtocolUnsupported:
        return strings.airportNodeNotChainable();
    case chainExitProtocolUnsupported:
        return strings.nodeNotChainExit();
    case routingRegexUnsupported:
        return strings.engineNoRegexRouting();
    case openWrtTunUnavailable:
        return strings.routerTunDataPlaneDown();
    case openWrtDataPlaneFailure:
        return strings.routerDataPlaneForwardFailed();
    case ruleMetadataUnavailable:
        return strings.routingRuleMetadataLoadFailed();
    }
    return strings.connectionFailedTryAnotherNode();
}

QString connectFailureMessage(const AppLocalizations& strings, const ConnectDiagnosis& diagnosis) {
    return kindMessage(strings, diagnosis) + u' ' + strings.diagnosticCode(diagnosis.code);
}

// For what its kind alone would not explain.
static std::optional<UiText> ownMessage(const QString& error) {
    // Static, so the pattern is compiled on the first call alone. captured(1) is empty without a
    // match, so one test covers both no match and a list without a name.
    static const QRegularExpression missingList = regex(u"拦截规则“(.*)”不可用");
    if (const QString list = missingList.match(error).captured(1); !list.isEmpty())
        return UiText(QStringLiteral("拦截规则“%1”无法加载，为避免放行已取消连接。请稍后重试，或停用该规则。")
                          .arg(list),
                      QStringLiteral("The rule list “%1” blocks traffic and could not be loaded, so the "
                                     "connection was cancelled. Try again later, or switch the list off.")
                          .arg(list));
    // An empty result means that the error names no such rule, and the search goes on.
    if (const QString rule = unreadableRuleIn(error); !rule.isEmpty())
        return UiText(
            QStringLiteral("核心无法识别您的拦截规则“%1”，为避免放行已取消连接。请修改或删除该规则。")
                .arg(rule),
            QStringLiteral("The core cannot read your blocking rule “%1”, so the connection was cancelled. "
                           "Change or remove the rule.")
                .arg(rule));
    // This and the next test compare the whole text: an error with anything added to it falls back
    // to the sentence of its kind.
    if (error == coreSilentText())
        return UiText(u"核心没有响应，连接未能完全结束。您自己的代理设置已恢复。请退出并重新启动应用。",
                      u"The core does not answer, so the connection could not be ended completely. Your own "
                      u"proxy settings are back. Quit the app and start it again.");
    // The error is itself the English sentence, so it is passed on as it is.
    if (error == switchNotPreparedText())
        return UiText(u"无法准备切换节点，原节点保持连接。请再次选择新节点以重新连接。", error);
    return std::nullopt;
}

// Diagnosis and own message are worked out now and kept in the closure, so the error need not
// outlive the call. An own message replaces the sentence of the kind, but the diagnostic code
// follows either of them.
UiText connectFailureMessage(const QString& error) {
    return [diagnosis = diagnoseConnectFailure(error),
            own = ownMessage(error)](const AppLocalizations& strings) {
        return own ? own->in(strings) + u' ' + strings.diagnosticCode(diagnosis.code)
                   : connectFailureMessage(strings, diagnosis);
    };
}

UiText killSwitchRefusalText(const ServicePause& pause) {
    // A message from the service replaces the standard sentence together with the reason; the
    // advice to update is added to either. The lambda may hold the pause by reference because it
    // is used up before the function returns.
    const auto text = [&pause](const char16_t* stopped, const QString& reason, const char16_t* update) {
        return (pause.userMessage.isEmpty() ? QString::fromUtf16(stopped) + reason : pause.userMessage) +
               (pause.needsCoreUpdate ? QString::fromUtf16(update) : QString());
    };
    // Begins with a blank, since it is put straight after the sentence. The code "R7" gives "...
    // contact support (R7)." in English, and without a code the full stop follows at once. The
    // Chinese text leaves the code out.
    const QString reason =
        pause.reasonCode.isEmpty() ? QString() : QStringLiteral(" (%1)").arg(pause.reasonCode);
    return {text(u"服务已被管理员暂停,请等待解除或联系客服", {}, u" 请更新客户端内核后重试解除。"),
            text(u"Service paused by administrator. Please wait or contact support", reason + u'.',
                 u" Update the client core to release this policy.")};
}

UiText withTraceIdLine(const UiText& message, const QString& traceId) {
    return [message, traceId](const AppLocalizations& strings) {
        // The label goes through the same strings as the message, so both lines come in one
        // language.
        return message.in(strings) + u'\n' + UiText(u"关联ID", u"Trace ID").in(strings) +
               QStringLiteral(": ") + traceId;
    };
}

} // namespace vossik
