/*
 * Stores the rules of one account at a time: lists as texts in the preferences, a file for each
 * pending edit or import, and a pack file with its record for a subscription. Loading, saving and
 * clearing queue in m_steps and run one after the other; the methods ending in Now are the steps
 * themselves. A record's file is written before a list names it and removed after. When an account
 * goes, its unsent edits are sealed into a file of their own, which loading brings back when that
 * account returns.
 */
#include "rule_subscriptions/rule_subscription_storage.h"

#include "base/async/worker.h"
#include "base/files.h"
#include "foundation/crypto.h"
#include "foundation/failures.h"
#include "identity/account_identifier.h"

#include <QDir>
#include <QFileInfo>

namespace vossik {

namespace {

// Each is followed by the airport.
const QString subscriptionsKey = QStringLiteral("rule_sub_metadata_v1__");
const QString defaultGroupsKey = QStringLiteral("rule_sub_defaults_v1__");
const QString mutationsKey = QStringLiteral("rule_sub_pending_v1__");
const QString creationsKey = QStringLiteral("rule_sub_create_pending_v1__");
const QString ownerKey = QStringLiteral("rule_sub_account_owner_v1");

// The marks made by leftKey() do not match, so removing an account's keys leaves its notice of
// unsent edits.
bool isAccountOwnedRuleKey(const QString& key) {
    return key == ownerKey || key.startsWith(subscriptionsKey) || key.startsWith(defaultGroupsKey) ||
           key.startsWith(mutationsKey) || key.startsWith(creationsKey);
}

QString textOfAll(const RuleSubscriptionList& subscriptions) {
    Json records = Json::array();
    for (const RuleSubscription& subscription : subscriptions)
        records.push_back(subscription.toJson());
    return jsonText(records);
}

QString fileName(const QString& operationId) {
    return CryptoService::sha256Text(operationId.toUtf8()) + QStringLiteral(".json");
}

// Two airports may have subscriptions of the same id.
QString packFileName(const QString& airport, const QString& subscriptionId) {
    // The line break keeps the parts apart: without it airport "ab" with id "c" and airport "a"
    // with id "bc" would share a file.
    return CryptoService::sha256Text((airport + u'\n' + subscriptionId).toUtf8()) + QStringLiteral(".rlrb");
}

// Of the subscription that a pack was made for.
QString recordFileOf(const QString& packFile) {
    return packFile + QStringLiteral(".json");
}

// Older versions left the airport out of the name, so that one file served two.
void takeFormerPack(const QDir& folder, const QString& file, const RuleSubscription& subscription,
                    bool isIdShared) {
    const QString former = CryptoService::sha256Text(subscription.id.toUtf8()) + QStringLiteral(".rlrb");
    QFile pack(folder.filePath(former));
    // Where two airports know the id, the digest decides whose pack it is. One that matches
    // neither stays under its old name and is swept away later.
    if (!pack.open(QFile::ReadOnly) ||
        (isIdShared && CryptoService::sha256Text(pack.readAll()) != subscription.sha256))
        return;
    // The record moves first. Stopped between the two renames, the pack still has its old name and
    // the next start finishes the move; the other way round the record would be left behind.
    QFile::rename(folder.filePath(recordFileOf(former)), folder.filePath(recordFileOf(file)));
    pack.rename(folder.filePath(file));
}

void removeFilesExcept(const QSet<QString>& names, const QString& path) {
    const QDir folder(path);
    // The names are listed before the first removal, and folders inside are not touched. A folder
    // that does not exist yet lists nothing.
    for (const QString& name : folder.entryList(QDir::Files | QDir::Hidden))
        if (!names.contains(name))
            QFile::remove(folder.filePath(name));
}

template <class Record>
void writeRecord(const QString& folder, const Record& record) {
    writeFileDurably(folder + u'/' + fileName(record.operationId), jsonBytes(record.toJson()));
}

// Says that the account has left something.
QString leftKey(const QString& accountId) {
    return QStringLiteral("rule_edits_left_v1__") + accountScopeOf(accountId);
}

// What the service may not have: the lists of it, and the files that they name. Empty when there is nothing.
QByteArray unsentOf(const StoredTexts& texts, const QString& folder) {
    Json lists = Json::object();
    for (const auto& [name, text] : texts)
        if (name.startsWith(mutationsKey) || name.startsWith(creationsKey))
            lists[key(name)] = text;
    if (lists.empty())
        return {};
    // The lists stay as their stored texts, and each file becomes a pair of name and content, the
    // form that withLeft() takes apart again.
    Json files = Json::array();
    for (const QFileInfo& file : QDir(folder).entryInfoList({QStringLiteral("*.json")}, QDir::Files))
        files.push_back({file.fileName(), QString::fromUtf8(readFile(file.filePath()))});
    return jsonBytes({{"lists", lists}, {"files", files}});
}

// The stored texts with what the account has left, whose files come back.
StoredTexts withLeft(StoredTexts texts, const QByteArray& left, const QString& folder) {
    const std::optional<Json> content = parseJson(QByteArrayView(left));
    if (!content)
        return texts;
    // The files come first, so that no joined list can name a record that is not on the disk.
    for (const Json& file : content->at("files"))
        writeFileDurably(folder + u'/' + textForm(file.at(0)), textForm(file.at(1)).toUtf8());
    for (const auto& [name, list] : content->at("lists").items()) {
        QString& text = texts[QString::fromStdString(name)];
        // What was left keeps its place in front: op1 and op2 left, with op2 and op3 present, give
        // op1, op2, op3. Equal elements are taken once, so the joining can be repeated with the
        // same result.
        Json all = parseJson(QStringView(textForm(list))).value_or(Json::array());
        const Json present = parseJson(QStringView(text)).value_or(Json::array());
        for (const Json& element : present) // the client may have been killed while the account went
            if (std::ranges::find(all, element) == all.end())
                all.push_back(element);
        text = jsonText(all);
    }
    return texts;
}

// The operations whose records have files; records of older versions stand in the list itself.
QStringList namedIn(const Json* text) {
    const std::optional<Json> elements = parseJson(QStringView(textOf(text).value_or(QString())));
    QStringList operations;
    if (elements && elements->is_array())
        for (const Json& element : *elements)
            if (element.is_string())
                operations += textForm(element);
    return operations;
}

// Reads all that is stored, on a worker, and removes the files that nothing in it names. They may be those of
// another account, whose sign-out was cut short.
class StoredRules {
public:
    // All texts are read before anything is joined or removed, since imports need both the
    // subscriptions and the creations of their airport, and the sweep needs the name of each file
    // still in use.
    StoredRules(StoredTexts texts, QString pendingFolder, const QString& packFolder)
        : m_texts(std::move(texts))
        , m_pendingFolder(std::move(pendingFolder)) {
        for (const auto& [key, text] : m_texts)
            read(key, text);
        // An id under two airports counts 2, which makes takeFormerPack() check the digest. With a
        // count of 1 no other airport could claim the old pack.
        QHash<QString, int> uses;
        for (auto& [airport, rules] : airports) {
            addImports(rules);
            for (const RuleSubscription& subscription : rules.subscriptions)
                ++uses[subscription.id];
        }
        QSet<QString> packs;
        for (const auto& [airport, rules] : airports)
            for (const RuleSubscription& subscription : rules.subscriptions) {
                const QString file = packFileName(airport, subscription.id);
                packs += {file, recordFileOf(file)};
                takeFormerPack(packFolder, file, subscription, uses[subscription.id] > 1);
            }
        // A SystemError while reading leaves the constructor before this point, so trouble with
        // the disk does not cost the files.
        removeFilesExcept(m_pendingFiles, m_pendingFolder);
        removeFilesExcept(packs, packFolder);
    }

