// Failures are told as they are, and nobody else learns of them.
#pragma once

#include "ui/common/error_display.h"

namespace vossik {

// Answers an error display's questions with nothing: there are no labels, no failover and no trace
// id. The message for the user is the shownDetail handed in, unchanged, and journal lines and
// events are dropped, so nothing has to be cleaned up.
struct PlainErrorSources final : ErrorSources {
    QList<EntryLabel> entryLabels() const override { return {}; }
    std::optional<FailoverSummary> lastFailover() const override { return {}; }
    std::optional<QString> traceIdOf(const std::exception_ptr&) const override { return {}; }
    QString userFacingApiMessage(const std::exception_ptr&, const std::optional<FailoverSummary>&, bool,
                                 const QString&, const QString& shownDetail) const override {
        return shownDetail;
    }
    void appendErrorJournalLine(const QString&, const QString&) override {}
    void reportErrorEvent(const QString&, const QString&, const QString&, const QString&) override {}
};

} // namespace vossik
