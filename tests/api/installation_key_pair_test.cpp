/*
 * Checks how a stored RSA key pair is read back, converted from an old form or replaced, using
 * real storage in a temporary folder. The fixture stores a matching public key first, each test
 * adds what an earlier run would have left, and each read builds a new InstallationKeyPair, so
 * results can pass only through storage.
 */
#include "api/legacy/installation_key_pair.h"

#include "foundation/crypto.h"
#include "tests/identity/fake_key_service.h"
#include "tests/identity/test_installation.h"

#include <gtest/gtest.h>

namespace vossik {

struct InstallationKeyPairTest : testing::Test {
    InstallationKeyPairTest() {
        await(client.storage.ensureInitialized());
        storePublic(encodeRsaPublicKeySpki(first.publicKey));
    }
    void storePublic(const QString& text) { await(client.storage.write(storedNames::rsaPublicKey, text)); }
    void storePrivate(const QByteArray& blob) {
        await(client.storage.writeBytes(storedNames::rsaPrivateKey, blob));
    }
    QByteArray storedPrivate() {
        return await(client.storage.readBytes(storedNames::rsaPrivateKey)).value_or(QByteArray());
    }
    // As the next start finds it.
    RsaKeyPair read() {
        return await(InstallationKeyPair(client.storage, client.preferences, client.log).get());
    }
    bool isFirst(const RsaKeyPair& pair) {
        return pair.privateKey == first.privateKey && pair.publicKey.modulus == first.publicKey.modulus;
    }

    // The order matters: client is built from folder, clock and server, and the constructor body
    // uses client and first.
    QTemporaryDir folder;
    FakeClock clock;
    FakeKeyService server{clock};
    TestInstallation client{folder.path(), clock, server};
    const RsaKeyPair first = generateRsaKeyPair();
};

TEST_F(InstallationKeyPairTest, OutlivesAnUpdateFromTheFirstReleases) {
    storePrivate(encodeRsaPrivateKeyFields(first.privateKey));
    EXPECT_TRUE(isFirst(read()));
    // Reading has replaced the old private key in storage with the sealed form.
    const QByteArray sealed = storedPrivate();
    EXPECT_TRUE(sealed.startsWith(char(2))) << "in the present form";
    EXPECT_TRUE(isFirst(read()));

    QByteArray damaged = sealed;
    damaged[100] = char(damaged[100] ^ 1);
    // One flipped bit, a blob cut short and one that is no key at all.
    for (const QByteArray& useless : {damaged, sealed.first(20), QByteArray("?")}) {
        // The round before has stored the public key of a new pair, so the first one is put back.
        storePublic(encodeRsaPublicKeySpki(first.publicKey));
        storePrivate(useless);
        const RsaKeyPair made = read();
        EXPECT_FALSE(isFirst(made));
        EXPECT_EQ(read().privateKey, made.privateKey) << "and kept";
    }
}

TEST_F(InstallationKeyPairTest, GoesWithAllThatWasMadeUnderKeysOfAnotherForm) {
    const auto dropOldForm = [this] {
        await(InstallationKeyPair(client.storage, client.preferences, client.log).dropOldForm());
        return !await(client.storage.containsKey(storedNames::masterKey));
    };
    // The public key from the fixture has the present form, so the master key stays. A public key
    // that begins like PEM text marks the old form, and then the master key goes too.
    await(client.storage.writeBytes(storedNames::masterKey, QByteArray(32, 'k')));
    EXPECT_FALSE(dropOldForm());
    storePublic(QStringLiteral("-----BEGIN"));
    EXPECT_TRUE(dropOldForm());
}

} // namespace vossik
