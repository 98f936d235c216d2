#include "base/link_token.h"

#include "base/async/flow.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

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

} // namespace vossik
