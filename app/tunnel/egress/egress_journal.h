// Keeps on the disk which switches to another node are under way, and which node was chosen last. Each call
// runs on a worker, one after the other, and against other clients under the files' locks.
#pragma once

#include "base/async/flow.h"
#include "tunnel/egress/egress_records.h"

namespace vossik {

// All fail with a FormatError for a damaged file, a FileSystemError for one that the system refuses, and a
// StateError for everything else.
class EgressJournal {
public:
    explicit EgressJournal(QString folder);

    // --- The ledger of switches, the oldest first ---

    Task<std::vector<EgressIntent>> readIntents();
    Task<std::optional<EgressIntent>> findIntent(QString operationId);
    Task<> queueAppend(EgressIntent intent);
    // The same switch, a phase further on.
    Task<> queueReplace(EgressIntent intent);
    // Only as it was written last.
    Task<> queueRemove(EgressIntent intent);
    // Keeps a ledger that nobody can read beside its place, and begins a new one.
    Task<> putLedgerAside();

    // --- The chosen node ---

    Task<std::optional<SelectedNodeRecord>> fetchSelectedNode();
    Task<> storeSelectedNode(SelectedNodeRecord node);
    // Unless another one was chosen meanwhile.
    Task<> dropSelectedNode(SelectedNodeRecord node);

private:
    const QString m_ledger;
    const QString m_selectedNode;
    Serial m_steps;
};

} // namespace vossik
