// The rules that the user subscribes to or writes himself, and the groups that the airport gives to all. What
// he changes is in force on this device at once and reaches the service as soon as it can.
#pragma once

#include "foundation/account_bound.h"
#include "rule_subscriptions/rule_sync.h"

namespace vossik {

// What becomes of an edit that is in force on this device.
struct LocalMutationResult {
    Task<OperationOutcome> syncDone; // ends when the service has it
    LocalChangeReport report;
    qsizetype cloudCount = 0; // added and updated entries for the service
};

// The same for a group out of a file.
struct RuleFileImportResult {
    Task<OperationOutcome> syncDone;
    qsizetype enabledCount = 0;
    qsizetype localOnlyCount = 0; // of them; the service would not keep these
};

// The service has the subscriptions in another order than the user wanted.
class RuleOrderNotSaved : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("RuleOrderNotSaved"); }
};

// Fails with a RuleScopeChanged when account or airport change meanwhile, which is no failure. Failures of
// the service reach the caller, and the list is then as before.
class RuleSubscriptions final : public AccountBound {
public:
    struct Services {
        AccountBoundList& accountBound;
        ServiceCalls& calls;
        RuleBlobDownloads& downloads;
        PreferencesStore& preferences;
        SecureStorageService& secureStorage;
        RandomSource& random;
        const AirportConfig& airport;
        const SessionGeneration& session;
        std::function<QString()> accountId; // empty while nobody knows it
        bool isLegacy = false;              // the service names addresses for its packs
        QString supportFolder;
        std::function<Task<>()> refreshAirportRules; // which depend on the groups that are switched on
        std::function<void(const std::exception_ptr&)> reportDegraded; // of all rules
        Clock& clock;
        LogLine log;
    };
    explicit RuleSubscriptions(Services services);

    // --- What there is ---

    struct Shown {
        RuleSubscriptionList subscriptions; // the first in force first
        RuleSubscriptionList defaultGroups;
        std::optional<RuleQuotaStats> quota;
    };
    Shown shown();
    // False when the service has none of this and there is nothing to show.
    bool areOffered();
    // Null when there is none; also by the identifier that a default group has at the service.
    std::optional<RuleSubscription> findRuleSubscription(const QString& id);
    // Of an import that the service does not have yet.
    CreationSyncState syncStateOf(const QString& localId);
    // The edits that wait for the service.
    qsizetype pendingEdits(const QString& subscriptionId);
    [[nodiscard]] Subscription observe(std::function<void()> observer) {
        return m_state.changes.listen([observer = std::move(observer)](const auto&) { observer(); });
    }
    // Told when a running connection should get the rules anew.
    [[nodiscard]] Subscription observeRules(std::function<void()> observer) {
        return m_rulesChanged.listen([observer = std::move(observer)](const auto&) { observer(); });
    }
    // Told the name of a group that the service no longer has although edits of it still wait.
    [[nodiscard]] Subscription observeLostGroups(std::function<void(const QString&)> observer) {
        return m_groupLost.listen(std::move(observer));
    }

    // --- For connections ---

    // Fails when it is not known what the airport's own rules are.
    Task<> ensureReadyForConnect();
    // Those of all enabled subscriptions. Fails with a RuleConnectBlocked when there must be no connection.
    Task<QList<EditableSnapshot>> enabledRules();
    Task<QSet<QString>> disabledDefaultGroupIds();

    // --- What the service does ---

    // Asks for the list, and sends what waits.
    Task<> refresh();
    // Ends when all that waits has been tried once.
    Task<> sendRest();
    // Lets the service read the sources again, of all subscriptions without identifiers. Gives those with
    // something new.
    Task<QSet<QString>> refreshSelected(QStringList ids);
    Task<RulePreview> preview(QString url);
    Task<RuleSubscription> add(QString url, RuleAction defaultAction, QString name, QString previewId);
    Task<> remove(QString id);
    // An editable copy: of a subscription in its place, of a default group beside it.
    Task<RuleSubscription> fork(QString id);
    Task<> reorder(QStringList ids);
    // Also for default groups. Shown at once, and taken back when the service refuses.
    Task<> setEnabled(QString id, bool isEnabled);

