/*
 * Checks which changes leave an older RequestScope current: a new configuration does, another
 * airport or an advanced session does not.
 */
#include "foundation/failures.h"
#include "identity/request_scope.h"

#include <gtest/gtest.h>

namespace vossik {

TEST(RequestScope, TellsWhatHasChangedSince) {
    SessionGeneration session;
    AirportConfig airport;
    const RequestScope first(session, airport);
    airport.acceptConfig({}, QStringLiteral("https://api.test"));
    EXPECT_TRUE(first.isCurrent());
    EXPECT_FALSE(first.isSameConfiguration());

    // Made anew after the change before, so that just the next one can make it throw.
    const RequestScope second(session, airport);
    airport.setCurrentAirportId(QStringLiteral("AIRPORT_00000000000A"));
    EXPECT_THROW(second.ensureCurrent(), RequestScopeChanged);

    const RequestScope third(session, airport);
    session.advance();
    EXPECT_THROW(third.ensureCurrent(), RequestScopeChanged);
}

} // namespace vossik
