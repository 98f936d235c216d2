/*
 * Keeps a pack, and beside it a JSON sidecar with its identity, in files that loads, saves and
 * clearing reach one at a time through m_disk. A load takes the binary file or else the older JSON
 * file, which is then rewritten as binary; the sidecar counts only if it fits the pack. Reading,
 * decoding, encoding and writing go to a worker with copies of what they need, while isCurrent is
 * asked between these steps, outside the worker. A save writes the pack first and the sidecar
 * after it.
 */
#include "rule_subscriptions/routing_rules_cache.h"

#include "base/async/worker.h"
#include "base/files.h"
#include "base/text.h"

#include <QDir>

namespace vossik {

namespace {

QString asTrimmed(const Json* value) {
    return trimmed(asText(value).value_or(QString()));
}

// A blank digest or etag becomes none, so that it is not compared or sent later as if the service
// had given one.
std::optional<QString> trimmedText(const Json* value) {
    return unlessEmpty(trimmed(textOf(value).value_or(QString())));
}

// A file that is not there is no failure; one that cannot be deleted is.
void removeFile(const QString& path) {
    QFile file(path);
    if (file.exists() && !file.remove())
        throw SystemError(QStringLiteral("cannot remove %1: %2").arg(path, file.errorString()));
}

} // namespace

std::optional<PackIdentity> PackIdentity::fromJson(const Json& record) {
    PackIdentity identity{.airportId = asTrimmed(member(record, "airport_id")),
                          .manifestVersion = asTrimmed(member(record, "manifest_version")),
                          .packVersion = asText(member(record, "pack_version")).value_or(QString()),
                          .url = asText(member(record, "url")).value_or(QString()),
                          .sha256 = trimmedText(member(record, "sha256")),
                          .etag = trimmedText(member(record, "etag"))};
    if (identity.airportId.isEmpty() || identity.manifestVersion.isEmpty() || identity.url.isEmpty())
        return std::nullopt;
    // RoutingRulesQuery compares this with a digest that it has put in lower case.
    if (identity.sha256)
        identity.sha256 = identity.sha256->toLower();
    return identity;
}

Json PackIdentity::toJson() const {
    Json record = {{"airport_id", airportId},
                   {"manifest_version", manifestVersion},
                   {"pack_version", packVersion},
                   {"url", url}};
    if (sha256)
        record["sha256"] = *sha256;
    if (etag)
        record["etag"] = *etag;
    return record;
}

// The sidecar's name is made from m_packFile, giving routing_rules.bin.meta.json, so m_packFile
// must stay declared before m_identityFile.
RoutingRulesCache::RoutingRulesCache(QString folder, Clock& clock, LogLine log)
    : m_packFile(folder + QStringLiteral("/routing_rules.bin"))
    , m_identityFile(m_packFile + QStringLiteral(".meta.json"))
    , m_legacyFile(folder + QStringLiteral("/routing_rules.json"))
    , m_clock(clock)
    , m_log(std::move(log)) {}

// --- Loading ---

Task<std::optional<KeptRules>> RoutingRulesCache::loadFromDisk(QString airportId, IsCurrent isCurrent) {
    return m_disk.add([this, airportId = trimmed(airportId), isCurrent = std::move(isCurrent)] {
        return loadNow(airportId, isCurrent);
    });
}

Task<std::optional<KeptRules>> RoutingRulesCache::loadNow(QString airportId, IsCurrent isCurrent) {
    std::optional<RoutingRulesPack> pack;
    if (QFile::exists(m_packFile)) {
        try {
            bool isEmpty = false;
            std::tie(pack, isEmpty) = co_await onWorker([file = m_packFile] {
                const QByteArray bytes = readFile(file);
                return std::pair(bytes.isEmpty() ? std::nullopt
                                                 : std::optional(RoutingRulesPack::decodeBinary(bytes)),
                                 bytes.isEmpty());
            });
            // An empty file ends the load here, without a look at the older JSON file. One that
            // fails to decode is removed instead, and the older file is tried.
            if (isEmpty)
                co_return std::nullopt;
        } catch (const Error& error) {
            log(QStringLiteral("binary cache load failed: ") + error.text());
            QFile::remove(m_packFile);
        }
    }
    if (!pack) {
        // The migration is started but not awaited: it queues a save on m_disk, which this load
        // still occupies, so each would wait for the other.
        pack = co_await loadLegacyPack();
        if (pack)
            migrate(*pack, isCurrent).detach();
    }
    // The scope may have changed during the reads, and the file may hold the pack of another
    // airport.
    if (!pack || !isCurrent() || !pack->belongsTo(airportId))
        co_return std::nullopt;
    std::optional<PackIdentity> identity = co_await loadPackIdentity(airportId, pack->version);
    co_return KeptRules{std::move(*pack), std::move(identity)};
}

Task<std::optional<RoutingRulesPack>> RoutingRulesCache::loadLegacyPack() {
    if (!QFile::exists(m_legacyFile))
        co_return std::nullopt;
    try {
        co_return co_await onWorker(
            [file = m_legacyFile, now = m_clock.now()]() -> std::optional<RoutingRulesPack> {
                const QByteArray text = readFile(file);
                if (text.trimmed().isEmpty())
                    return std::nullopt;
                const Json record = parseJsonOrThrow(text);
                return record.is_object() ? RoutingRulesPack::fromLegacyJson(record, now) : std::nullopt;
            });
    } catch (const Error& error) {
        log(QStringLiteral("legacy cache load failed: ") + error.text());
    }
    co_return std::nullopt;
}

// The save goes without an identity, so a sidecar that is there gets removed. A failure is only
// logged: the older file is deleted after the new one has been written, so it is still there for
// the next start.
Task<> RoutingRulesCache::migrate(RoutingRulesPack pack, IsCurrent isCurrent) {
    try {
        co_await saveCache({std::move(pack), {}}, std::move(isCurrent));
    } catch (const Error& error) {
        log(QStringLiteral("legacy-JSON migration save failed: ") + error.text());
    }
}

Task<std::optional<PackIdentity>> RoutingRulesCache::loadPackIdentity(QString airportId,
                                                                      QString packVersion) {
    if (!QFile::exists(m_identityFile))
        co_return std::nullopt;
    try {
        const QByteArray text = co_await onWorker([file = m_identityFile] { return readFile(file); });
        if (text.trimmed().isEmpty())
            co_return std::nullopt;
        std::optional<PackIdentity> identity = PackIdentity::fromJson(parseJsonOrThrow(text));
        // Both must fit. If a save wrote the pack of version 12 but not its sidecar, the one left
        // from version 11 is refused here, and the pack is used without an identity.
        if (!identity || (identity->airportId == airportId && identity->packVersion == packVersion))
            co_return identity;
        log(QStringLiteral("pack identity sidecar does not match the cached pack; ignoring it"));
    } catch (const Error& error) {
        log(QStringLiteral("pack identity load failed: ") + error.text());
    }
    co_return std::nullopt;
}

// --- Saving ---

Task<> RoutingRulesCache::saveCache(KeptRules rules, IsCurrent isCurrent) {
    return m_disk.add([this, rules = std::move(rules), isCurrent = std::move(isCurrent)] {
        return writeCache(rules, isCurrent);
    });
}

Task<> RoutingRulesCache::writeCache(KeptRules rules, IsCurrent isCurrent) {
    // The save may have waited in the queue while the account or airport changed. The same
    // question comes again after the encoding and before the sidecar, as each wait gives time for
    // a change.
    if (!isCurrent())
        co_return;
    try {
        const QByteArray bytes = co_await onWorker([pack = rules.pack] { return pack.encodeBinary(); });
        if (!isCurrent())
            co_return;
        // The older file goes only once the new one is written. If the write throws, it stays as a
        // copy that can be loaded.
        co_await onWorker([bytes, file = m_packFile, legacyFile = m_legacyFile] {
            writeFileDurably(file, bytes);
            QFile::remove(legacyFile);
        });
    } catch (const Error& error) {
        // Passed on to the caller, unlike a failure with the sidecar, because here the rules
        // themselves were not kept.
        log(QStringLiteral("cache save failed: ") + error.text());
        throw;
    }
    if (isCurrent())
        co_await savePackIdentity(std::move(rules.identity));
}

// A failure is logged and not passed on, since a pack can be used without its identity. Rules that
// have none remove the sidecar, lest that of a former pack be taken for theirs.
Task<> RoutingRulesCache::savePackIdentity(std::optional<PackIdentity> identity) {
    try {
        if (identity)
            co_await onWorker([file = m_identityFile, text = jsonBytes(identity->toJson())] {
                writeFileDurably(file, text);
            });
        else
            removeFile(m_identityFile);
    } catch (const Error& error) {
        log(QStringLiteral("pack identity save failed: ") + error.text());
    }
}

// Queued like the rest, so saves asked for earlier end before the files go. Later ones with an old
// scope are stopped by isCurrent, which is why RoutingRules::leaveAccount() begins a new scope
// before it calls this.
Task<> RoutingRulesCache::clear() {
    return m_disk.add([this]() -> Task<> {
        return onWorker([files = QStringList{m_packFile, m_legacyFile, m_identityFile}] {
            for (const QString& file : files) {
                removeFile(file);
                removeUnfinishedCopies(file);
            }
            // Older versions wrote their unfinished copies under these names.
            const QFileInfo pack(files.first());
            // A name such as routing_rules.bin.tmp.7 is taken; the pack and its sidecar do not
            // have this prefix.
            for (const QString& name : pack.dir().entryList(QDir::Files | QDir::Hidden))
                if (name.startsWith(pack.fileName() + QStringLiteral(".tmp.")))
                    pack.dir().remove(name);
        });
    });
}

} // namespace vossik
