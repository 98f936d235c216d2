#include "account/remembered_credentials.h"

#include "base/error.h"
#include "tests/support/async.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>
#include <gmock/gmock.h>

namespace vossik {

TEST(RememberedCredentials, RemembersNothingWhenItCannotKeepAll) {
    const QTemporaryDir folder;
    const LogLine log = [](const QString&) {};
    const JournalLine journal = [](const QString&, const QString&) {};
    SeededRandom random(1);
    PreferencesStore preferences(folder.filePath(QStringLiteral("preferences.json")), log);
    bool isBroken = false;
    const auto machine = [&isBroken]() -> Task<MachineFacts> {
        Completer<MachineFacts> facts;
        if (isBroken)
            facts.fail(std::make_exception_ptr(StateError(QStringLiteral("no machine"))));
        facts.complete(MachineFacts{.hostName = QStringLiteral("DESK")});
        return facts.task();
    };
    SecureStorageService storage(preferences, random, machine, log, journal);
    RememberedCredentialsStore store(preferences, storage);
    await(store.save(QStringLiteral("a"), QStringLiteral("secret"), true));
    EXPECT_EQ(await(store.load())->password, QStringLiteral("secret"));
    await(store.forgetPassword([] { return false; }));
    EXPECT_TRUE(await(store.load())->password);
    await(store.forgetPassword([] { return true; }));
    EXPECT_EQ(await(store.load())->account, QStringLiteral("a"));
    EXPECT_FALSE(await(store.load())->password);
    EXPECT_FALSE(await(storage.containsKey(storedNames::authRememberedPassword)));

    isBroken = true;
    SecureStorageService broken(preferences, random, machine, log, journal);
    RememberedCredentialsStore next(preferences, broken);
    EXPECT_EQ(await(next.load())->account, QStringLiteral("a"));
    EXPECT_THROW(await(next.save(QStringLiteral("b"), QStringLiteral("other"), true)), StateError);
    EXPECT_FALSE(await(next.load()));
    EXPECT_FALSE(await(store.load())) << "half of one account and half of another";
}

} // namespace vossik