    std::map<QString, AirportRules> airports;
    StoredTexts corrected; // an empty text removes
    QStringList lines;     // for the log

private:
    void read(const QString& key, const QString& text) {
        // What follows the prefix is the airport: from rule_sub_defaults_v1__a1 comes a1.
        const auto airportIn = [&key](const QString& prefix) { return key.mid(prefix.size()); };
        if (key.startsWith(subscriptionsKey))
            readSubscriptions(key, text, airportIn(subscriptionsKey));
        else if (key.startsWith(defaultGroupsKey))
            readDefaultGroups(key, text, airportIn(defaultGroupsKey));
        else if (key.startsWith(mutationsKey))
            readRecords(key, text, airportIn(mutationsKey), &AirportRules::mutations,
                        "pending mutation queue");
        else if (key.startsWith(creationsKey))
            readRecords(key, text, airportIn(creationsKey), &AirportRules::creations,
                        "pending file import queue");
    }

    void readSubscriptions(const QString& key, const QString& text, const QString& airport) {
        guarded(key, airport, "disk metadata", [&] {
            RuleSubscriptionList subscriptions = readList(text);
            const qsizetype dropped = dropEmptyIdRows(subscriptions);
            if (dropped > 0) {
                lines += QStringLiteral("dropped %1 corrupt empty-id metadata row(s) for airport=%2")
                             .arg(dropped)
                             .arg(airport);
                // The shortened list goes back to the disk too, so the rows are not met and logged
                // again at the next start.
                corrected[key] = textOfAll(subscriptions);
            }
            airports[airport].subscriptions = std::move(subscriptions);
        });
    }

