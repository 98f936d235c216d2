// The files with the envelopes that the core has confirmed, one for each account at an airport. They bring a
// kill switch back after a restart and after a sign-out.
#pragma once

#include "base/async/flow.h"
#include "bundles/bundle_envelopes.h"

namespace vossik {

// What is asked for one after the other happens in that order. `scope` names the file.
class ConfirmedJournal {
public:
    static constexpr std::size_t mostEnvelopes = 32;

    explicit ConfirmedJournal(QString folder);

    // None when there is no file, or none that can be used.
    Task<std::optional<Envelopes>> read(QString scope);
    // Of more envelopes than fit the last ones. Fails with a SystemError.
    Task<> write(QString scope, Envelopes envelopes);
    // Leaves nothing but the engaged kill switches: those of `known`, or if there are none, those of the
    // file.
    Task<> keepKillSwitches(QString scope, Envelopes known);

private:
    QString confirmedJournalFile(const QString& scope) const;

    const QString m_folder;
    Serial m_steps;
};

} // namespace vossik
