// The rule subscriptions of the signed-in account on the disk. Lists of them lie among the preferences. The
// entries that wait for the service may be hundreds of thousands: each record has a file of its own, and the
// preferences name it. So has the pack of each subscription.
//
// When the account goes, all of that goes with it, but for what only this device has: that waits in a sealed
// file until the same account is there again.
#pragma once

#include "foundation/stored_key.h"
#include "rule_subscriptions/rule_subscription_state.h"

namespace vossik {

using StoredTexts = std::map<QString, QString>; // by their keys among the preferences

// Everything happens in the order in which it was asked for.
class RuleSubscriptionStorage {
public:
    RuleSubscriptionStorage(PreferencesStore& preferences, SecureStorageService& secureStorage,
                            RandomSource& random, RuleSubscriptionState& state, const QString& supportFolder,
                            LogLine log);

    // By airports. What belongs to another account, or cannot be understood, is removed. Fails when something
    // cannot be read.
    Task<std::map<QString, AirportRules>> load(RuleScope scope);

    // These never fail. The answer tells whether the disk has it; if not, the reason is logged. They save
    // what the state holds by then.
    Task<bool> saveDefaultGroups(RuleScope scope);
    // The subscriptions and what waits for the service. The state gets what is added once the disk has it.
    using Addition = std::function<void(AirportRules&)>;
    Task<bool> save(RuleScope scope, Addition add = {});
    // For those that were saved already and have changed since.
    Task<bool> rewrite(RuleScope scope, PendingRuleMutation mutation);
    Task<bool> rewrite(RuleScope scope, PendingRuleCreation creation);

    // The bytes of a pack, and the subscription as it was when it had them.
    Task<bool> savePack(RuleScope scope, RuleSubscription subscription, QByteArray bytes);
    // The last one that was saved, which may be older than the subscription. None when it is damaged.
    Task<std::optional<EditableSnapshot>> readPack(RuleScope scope, RuleSubscription subscription);
    Task<> removePack(RuleScope scope, QString subscriptionId);

    // Fails when something cannot be removed, or cannot be kept for its owner.
    Task<> clear();

private:
    Task<std::map<QString, AirportRules>> loadNow(RuleScope scope);
    // `trouble` is for the log.
    Task<bool> run(RuleScope scope, std::function<Task<>()> step,
                   QString trouble = QStringLiteral("cannot write"));
    Task<bool> runNow(RuleScope scope, std::function<Task<>()> step, QString trouble);
    Task<> saveNow(RuleScope scope, Addition add);
    template <class Record>
    Task<bool> rewriteRecord(RuleScope scope, Record record);
    Task<> write(RuleScope scope, StoredTexts texts); // an empty one removes
    QString packFile(const RuleScope& scope, const QString& subscriptionId) const;
    StoredTexts storedTexts() const;
    QString leftFile(const QString& accountId) const;
    Task<StoredTexts> withLeftOf(QString accountId);
    Task<> putAside();
    Task<> takeBack(RuleScope scope);
    Task<> clearNow();
    std::vector<Task<bool>> removeOthersData(const QString& accountId);
    std::vector<Task<bool>> removeKeys(const std::function<bool(const QString&)>& isMeant);

    PreferencesStore& m_preferences;
    RandomSource& m_random;
    StoredKey m_leftKey;
    RuleSubscriptionState& m_state;
    const QString m_pendingFolder;
    const QString m_packFolder;
    const QString m_leftFolder;
    const LogLine m_log;
    Serial m_steps;
};

} // namespace vossik