    void readDefaultGroups(const QString& key, const QString& text, const QString& airport) {
        guarded(key, airport, "default-group cache", [&] {
            RuleSubscriptionList groups = readList(text);
            dropEmptyIdRows(groups);
            airports[airport].defaultGroups = std::move(groups);
        });
    }

    template <class Record>
    void readRecords(const QString& key, const QString& text, const QString& airport,
                     QList<Record> AirportRules::* list, const char* what) {
        // A text that is no list is given up as a whole; after that each element stands for
        // itself.
        Json elements;
        if (!guarded(key, airport, what, [&] { elements = parseList(text); }))
            return;
        Json kept = Json::array();
        QList<Record> records;
        for (const Json& element : elements) {
            // An element is either the name of an operation, whose record is in a file, or the
            // record itself. The element is kept as it stood, so the list goes back in its own
            // form.
            guarded(key, airport, what, [&] {
                Record record =
                    Record::fromJson(element.is_string() ? contentOf(textForm(element)) : element);
                // An import that cannot be replayed is left out without a line in the log: neither
                // records nor kept takes it.
                if constexpr (std::is_same_v<Record, PendingRuleCreation>)
                    if (!record.isReplayable())
                        return;
                records += std::move(record);
                kept.push_back(element);
            });
        }
        // A single element that fails makes guarded() mark the whole key for removal, so that mark
        // is taken back and the sizes decide. Of three elements with one broken, two are written
        // again; with none left the empty text removes the key.
        corrected.erase(key);
        if (kept.size() != elements.size())
            corrected[key] = kept.empty() ? QString() : jsonText(kept);
        if (!records.isEmpty())
            airports[airport].*list = std::move(records);
    }

    // An import looks like a subscription until the service has it.
    static void addImports(AirportRules& rules) {
        // A local entry without its pending creation has nothing that could still be sent, so it
        // goes.
        rules.subscriptions.removeIf([&rules](const RuleSubscription& subscription) {
            return isLocalRuleFile(subscription.id) && !rules.pendingCreationFor(subscription.id);
        });
        for (const PendingRuleCreation& creation : rules.creations) {
            RuleSubscription subscription = creation.localSubscription();
            // The creation makes the entry anew; only its priority is taken from the stored list.
            if (const auto* known = findSubscription(rules.subscriptions, creation.localId))
                subscription.priority = known->priority;
            rules.put(subscription);
        }
    }

    Json contentOf(const QString& operationId) {
        const QString name = fileName(operationId);
        // Noted before the file is looked at, so a record that fails to parse is spared by this
        // sweep. The next one takes it, as the list no longer names it.
        m_pendingFiles.insert(name);
        const QString path = m_pendingFolder + u'/' + name;
        if (!QFileInfo::exists(path))
            throw FormatError(QStringLiteral("the file is gone"));
        return parseJsonOrThrow(readFile(path));
    }

    // What cannot be understood is dropped, and the rest stays.
    template <class Read>
    bool guarded(const QString& key, const QString& airport, const char* what, Read read) {
        try {
            read();
            return true;
        } catch (const SystemError&) {
            throw; // what cannot be read now may be fine the next time
        } catch (const Error& error) {
            lines += QStringLiteral("%1 corrupt for airport=%2: %3; discarding")
                         .arg(QString::fromLatin1(what), airport, error.text());
        }
        corrected[key] = QString();
        return false;
    }