    // --- Entries ---

    // A page as the user has changed it; the first without a cursor.
    Task<RuleEntryPage> listEntries(QString id, std::optional<QString> cursor,
                                    std::optional<RuleAction> action);
    // Those that the user has added or changed and the service does not have, without asking it.
    Task<QList<RuleEntry>> editedEntries(QString id);

    // In force when this ends. Fails with a FormatError that tells why nothing could be used.
    Task<LocalMutationResult> mutateLocalEntries(QString subscriptionId, RuleEntryMutation changes);

    struct Merged {
        qsizetype applied = 0;
        qsizetype skipped = 0;   // nothing that this device understands
        qsizetype localOnly = 0; // of the applied ones
        std::vector<Task<OperationOutcome>> syncDone;
    };
    // Edits of any size, in parts. What is in force by then stays when it fails half-way.
    Task<Merged> merge(QString subscriptionId, QList<RuleEntry> added, QList<RuleEntry> changed);

    // A new group of the user's own.
    Task<RuleFileImportResult> importRuleFile(QString name, RuleAction defaultAction,
                                              QList<RuleEntry> entries);

    Task<> leaveAccount() override;

private:
    struct Running {
        RuleScope scope;
        Task<> task;
    };
    // Its own scope, once everything is loaded.
    Task<RuleScope> ready();
    Task<> loadFromDisk(RuleScope scope);
    Task<> refreshNow(RuleScope scope);
    Task<> refreshMetadata(RuleScope scope);
    Task<> adopt(RuleScope scope, RuleMetadataResponse metadata);
    void markMetadataRefused(const RuleScope& scope, const std::exception_ptr& failure);

    // The answer to a change. When none tells whether it was made, the list is read anew before this fails.
    template <class T>
    Task<T> answerTo(RuleScope scope, Task<T> change);
    Task<RuleSubscription> addNow(RuleScope scope, QString url, RuleAction defaultAction, QString name,
                                  QString previewId);
    Task<> removeNow(RuleScope scope, QString id);
    Task<RuleSubscription> forkNow(RuleScope scope, QString id);
    // For what is shown and in force as the user wants it before the service has it: the wish ends with the
    // change, whatever comes of it.
    Task<> fulfil(RuleScope scope, std::function<Task<>()> change,
                  std::function<void(AirportRules&)> endWish);
    Task<> reorderNow(RuleScope scope, QStringList ids);
    Task<> setEnabledNow(RuleScope scope, QString id, AirportRules::Switch wanted);
    Task<QSet<QString>> refreshSelectedNow(RuleScope scope, QStringList ids);
    Task<LocalMutationResult> mutateLocalEntriesNow(RuleScope scope, QString subscriptionId,
                                                    RuleEntryMutation changes);
    // Keeps the list on the disk and tells everybody.
    Task<> keepSubscriptions(RuleScope scope);

    // Has the present rules loaded, so that they are there without a network too, and told.
    void applyRules();
    Task<> applyAll();
    void log(const QString& line) const { m_services.log(QStringLiteral("[RuleSubscriptions] ") + line); }

    const Services m_services;
    RuleSubscriptionState m_state;
    RuleSubscriptionStorage m_storage;
    RuleSubscriptionApi m_api;
    RulePacks m_packs;
    RuleSync m_sync;
    Stream<std::monostate> m_rulesChanged;
    Stream<QString> m_groupLost;

    std::optional<Running> m_loading;
    std::optional<Running> m_refresh;
    std::optional<std::chrono::nanoseconds> m_refreshedAt; // on the steady clock
    Serial m_edits;
    std::uint64_t m_switches = 0;
    bool m_areRulesDue = false;
    SingleFlight<> m_applying;
    // Airports whose service refuses all rules, and those whose service is too old for them
    QSet<QString> m_refusing;
    QSet<QString> m_withoutRules;
};

} // namespace vossik
