#include "tunnel/egress/egress_journal.h"

#include "base/async/worker.h"
#include "tunnel/egress/durable_file.h"

#include <algorithm>

namespace vossik {

namespace {

constexpr std::int64_t ledgerLimit = 65536;
constexpr std::int64_t selectedNodeLimit = 4096;

// Runs the step on a worker, with the file locked.
template <class Step>
auto onFile(QString path, Step step) {
    return onWorker([path = std::move(path), step = std::move(step)] {
        try {
            const DurableFile file(path);
            return step(file);
        } catch (const FormatError&) {
            throw;
        } catch (const StateError&) {
            throw;
        } catch (const FileSystemError&) {
            throw;
        } catch (const std::exception&) {
            throw StateError(errorText(std::current_exception()));
        }
    });
}

std::vector<EgressIntent> readLedger(const DurableFile& file) {
    const std::optional<QByteArray> bytes = file.readBounded(ledgerLimit);
    return bytes ? parseLedger(*bytes) : std::vector<EgressIntent>();
}

void writeLedger(const DurableFile& file, const std::vector<EgressIntent>& intents) {
    const QByteArray bytes = ledgerBytes(intents);
    if (bytes.size() > ledgerLimit)
        throw StateError(QStringLiteral("egress intent ledger exceeds size limit"));
    file.replaceContents(bytes, ledgerLimit, QStringLiteral("egress intent installed-file mismatch"));
}

void appendIntent(const DurableFile& file, const EgressIntent& intent) {
    if (intent.phase != EgressIntentPhase::pending || intent.generation)
        throw StateError(QStringLiteral("new egress intent must start in pending phase"));
    std::vector<EgressIntent> intents = readLedger(file);
    if (std::ranges::find(intents, intent.operationId, &EgressIntent::operationId) != intents.end())
        throw StateError(QStringLiteral("duplicate egress intent operation_id"));
    if (intents.size() == mostEgressIntents)
        throw StateError(QStringLiteral("egress intent ledger is full"));
    intents.push_back(intent);
    writeLedger(file, intents);
}

void replaceIntent(const DurableFile& file, const EgressIntent& intent) {
    std::vector<EgressIntent> intents = readLedger(file);
    const auto old = std::ranges::find(intents, intent.operationId, &EgressIntent::operationId);
    if (old == intents.end() || !old->canBeReplacedBy(intent))
        throw StateError(QStringLiteral("egress intent replacement identity mismatch"));
    *old = intent;
    writeLedger(file, intents);
}

void removeIntent(const DurableFile& file, const EgressIntent& intent) {
    std::vector<EgressIntent> intents = readLedger(file);
    const auto found = std::ranges::find(intents, intent);
    if (found == intents.end())
        throw StateError(QStringLiteral("refusing to clear a different egress intent"));
    intents.erase(found);
    if (intents.empty())
        file.remove();
    else
        writeLedger(file, intents);
}

// One that nobody can read must not keep the client from connecting: the user chooses again.
std::optional<SelectedNodeRecord> readSelectedNode(const DurableFile& file) {
    try {
        const std::optional<QByteArray> bytes = file.readBounded(selectedNodeLimit);
        return bytes ? std::optional(SelectedNodeRecord::fromJson(parseJsonOrThrow(*bytes))) : std::nullopt;
    } catch (const FormatError&) {
        file.putAside();
        return std::nullopt;
    }
}

} // namespace

EgressJournal::EgressJournal(QString folder)
    : m_ledger(folder + QStringLiteral("/transactional-egress-intent-v1.json"))
    , m_selectedNode(folder + QStringLiteral("/transactional-egress-selected-node-v1.json")) {}

Task<std::vector<EgressIntent>> EgressJournal::readIntents() {
    return m_steps.add([path = m_ledger] { return onFile(path, readLedger); });
}

Task<std::optional<EgressIntent>> EgressJournal::findIntent(QString operationId) {
    const std::vector<EgressIntent> all = co_await readIntents();
    const auto found = std::ranges::find(all, operationId, &EgressIntent::operationId);
    co_return found == all.end() ? std::nullopt : std::optional(*found);
}

// What is written must be readable: an invalid record fails before anything is touched.
Task<> EgressJournal::queueAppend(EgressIntent intent) {
    return m_steps.add([path = m_ledger, intent = EgressIntent::fromJson(intent.toJson())] {
        return onFile(path, [intent](const DurableFile& file) { appendIntent(file, intent); });
    });
}

Task<> EgressJournal::queueReplace(EgressIntent intent) {
    return m_steps.add([path = m_ledger, intent = EgressIntent::fromJson(intent.toJson())] {
        return onFile(path, [intent](const DurableFile& file) { replaceIntent(file, intent); });
    });
}

Task<> EgressJournal::queueRemove(EgressIntent intent) {
    return m_steps.add([path = m_ledger, intent = std::move(intent)] {
        return onFile(path, [intent](const DurableFile& file) { removeIntent(file, intent); });
    });
}

Task<> EgressJournal::putLedgerAside() {
    return m_steps.add(
        [path = m_ledger] { return onFile(path, [](const DurableFile& file) { file.putAside(); }); });
}

Task<std::optional<SelectedNodeRecord>> EgressJournal::fetchSelectedNode() {
    return m_steps.add([path = m_selectedNode] { return onFile(path, readSelectedNode); });
}

Task<> EgressJournal::storeSelectedNode(SelectedNodeRecord node) {
    return m_steps.add([path = m_selectedNode, node = SelectedNodeRecord::fromJson(node.toJson())] {
        return onFile(path, [node](const DurableFile& file) {
            readSelectedNode(file); // puts one aside that nobody can read, and that may refuse to be replaced
            file.replaceContents(jsonBytes(node.toJson()), selectedNodeLimit,
                                 QStringLiteral("selected-node installed-file mismatch"));
        });
    });
}

Task<> EgressJournal::dropSelectedNode(SelectedNodeRecord node) {
    return m_steps.add([path = m_selectedNode, node = std::move(node)] {
        return onFile(path, [node](const DurableFile& file) {
            if (readSelectedNode(file) != node)
                throw StateError(QStringLiteral("selected-node record changed before removal"));
            file.remove();
        });
    });
}

} // namespace vossik