    static Json parseList(const QString& text) {
        Json list = parseJsonOrThrow(text.toUtf8());
        if (!list.is_array())
            throw FormatError(QStringLiteral("no list"));
        return list;
    }
    static RuleSubscriptionList readList(const QString& text) {
        RuleSubscriptionList subscriptions;
        for (const Json& record : parseList(text))
            subscriptions += RuleSubscription::fromJson(record);
        return subscriptions;
    }

    const StoredTexts m_texts;
    const QString m_pendingFolder;
    QSet<QString> m_pendingFiles;
};

Task<bool> allOf(std::vector<Task<bool>> writes) {
    bool isDone = true;
    for (const Task<bool>& write : writes)
        isDone = co_await write && isDone;
    co_return isDone;
}

} // namespace

RuleSubscriptionStorage::RuleSubscriptionStorage(PreferencesStore& preferences,
                                                 SecureStorageService& secureStorage, RandomSource& random,
                                                 RuleSubscriptionState& state, const QString& supportFolder,
                                                 LogLine log)
    : m_preferences(preferences)
    , m_random(random)
    , m_leftKey(secureStorage, random, storedNames::sealed(u"rule_edits_key"))
    , m_state(state)
    , m_pendingFolder(supportFolder + QStringLiteral("/rule_sub_pending"))
    , m_packFolder(supportFolder + QStringLiteral("/rule_sub_blobs"))
    , m_leftFolder(supportFolder + QStringLiteral("/rule_sub_left"))
    , m_log(std::move(log)) {}

// --- Whose it is ---

std::vector<Task<bool>>
RuleSubscriptionStorage::removeKeys(const std::function<bool(const QString&)>& isMeant) {
    // Hands the removals back without waiting, so write() can put them together with its own
    // changes.
    std::vector<Task<bool>> removals;
    for (const QString& key : m_preferences.keys())
        if (isMeant(key))
            removals.push_back(m_preferences.remove(key));
    return removals;
}

// Without an owner, or with the same one, nothing has to go. With another owner the account-owned
// keys are removed, the owner's name among them. An unknown account cannot be compared with a
// stored owner, so that case fails instead of deleting.
std::vector<Task<bool>> RuleSubscriptionStorage::removeOthersData(const QString& accountId) {
    const std::optional<QString> owner = textOf(m_preferences.value(ownerKey));
    if (!owner || owner == accountId)
        return {};
    if (accountId.isEmpty())
        throw StateError(QStringLiteral("nobody knows yet whose rules are stored"));
    return removeKeys(isAccountOwnedRuleKey);
}

StoredTexts RuleSubscriptionStorage::storedTexts() const {
    StoredTexts texts;
    for (const QString& key : m_preferences.keys())
        if (isAccountOwnedRuleKey(key) && key != ownerKey)
            texts[key] = textOf(m_preferences.value(key)).value_or(QString());
    return texts;
}

// Those of the account that are stored now.
Task<StoredTexts> RuleSubscriptionStorage::withLeftOf(QString accountId) {
    if (!m_preferences.contains(leftKey(accountId)))
        co_return storedTexts();
    const QByteArray key = co_await m_leftKey.get();
    co_return co_await onWorker([texts = storedTexts(), key, file = leftFile(accountId),
                                 folder = m_pendingFolder] {
        // The nonce stands in front of the sealed text. std::min is needed because first() does
        // not take more bytes than there are. With no file, or one that does not open, the stored
        // texts come back as they were.
        const QByteArray sealed = QFileInfo::exists(file) ? readFile(file) : QByteArray();
        const auto left =
            openAesGcm(key, sealed.first(std::min(sealed.size(), gcmNonceSize)), sealed.mid(gcmNonceSize));
        return withLeft(texts, left.value_or(QByteArray()), folder);
    });
}

// Of whoever is stored.
Task<> RuleSubscriptionStorage::putAside() {
    const QString owner = textOf(m_preferences.value(ownerKey)).value_or(QString());
    if (owner.isEmpty())
        co_return;
    // What this account left earlier is joined in first, or the new file would overwrite edits
    // that were not yet taken back.
    const StoredTexts texts = co_await withLeftOf(owner);
    const QByteArray unsent =
        co_await onWorker([texts, folder = m_pendingFolder] { return unsentOf(texts, folder); });
    if (unsent.isEmpty())
        co_return;
    const QByteArray key = co_await m_leftKey.get();
    // AES-GCM needs a new nonce for each sealing with the same key. It is stored in front, where
    // withLeftOf() looks for it.
    co_await onWorker([unsent, key, file = leftFile(owner), nonce = m_random.bytes(gcmNonceSize)] {
        writeFileDurably(file, nonce + sealAesGcm(key, nonce, unsent));
    });
    // The mark comes last, so it does not point to a file that was never written.
    if (!co_await m_preferences.write(leftKey(owner), true))
        throw SystemError(QStringLiteral("the preferences do not take the change"));
}

Task<> RuleSubscriptionStorage::takeBack(RuleScope scope) {
    const QString key = leftKey(scope.accountId());
    if (!m_preferences.contains(key))
        co_return;
    // The records land in the pending folder, then the joined lists and the removal of the mark go
    // out together, and the sealed file is deleted last. Stopped before the write, the next load
    // finds the mark and does the same again.
    StoredTexts texts = co_await withLeftOf(scope.accountId());
    texts[key] = QString();
    co_await write(scope, std::move(texts));
    QFile::remove(leftFile(scope.accountId()));
}

// --- Loading ---

Task<std::map<QString, AirportRules>> RuleSubscriptionStorage::load(RuleScope scope) {
    return m_steps.add([this, scope] { return loadNow(scope); });
}

// The scope is checked again after waits, as the account may change meanwhile. Inner steps use
// runNow(): run() would queue them behind this very step, and both would wait for ever.
Task<std::map<QString, AirportRules>> RuleSubscriptionStorage::loadNow(RuleScope scope) {
    co_await m_preferences.open();
    scope.ensureCurrent();
    if (scope.accountId().isEmpty() && m_preferences.contains(ownerKey))
        co_return std::map<QString, AirportRules>(); // perhaps of somebody else
    // Another owner's unsent edits are sealed before removeOthersData() deletes their lists. A
    // failure is logged and loading goes on.
    if (textOf(m_preferences.value(ownerKey)) != scope.accountId())
        co_await runNow(
            scope, [this] { return putAside(); }, QStringLiteral("cannot keep the edits of another account"));
    scope.ensureCurrent();
    if (!co_await allOf(removeOthersData(scope.accountId())))
        co_return std::map<QString, AirportRules>(); // they go before anything of this account is written
    // Comes after the removal, so the account's edits are joined with its own lists and not with
    // those of another.
    co_await runNow(
        scope, [this, scope] { return takeBack(scope); },
        QStringLiteral("what was left at the last sign-out has to wait"));
    scope.ensureCurrent();

    StoredRules stored =
        co_await onWorker([texts = storedTexts(), pending = m_pendingFolder, packs = m_packFolder] {
            return StoredRules(texts, pending, packs);
        });
    // Checked before the corrections are written, which would otherwise reach the keys of the next
    // account.
    scope.ensureCurrent();
    for (const QString& line : stored.lines)
        m_log(QStringLiteral("[RuleSubscriptions] ") + line);
    // Loading does not wait for these. A correction that fails is found again at the next load, as
    // the faulty text is still there.
    for (const auto& [key, text] : stored.corrected)
        (text.isEmpty() ? m_preferences.remove(key) : m_preferences.write(key, text)).detach();
    co_return std::move(stored.airports);
}

// --- Saving ---

Task<bool> RuleSubscriptionStorage::run(RuleScope scope, std::function<Task<>()> step, QString trouble) {
    return m_steps.add(
        [this, scope, step = std::move(step), trouble] { return runNow(scope, step, trouble); });
}

// The account is checked when the step's turn comes, which can be long after it was queued. The
// step is taken by value, so what it captured lives in this coroutine until the awaited task ends.
// A failure reaches the caller as false, and a scope that has gone is not even logged.
Task<bool> RuleSubscriptionStorage::runNow(RuleScope scope, std::function<Task<>()> step, QString trouble) {
    try {
        scope.ensureSameAccount();
        co_await step();
        co_return true;
    } catch (const RequestScopeChanged&) {
        // It belongs to nobody any more.
    } catch (const std::exception&) {
        m_log(QStringLiteral("[RuleSubscriptions] %1: %2").arg(trouble, errorText(std::current_exception())));
    }
    co_return false;
}

Task<> RuleSubscriptionStorage::write(RuleScope scope, StoredTexts texts) {
    scope.ensureSameAccount();
    // All at once: the file never holds one account's rules under the name of another.
    std::vector<Task<bool>> writes = removeOthersData(scope.accountId());
    // The name follows the removals in the vector, as they take the former owner's entry away
    // under the same key.
    if (!scope.accountId().isEmpty())
        writes.push_back(m_preferences.write(ownerKey, scope.accountId()));
    for (const auto& [key, text] : texts)
        writes.push_back(text.isEmpty() ? m_preferences.remove(key) : m_preferences.write(key, text));
    if (!co_await allOf(std::move(writes)))
        throw SystemError(QStringLiteral("the preferences do not take the change"));
}

Task<bool> RuleSubscriptionStorage::saveDefaultGroups(RuleScope scope) {
    return run(scope, [this, scope] {
        // Read when the step runs, so the newest groups are saved. The state's rules() would
        // refuse once the user is at another airport, though this save is still allowed.
        const AirportRules& rules = m_state.airports[scope.airportId()];
        return write(scope, {{defaultGroupsKey + scope.airportId(),
                              textOfAll(rules.defaultGroups.value_or(RuleSubscriptionList()))}});
    });
}

Task<bool> RuleSubscriptionStorage::save(RuleScope scope, Addition add) {
    return run(scope, [this, scope, add = std::move(add)] { return saveNow(scope, add); });
}

// A record is on the disk before its name, and goes after it. An import and the group that it becomes change
// places in one write.
Task<> RuleSubscriptionStorage::saveNow(RuleScope scope, Addition add) {
    const QString airport = scope.airportId();
    // The addition goes into a copy, which is what gets written. The live rules take it after the
    // write, so a failed write leaves them as they were. The addition therefore runs twice and has
    // to do the same both times.
    AirportRules rules = m_state.airports[airport];
    if (add)
        add(rules);
    const QStringList former = namedIn(m_preferences.value(mutationsKey + airport)) +
                               namedIn(m_preferences.value(creationsKey + airport));
    QStringList present;
    // The text names all records, while those already on the disk leave the copy and are not
    // written again. With op1 and op2 stored and op2 and op3 in memory, the text has op2 and op3,
    // a file is written for op3, and op1 loses its file at the end.
    const auto takeNames = [&](auto& records) {
        QStringList names;
        for (const auto& record : records)
            names += record.operationId;
        records.removeIf([&former](const auto& record) { return former.contains(record.operationId); });
        present += names;
        return names.isEmpty() ? QString() : jsonText(Json(names));
    };
    const StoredTexts texts = {{mutationsKey + airport, takeNames(rules.mutations)},
                               {creationsKey + airport, takeNames(rules.creations)},
                               {subscriptionsKey + airport, textOfAll(rules.subscriptions)}};
    if (!rules.mutations.isEmpty() || !rules.creations.isEmpty())
        co_await onWorker([folder = m_pendingFolder, edits = rules.mutations, imports = rules.creations] {
            for (const PendingRuleMutation& edit : edits)
                writeRecord(folder, edit);
            for (const PendingRuleCreation& import : imports)
                writeRecord(folder, import);
        });
    co_await write(scope, texts);
    // The live rules may have been emptied for another account during the wait. They may also have
    // changed in other ways, so the addition works on them afresh and the copy is not put back.
    scope.ensureSameAccount();
    if (add)
        add(m_state.airports[airport]);
    // Files go once no list names them. Stopped before this, the sweep at the next load removes
    // them.
    for (const QString& operation : former)
        if (!present.contains(operation))
            QFile::remove(m_pendingFolder + u'/' + fileName(operation));
}

template <class Record>
Task<bool> RuleSubscriptionStorage::rewriteRecord(RuleScope scope, Record record) {
    // The file name depends on the operation id alone, so the new content replaces the old and the
    // lists need no change. A plain save() does not rewrite a record that is already stored.
    return run(scope, [folder = m_pendingFolder, record = std::move(record)] {
        return onWorker([folder, record] { writeRecord(folder, record); });
    });
}

Task<bool> RuleSubscriptionStorage::rewrite(RuleScope scope, PendingRuleMutation mutation) {
    return rewriteRecord(std::move(scope), std::move(mutation));
}

Task<bool> RuleSubscriptionStorage::rewrite(RuleScope scope, PendingRuleCreation creation) {
    return rewriteRecord(std::move(scope), std::move(creation));
}

QString RuleSubscriptionStorage::leftFile(const QString& accountId) const {
    return m_leftFolder + u'/' + accountScopeOf(accountId);
}

// --- Packs ---

QString RuleSubscriptionStorage::packFile(const RuleScope& scope, const QString& subscriptionId) const {
    return m_packFolder + u'/' + packFileName(scope.airportId(), subscriptionId);
}

Task<bool> RuleSubscriptionStorage::savePack(RuleScope scope, RuleSubscription subscription,
                                             QByteArray bytes) {
    return run(
        scope,
        [file = packFile(scope, subscription.id), subscription, bytes = std::move(bytes)] {
            return onWorker([file, subscription, bytes] {
                // The record gets the digest of these very bytes, which may differ from the
                // subscription's own, so that readPack() can tell whether the two files belong
                // together.
                RuleSubscription record = subscription;
                record.sha256 = CryptoService::sha256Text(bytes);
                writeFileDurably(file, bytes);
                writeFileDurably(recordFileOf(file), jsonBytes(record.toJson()));
            });
        },
        QStringLiteral("blob cache write failed for ") + subscription.id);
}

Task<std::optional<EditableSnapshot>> RuleSubscriptionStorage::readPack(RuleScope scope,
                                                                        RuleSubscription subscription) {
    const QString file = packFile(scope, subscription.id);
    // A pack may be older than the subscription asked for. Say its digest is d1 and the
    // subscription has d2: with a record of d1 the pack comes back together with that older
    // subscription, with a record of d0 nothing does. This also covers a savePack() that was
    // stopped between pack and record.
    return onWorker([file, subscription]() -> std::optional<EditableSnapshot> {
        if (!QFileInfo::exists(file))
            return std::nullopt;
        try {
            const QByteArray bytes = readFile(file);
            const QString digest = CryptoService::sha256Text(bytes);
            // The present one may not have been written beside it: older versions did not, nor does whoever
            // is killed before.
            const RuleSubscription former =
                digest == subscription.sha256
                    ? subscription
                    : RuleSubscription::fromJson(parseJsonOrThrow(readFile(recordFileOf(file))));
            if (digest == former.sha256)
                return EditableSnapshot{.subscription = former,
                                        .pack = RoutingRulesPack::decodeBinary(bytes)};
        } catch (const Error&) {
            // As if it were not there
        }
        return std::nullopt;
    });
}

Task<> RuleSubscriptionStorage::removePack(RuleScope scope, QString subscriptionId) {
    // Queued behind saves that were asked for earlier, or one of them could bring the files back.
    return m_steps.add([file = packFile(scope, subscriptionId)] {
        return onWorker([file] {
            QFile::remove(file);
            QFile::remove(recordFileOf(file));
        });
    });
}

// --- Signing out ---

Task<> RuleSubscriptionStorage::clear() {
    return m_steps.add([this] { return clearNow(); });
}

Task<> RuleSubscriptionStorage::clearNow() {
    co_await m_preferences.open(); // or nobody knows the keys
    // Has to come before the removals, as it reads the lists and files that go below. A failure
    // here ends the step with nothing removed.
    co_await putAside();
    const bool areFilesGone = co_await onWorker([pending = m_pendingFolder, packs = m_packFolder] {
        // Held in a variable so that both folders are tried; with the two calls joined by && a
        // failure of the first would leave the packs.
        const bool isPendingGone = QDir(pending).removeRecursively();
        return QDir(packs).removeRecursively() && isPendingGone;
    });
    // The keys go even when a file remained, and the error is raised after both were tried. The
    // sealed file and its mark stay for the account's return.
    const bool areKeysGone = co_await allOf(removeKeys(isAccountOwnedRuleKey));
    if (!areKeysGone || !areFilesGone)
        throw StateError(QStringLiteral("Failed to clear account-owned rule data"));
}

} // namespace vossik
