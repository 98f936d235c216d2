/*
 * Checks that credentials once kept in plain preferences move into the storage, and that their
 * plain copies are then gone.
 */
#include "account/former_credentials.h"

#include "tests/foundation/test_client.h"

#include <gtest/gtest.h>

namespace vossik {

TEST(FormerCredentials, LieInTheClearNoLonger) {
    const QTemporaryDir folder;
    TestClient client(folder);
    await(client.storage.ensureInitialized());
    // The storage already has a newer cookie, which the old "secret" must not overwrite. The token
    // has no such rival and is taken over.
    await(client.storage.write(storedNames::authPanelCookie, QStringLiteral("newer")));
    for (const char* name : {"api_token", "panel_cookie"})
        await(client.preferences.write(QString::fromLatin1(name), "secret"));
    await(sealFormerCredentials(client.preferences, client.storage, client.log));
    EXPECT_EQ(client.read(storedNames::authApiToken), QStringLiteral("secret"));
    EXPECT_EQ(client.read(storedNames::authPanelCookie), QStringLiteral("newer"));
    for (const char* name : {"api_token", "panel_cookie"})
        EXPECT_FALSE(client.preferences.contains(QString::fromLatin1(name)));
}

} // namespace vossik
