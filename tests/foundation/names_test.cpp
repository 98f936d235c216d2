/*
 * Pins down the exact texts that enumerations, failures and generated identifiers turn into, so
 * that a changed spelling shows up here. Enumerations and failures are compared with literals.
 * Identifiers are matched against a pattern, since their tail comes from a random source.
 */
#include "foundation/enumerations.h"
#include "foundation/failures.h"
#include "foundation/identifiers.h"
#include "tests/support/seeded_random.h"

#include <QRegularExpression>
#include <gtest/gtest.h>

using namespace vossik;

TEST(Enumerations, HaveTheirStoredTexts) {
    EXPECT_EQ(textForm(TunnelMode::systemProxy), QStringLiteral("TunnelMode.systemProxy"));
    // Goes from mode to stored text and back. The list is written by hand, so a new mode has to be
    // added here to be covered.
    for (const TunnelMode mode : {TunnelMode::proxyOnly, TunnelMode::systemProxy, TunnelMode::tun})
        EXPECT_EQ(tunnelModeOf(storedText(mode)), mode);
    EXPECT_EQ(storedText(TunnelMode::proxyOnly), QStringLiteral("proxy_only"));
    // Empty text gives a default instead of an error.
    EXPECT_EQ(tunnelModeOf(u""), TunnelMode::systemProxy);
    EXPECT_EQ(codeText(SubscriptionAccessReason::quotaExceeded),
              QStringLiteral("subscription_quota_exceeded"));
    EXPECT_EQ(name(ConnectionFailureKind::windowsSystemProxyRestoreFailed),
              QStringLiteral("windowsSystemProxyRestoreFailed"));
}

TEST(Failures, HaveTheirTextForms) {
    const auto text = [](const Error& error) { return error.text().toStdString(); };
    // The "%1" has to come out untouched. A text put together by chained QString::arg calls would
    // take it for a placeholder and fill it in.
    const QString why = QStringLiteral("why %1");
    EXPECT_EQ(text(CoredFailure::http(why)), "CoredFailure(cored HTTP error: why %1)");
    EXPECT_EQ(text(CoredFailure::http(why, 503)), "CoredFailure(cored HTTP error [503]: why %1)");
    EXPECT_EQ(text(EncryptedHttpException(500, why)), "EncryptedHttpException(500): why %1");
    EXPECT_EQ(text(ClientBootstrapException(ClientBootstrapFailure::timeout)),
              "ClientBootstrapException(timeout)");
    EXPECT_EQ(text(ClientBootstrapException(ClientBootstrapFailure::timeout, why)),
              "ClientBootstrapException(timeout: why %1)");
    EXPECT_EQ(
        text(RhttpNetworkException(QStringLiteral("CONNECT"), QStringLiteral("https://h"), {}, true, why)),
        "RhttpNetworkException(CONNECT https://h, errno=null, transient=true): why %1");
    EXPECT_EQ(text(WindowsWinInetException(why)), "WindowsWinInetException: why %1");
}

TEST(Identifiers, AreAWordAndARandomUuid) {
    SeededRandom random(1);
    const QString uuid =
        QStringLiteral("-[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}");
    // The second prefix is trimmed and lowercased, and runs of other characters such as "/é"
    // shrink to one hyphen, while the underscore stays. The third has 97 characters and is cut so
    // that no hyphen hangs at its end, next to the one that starts the uuid.
    const struct {
        QString prefix;
        QString word;
    } cases[] = {{QStringLiteral("event"), QStringLiteral("event")},
                 {QStringLiteral(" -Rule  Sub/é_1- "), QStringLiteral("rule-sub-_1")},
                 {QString(95, u'a') + QStringLiteral("-b"), QString(95, u'a')}};
    for (const auto& c : cases) {
        const QString identifier = makeIdentifier(c.prefix, random);
        EXPECT_TRUE(QRegularExpression(QRegularExpression::anchoredPattern(c.word + uuid))
                        .match(identifier)
                        .hasMatch())
            << identifier.toStdString();
    }
    // Nothing of this prefix is usable, so the bare uuid remains: 32 digits and 4 hyphens, without
    // a joining hyphen in front.
    EXPECT_EQ(makeIdentifier(u" é ", random).size(), 36);
}
