/*
 * Checks the sentences a user reads when a connection fails or the service is paused. An error
 * text goes through connectFailureMessage, or a ServicePause through killSwitchRefusalText; both
 * give a text that is not yet in a language, and in() puts it into words with one set of strings.
 * Where the expected side is built from those same strings, a new wording leaves the test whole,
 * while another choice of message or code breaks it.
 */
#include "connection/connect_failure_message.h"

#include <gtest/gtest.h>

namespace vossik {
namespace {

// What the client, the core and the system say, and what the user is told of it.
TEST(ConnectFailureMessage, NamesTheReasonAndTheCode) {
    // The message is a pointer to a member, so one row can be checked against the strings of
    // several languages.
    struct Case {
        const char16_t* error;
        QString (AppLocalizations::*message)() const;
        const char16_t* code;
    };
    using L = AppLocalizations;
    // Some texts fit more than one reason, and the rows fix which one wins. A failed connection to
    // the router that “timed out” is the network, TV-C303, while a plain time-out is TV-C301. 407
    // counts as a whole number, so “answered 4071” falls through to TV-C000, as an empty text
    // does.
    const Case cases[] = {
        {u"", &L::connectionFailedTryAnotherNode, u"TV-C000"},
        {u"Failed to load Rust core library", &L::bundledEngineStartFailed, u"TV-C201"},
        {u"Core stopped without a reported error", &L::bundledEngineStartFailed, u"TV-C201"},
        {u"Previous tunnel session is still shutting down", &L::previousConnectionShuttingDown, u"TV-C101"},
        {u"transactional_egress_data_plane_unavailable", &L::tunTrafficProcessingFailed, u"TV-C405"},
        {u"transactional_egress_automatic_reconnect_blocked", &L::previousNodeSwitchNotRecovered, u"TV-C105"},
        {u"Windows proxy settings could not be restored", &L::windowsProxyRestoreFailed, u"TV-C106"},
        {u"The proxy settings could not be restored", &L::macosProxyRestoreFailed, u"TV-C106"},
        {u"reality outbound: pbk missing", &L::nodeConfigInvalid, u"TV-C202"},
        {u"The selected airport node cannot be used as a TCP chain entry.", &L::airportNodeNotChainable,
         u"TV-C603"},
        {u"tarrick outbound: tls.sni required", &L::nodeConfigInvalid, u"TV-C202"},
        {u"answered 407", &L::connectionBlockedByPolicy, u"TV-C306"},
        {u"answered 4071", &L::connectionFailedTryAnotherNode, u"TV-C000"},
        {u"TLS: handshake EOF", &L::secureHandshakeFailed, u"TV-C307"},
        {u"连接路由器失败: timed out", &L::networkUnavailable, u"TV-C303"},
        {u"Connection timed out after 60 seconds", &L::connectionTimedOut, u"TV-C301"},
        {u"dial: connection refused", &L::nodeRefusedConnection, u"TV-C304"},
        {u"Failed host lookup: 'a.test'", &L::nodeAddressUnresolved, u"TV-C302"},
        {u"subscription_fetch_timeout", &L::networkUnavailable, u"TV-C303"},
    };
    for (const char* language : {"en", "zh", "zh_TW", "ar"}) {
        const AppLocalizations& strings =
            lookupStringsForLocale(Locale::fromName(QString::fromUtf8(language)));
        for (const Case& c : cases)
            EXPECT_EQ(connectFailureMessage(QString::fromUtf16(c.error)).in(strings),
                      (strings.*c.message)() + u' ' + strings.diagnosticCode(QString::fromUtf16(c.code)));
    }
    // German gets the sentence with the code in English.
    const AppLocalizations& german = lookupStringsForLocale({QStringLiteral("de"), {}});
    EXPECT_TRUE(connectFailureMessage(QString()).in(german).endsWith(u". Diagnostic code: TV-C000"));
}

TEST(ConnectFailureMessage, NamesThePortsInTheirOrder) {
    const AppLocalizations& strings = lookupStringsForLocale({QStringLiteral("en"), {}});
    // From 7890, 7890, 0, 65536 and 1080 two ports remain: the repeated one is named once, 0 and
    // 65536 lie outside the range of ports, and the rest is sorted by number.
    EXPECT_TRUE(
        connectFailureMessage(QStringLiteral("Local proxy port already in use: 7890, 7890, 0, 65536, 1080."))
            .in(strings)
            .startsWith(strings.localProxyPortsInUse(QStringLiteral("1080, 7890"))));
    // Without a number in the text the message that names no port is used.
    EXPECT_TRUE(connectFailureMessage(QStringLiteral("address already in use"))
                    .in(strings)
                    .startsWith(strings.localProxyPortInUse()));
}

TEST(ConnectFailureMessage, NamesTheRulesThatHoldUpTheConnection) {
    const AppLocalizations& strings = lookupStringsForLocale({QStringLiteral("en"), {}});
    for (const char16_t* error :
         {u"Connection failed: RuleConnectBlocked: 拦截规则“Ads”不可用，已取消本次连接以避免放行",
          u"routing_regex_unsupported: the core cannot read the blocking rule “Ads”"}) {
        // The name of the rule is taken over from the error, whether the text around it is Chinese
        // or English.
        const QString message = connectFailureMessage(QString::fromUtf16(error)).in(strings);
        EXPECT_TRUE(message.contains(u"“Ads”")) << message.toStdString();
        // Advice to try another node would not help, since the rule holds up the connection by
        // whichever node.
        EXPECT_FALSE(message.contains(u"another")) << message.toStdString();
    }
}

TEST(ConnectFailureMessage, TellsWhyTheServiceHasPaused) {
    const auto in = [](const char* language, const ServicePause& pause) {
        return killSwitchRefusalText(pause).in(
            lookupStringsForLocale(Locale::fromName(QString::fromUtf8(language))));
    };
    EXPECT_EQ(in("en", {}),
              QStringLiteral("Service paused by administrator. Please wait or contact support."));
    // The code of the reason goes in brackets before the full stop.
    EXPECT_EQ(in("de", {.reasonCode = QStringLiteral("abuse")}),
              QStringLiteral("Service paused by administrator. Please wait or contact support (abuse)."));
    // A message from the service replaces the standard sentence and stays in its own language; the
    // hint about the core is added in the user's.
    EXPECT_EQ(in("zh_TW", {.userMessage = QStringLiteral("Back at noon."), .needsCoreUpdate = true}),
              QStringLiteral("Back at noon. 请更新客户端内核后重试解除。"));
}

} // namespace
} // namespace vossik
