#include "tunnel/egress/egress_journal.h"

#include "base/async/worker.h"
#include "tunnel/egress/journal_file.h"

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
            const JournalFile file(path);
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

std::vector<EgressIntent> readIntents(const JournalFile& file) {
    const std::optional<QByteArray> bytes = file.read(ledgerLimit);
    return bytes ? readLedger(*bytes) : std::vector<EgressIntent>();
}

void writeIntents(const JournalFile& file, const std::vector<EgressIntent>& intents) {
    const QByteArray bytes = ledgerBytes(intents);
    if (bytes.size() > ledgerLimit)
        throw StateError(QStringLiteral("egress intent ledger exceeds size limit"));
    file.replace(bytes, ledgerLimit, QStringLiteral("egress intent installed-file mismatch"));
}

void appendIntent(const JournalFile& file, const EgressIntent& intent) {
    if (intent.phase != EgressIntentPhase::pending || intent.generation)
        throw StateError(QStringLiteral("new egress intent must start in pending phase"));
    std::vector<EgressIntent> intents = readIntents(file);
    if (std::ranges::find(intents, intent.operationId, &EgressIntent::operationId) != intents.end())
        throw StateError(QStringLiteral("duplicate egress intent operation_id"));
    if (intents.size() == mostEgressIntents)
        throw StateError(QStringLiteral("egress intent ledger is full"));
    intents.push_back(intent);
    writeIntents(file, intents);
}

void advanceIntent(const JournalFile& file, const EgressIntent& intent) {
    std::vector<EgressIntent> intents = readIntents(file);
    const auto old = std::ranges::find(intents, intent.operationId, &EgressIntent::operationId);
    if (old == intents.end() || !old->canBecome(intent))
        throw StateError(QStringLiteral("egress intent replacement identity mismatch"));
    *old = intent;
    writeIntents(file, intents);
}

void removeIntent(const JournalFile& file, const EgressIntent& intent) {
    std::vector<EgressIntent> intents = readIntents(file);
    const auto found = std::ranges::find(intents, intent);
    if (found == intents.end())
        throw StateError(QStringLiteral("refusing to clear a different egress intent"));
    intents.erase(found);
    if (intents.empty())
        file.remove();
    else
        writeIntents(file, intents);
}

// One that nobody can read must not keep the client from connecting: the user chooses again.
std::optional<SelectedNode> readSelected(const JournalFile& file) {
    try {
        const std::optional<QByteArray> bytes = file.read(selectedNodeLimit);
        return bytes ? std::optional(SelectedNode::fromJson(parseJsonOrThrow(*bytes))) : std::nullopt;
    } catch (const FormatError&) {
        file.putAside();
        return std::nullopt;
    }
}

} // namespace

EgressJournal::EgressJournal(QString folder)
    : m_ledger(folder + QStringLiteral("/transactional-egress-intent-v1.json"))
    , m_selectedNode(folder + QStringLiteral("/transactional-egress-selected-node-v1.json")) {}

Task<std::vector<EgressIntent>> EgressJournal::intents() {
    return m_steps.add([path = m_ledger] { return onFile(path, readIntents); });
}

Task<std::optional<EgressIntent>> EgressJournal::find(QString operationId) {
    const std::vector<EgressIntent> all = co_await intents();
    const auto found = std::ranges::find(all, operationId, &EgressIntent::operationId);
    co_return found == all.end() ? std::nullopt : std::optional(*found);
}

// What is written must be readable: an invalid record fails before anything is touched.
Task<> EgressJournal::append(EgressIntent intent) {
    return m_steps.add([path = m_ledger, intent = EgressIntent::fromJson(intent.toJson())] {
        return onFile(path, [intent](const JournalFile& file) { appendIntent(file, intent); });
    });
}

Task<> EgressJournal::advance(EgressIntent intent) {
    return m_steps.add([path = m_ledger, intent = EgressIntent::fromJson(intent.toJson())] {
        return onFile(path, [intent](const JournalFile& file) { advanceIntent(file, intent); });
    });
}

Task<> EgressJournal::remove(EgressIntent intent) {
    return m_steps.add([path = m_ledger, intent = std::move(intent)] {
        return onFile(path, [intent](const JournalFile& file) { removeIntent(file, intent); });
    });
}

Task<> EgressJournal::putLedgerAside() {
    return m_steps.add(
        [path = m_ledger] { return onFile(path, [](const JournalFile& file) { file.putAside(); }); });
}

Task<std::optional<SelectedNode>> EgressJournal::selectedNode() {
    return m_steps.add([path = m_selectedNode] { return onFile(path, readSelected); });
}

Task<> EgressJournal::select(SelectedNode node) {
    return m_steps.add([path = m_selectedNode, node = SelectedNode::fromJson(node.toJson())] {
        return onFile(path, [node](const JournalFile& file) {
            file.replace(jsonBytes(node.toJson()), selectedNodeLimit,
                         QStringLiteral("selected-node installed-file mismatch"));
        });
    });
}

Task<> EgressJournal::unselect(SelectedNode node) {
    return m_steps.add([path = m_selectedNode, node = std::move(node)] {
        return onFile(path, [node](const JournalFile& file) {
            if (readSelected(file) != node)
                throw StateError(QStringLiteral("selected-node record changed before removal"));
            file.remove();
        });
    });
}

} // namespace vossik
