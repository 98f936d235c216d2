/*
 * Binds the stored bundles and cursors to one account at a time, under a digest that is part of
 * their keys. `setAuthScope` swaps the state in memory and starts a restore, which reads the
 * journal before the cursors; `restored` waits for it. A change of account raises the generation,
 * and the restore compares it after its waits so that old data does not reach the new account.
 * Later changes take hold in memory first and are then written. The last methods judge whether a
 * kill switch concerns this client.
 */
#include "bundles/bundle_account.h"

#include "base/text.h"
#include "foundation/crypto.h"
#include "identity/account_identifier.h"

#include <algorithm>

namespace vossik {

namespace {

constexpr char cursorsKey[] = "bundle_runtime_since_sequence_v1";
constexpr char leastCursorKey[] = "bundle_runtime_since_seq"; // read by earlier versions alone

// Text that is missing or no JSON object gives no cursors; a bad entry is dropped alone. {"a": 5,
// "b": -1} leaves a at 5.
BundleCursors parseCursors(const std::optional<QString>& text) {
    BundleCursors cursors;
    const std::optional<Json> stored = text ? parseJson(*text) : std::nullopt;
    if (stored && stored->is_object())
        for (const auto& [kind, value] : stored->items())
            if (const auto cursor = numberOf(&value); cursor && *cursor >= 0)
                cursors[QString::fromStdString(kind)] = *cursor;
    return cursors;
}

// The bundle that carries a switch may have another name.
QString switchId(const Json& envelope) {
    const Json* const payload = member(envelope, "payload");
    const std::optional<QString> id = payload ? textOf(member(*payload, "switch_id")) : std::nullopt;
    return trimmed(id.value_or(bundleId(envelope)));
}

} // namespace

BundleAccount::BundleAccount(BundleRuntimeService& runtime, PreferencesStore& preferences,
                             const QString& supportFolder, Clock& clock, LogLine log)
    : m_runtime(runtime)
    , m_preferences(preferences)
    , m_clock(clock)
    , m_log(std::move(log))
    , m_files(supportFolder + QStringLiteral("/bundle_runtime_confirmed")) {}

// --- Whose it is ---

Task<> BundleAccount::setAuthScope(QString account, QString airportId) {
    // The zero byte keeps the two parts apart: without it, airport "ab" with account "c" and
    // airport "a" with account "bc" would share a digest.
    const QByteArray name = airportId.toUtf8() + '\0' + account.toUtf8();
    const QString scope = CryptoService::sha256Text(name);
    // For the same account nothing is reset, and the caller waits for the restore that may still
    // be running.
    if (scope != m_scopeDigest) {
        change(account, airportId, scope);
        m_restoring = restorePersistedSinceSeq(m_generation);
    }
    return restored();
}

Task<> BundleAccount::clearAuthScope() {
    if (!hasAuthScope())
        co_return;
    // Both are copied before `change` empties them: the reduced journal must be written under the
    // old digest.
    const QString scope = m_scopeDigest;
    const Envelopes journal = m_journal;
    change({}, {}, {});
    m_restoring.reset();
    try {
        co_await m_files.keepKillSwitches(scope, journal);
    } catch (const std::exception&) {
        log(QStringLiteral("journal not reduced on logout: ") + errorText(std::current_exception()));
    }
}

void BundleAccount::change(const QString& account, const QString& airportId, const QString& scope) {
    m_runtime.releaseKillSwitchForScopeChange();
    ++m_generation;
    m_account = account;
    m_airportId = airportId;
    m_scopeDigest = scope;
    m_journal.clear();
    // Equal versions mark the emptied journal as stored, so it is not written over the account's
    // file. The raised number also outdoes a write still under way: from 7 both become 8, and a
    // late end of write 7 leaves the stored one at 8.
    m_storedVersion = ++m_journalVersion;
    m_cursors.clear();
    isKillSwitchConfirmationPending = false;
}

Task<> BundleAccount::restored() const {
    if (m_restoring)
        co_await *m_restoring;
}

// Never fails: what cannot be read is asked for again from the beginning.
Task<> BundleAccount::restorePersistedSinceSeq(std::uint64_t generation) {
    try {
        Envelopes stored = (co_await m_files.read(m_scopeDigest)).value_or(Envelopes());
        if (generation != m_generation)
            co_return;
        // Dropped in memory alone: the version stays, so the file keeps these entries until a
        // different journal is set.
        std::erase_if(stored, [this](const Json& envelope) { return !isLive(envelope, m_clock.now()); });
        m_journal = std::move(stored);
        // Applied before the preferences are opened, so the switches hold even if the cursors
        // cannot be read.
        for (const Json& envelope : m_journal)
            if (stopsClient(envelope))
                m_runtime.applyJournaledKillSwitch(envelope);
        co_await m_preferences.open();
        if (generation != m_generation) {
            log(QStringLiteral("discarded cursor restore from superseded auth scope"));
            co_return;
        }
        BundleCursors cursors = parseCursors(m_preferences.readText(keyOf(cursorsKey)));
        // The core may have lost what the journal does not hold.
        const auto isLost = [this](const auto& cursor) {
            return std::ranges::find(m_journal, cursor.first, payloadKind) == m_journal.end();
        };
        // Decided before the lost cursors are erased. With a at 7 and kill_switch at 4, but only a
        // in the journal, the switch is pending and its cursor goes, so that kind is asked for
        // from 0.
        isKillSwitchConfirmationPending = std::ranges::any_of(cursors, [&isLost](const auto& cursor) {
            return cursor.first == killSwitchKind && cursor.second > 0 && isLost(cursor);
        });
        std::erase_if(cursors, isLost);
        m_cursors = std::move(cursors);
    } catch (const std::exception&) {
        if (generation != m_generation)
            co_return;
        // The cursors are unknown here and start from 0; an engaged switch then needs the
        // service's word again.
        isKillSwitchConfirmationPending = m_runtime.isKillSwitchEngaged();
        log(QStringLiteral("restore persisted sinceSeq failed: ") + errorText(std::current_exception()));
    }
}

// --- What is kept ---

Task<bool> BundleAccount::setJournal(Envelopes journal, const char* failure) {
    // An unchanged journal keeps its version. If the last write failed, that version is still
    // ahead of the stored one and the write is tried again; if they agree, the disk is left alone.
    if (journal != m_journal) {
        m_journal = journal;
        ++m_journalVersion;
    }
    const std::uint64_t version = m_journalVersion;
    if (version == m_storedVersion)
        co_return true;
    try {
        co_await m_files.write(m_scopeDigest, std::move(journal));
        // Writes may end out of order, and an older one must not lower the mark.
        m_storedVersion = std::max(m_storedVersion, version);
        co_return true;
    } catch (const std::exception&) {
        log(QStringLiteral("%1: %2").arg(QLatin1StringView(failure), errorText(std::current_exception())));
        co_return false;
    }
}

// The sequence must match too: the same switch issued again with another number is not held.
bool BundleAccount::holds(const KillSwitchOwner& owner) const {
    return std::ranges::any_of(m_journal, [&owner](const Json& envelope) {
        return isEngagedKillSwitch(envelope) && switchId(envelope) == owner.switchId &&
               sequenceOf(envelope) == owner.sequence;
    });
}

std::optional<KillSwitchOwner> BundleAccount::journaledSwitch() const {
    const auto entry = std::ranges::find_if(m_journal, isEngagedKillSwitch);
    return entry == m_journal.end() ? std::nullopt : killSwitchOwner(*entry);
}

BundleCursors BundleAccount::resolveCursors(const QStringList& kinds) const {
    BundleCursors result;
    for (const QString& kind : kinds) {
        const auto known = m_cursors.find(kind);
        // The known cursor is kept, but 0 is reported while a switch is unconfirmed, so that the
        // service sends it again.
        const bool isAskedAnew = isKillSwitchConfirmationPending && kind == killSwitchKind;
        result[kind] = known == m_cursors.end() || isAskedAnew ? 0 : known->second;
    }
    return result;
}

Task<> BundleAccount::setCursors(BundleCursors cursors, const char* reason) {
    // Taken before the other kinds join in. `insert` does not overwrite, so new values win: a at
    // 5, over a stored a at 3 and b at 2, gives a 5 and b 2, with 5 as the least.
    const std::int64_t least = minCursor(cursors);
    cursors.insert(m_cursors.begin(), m_cursors.end()); // those of other kinds
    if (cursors == m_cursors)
        co_return;
    m_cursors = std::move(cursors);
    Json all = Json::object();
    for (const auto& [kind, cursor] : m_cursors)
        all[key(kind)] = cursor;
    const Task<bool> writing = m_preferences.write(keyOf(cursorsKey), jsonText(all));
    const Task<bool> writingLeast = m_preferences.write(keyOf(leastCursorKey), least);
    if (!co_await writing || !co_await writingLeast)
        log(QStringLiteral("persist sinceSeq failed reason=%1: the disk does not take it")
                .arg(QLatin1StringView(reason)));
}

// --- Kill switches ---

std::optional<bool> BundleAccount::ownerMatchesScope(const KillSwitchOwner& owner) const {
    // A missing value counts as empty, and an empty one matches no airport, user or node.
    const QString value = owner.scopeValue.value_or(QString());
    if (owner.scope == QStringLiteral("global"))
        return true;
    if (owner.scope == QStringLiteral("airport"))
        return !value.isEmpty() && value == m_airportId;
    if (owner.scope == QStringLiteral("user"))
        return !value.isEmpty() && (value == m_account || accountScopeOf(value) == m_account);
    if (owner.scope == QStringLiteral("node"))
        return !value.isEmpty() && value == m_runtime.nodeId();
    // An unknown scope is neither a match nor a mismatch; `stopsClient` then lets the switch stop
    // the client.
    return std::nullopt;
}

bool BundleAccount::stopsClient(const Json& envelope) const {
    const std::optional<KillSwitchOwner> owner = killSwitchOwner(envelope);
    // What the client has written itself need not tell whom the switch is for, only that it held this one.
    const bool tellsForWhom =
        owner && (isJournalOnly(envelope) ? !owner->onlyNode().isEmpty() : owner->scopeValue.has_value());
    // In doubt the client is stopped. Only a definite false spares it: an airport switch naming
    // another airport does not stop it, one from the service without a value does.
    return isEngagedKillSwitch(envelope) && !(tellsForWhom && ownerMatchesScope(*owner) == false);
}

} // namespace vossik
