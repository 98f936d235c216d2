#include "base/link_token.h"

#include "base/async/flow.h"
#include "base/async/notifier.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <QEventLoop>
#include <QTimer>
#include <gtest/gtest.h>

namespace vossik {

TEST(LinkToken, IsSeenByWhatTheSignInStartsAlone) {
    LinkTokenScope scope;
    FakeClock clock;
    QStringList seen;
    const auto signIn = [&] {
        return clock.after(std::chrono::seconds(1),
                           [&] { seen += scope.linkTokenInScope().value_or(QStringLiteral("none")); });
    };
    const Timer first = scope.runWithLinkToken(signIn, QStringLiteral(" one "));
    const Timer second = scope.runWithLinkToken(signIn, QStringLiteral("two"));
    const Timer without = scope.runWithLinkToken(signIn, QStringLiteral("  "));
    const Timer inner =
        scope.runWithLinkToken([&] { return scope.runWithLinkToken(signIn, {}); }, QStringLiteral("outer"));
    EXPECT_FALSE(scope.linkTokenInScope());
    clock.advance(std::chrono::seconds(1));
    EXPECT_EQ(seen.join(u' '), QStringLiteral("one two none outer"));
}

// An observer, and what the user does in a dialog, would otherwise act with a login that is not theirs.
TEST(LinkToken, IsHiddenFromWhatTheSignInOnlyTouches) {
    LinkTokenScope scope;
    FakeClock clock;
    Stream<int> events;
    QStringList seen;
    const auto note = [&] { seen += scope.linkTokenInScope().value_or(QStringLiteral("none")); };
    const auto observer = events.listen([&](int) { note(); });
    scope.runWithLinkToken(
        [&] {
            note();
            events.emit(1);
            QEventLoop dialog;
            QTimer::singleShot(0, [&] {
                note();
                dialog.quit();
            });
            dialog.exec();
            note();
        },
        QStringLiteral("one"));
    EXPECT_EQ(seen.join(u' '), QStringLiteral("one none none one"));
}

} // namespace vossik
