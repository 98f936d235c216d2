// Learns from the service which entries of a batch it would refuse or merge, and takes them out before the
// upload, since one repetition can make it refuse the whole batch. When the service cannot tell, entries
// are compared on this device.
#pragma once

#include "base/async/task.h"
#include "base/json.h"
#include "base/log_line.h"
#include "routing_rules/rule_entry.h"

#include <QHash>

namespace vossik {

// What the service would do with one batch of hosts; indexes count from 0.
struct NormalizationPlan {
    QStringList hosts;
    QHash<qsizetype, QString> rejected; // with the service's message
    QHash<qsizetype, qsizetype> folded; // into an earlier entry

    bool excludes(qsizetype index) const { return rejected.contains(index) || folded.contains(index); }
    qsizetype rejectedCount() const { return rejected.size(); }
    qsizetype foldedCount() const { return folded.size(); }
};

class RuleNormalization {
public:
    // Sends the hosts with "user.preview_rule_entries" and gives the service's answer.
    using Preview = std::function<Task<Json>(QStringList hosts)>;

    RuleNormalization(Preview preview, LogLine log)
        : m_preview(std::move(preview))
        , m_log(std::move(log)) {}

    // None when the service cannot tell; never fails.
    Task<std::optional<NormalizationPlan>> negotiate(QStringList hosts);

    // The entries to upload.
    QList<RuleEntry> applyPlan(const QList<RuleEntry>& entries, const std::optional<NormalizationPlan>& plan);

    // None when the answer does not agree with the batch in every detail.
    static std::optional<NormalizationPlan> parsePlan(const Json& answer, const QStringList& hosts);
    // The first entry of each text that the service would store, unless an earlier list has it.
    static QList<RuleEntry> dedupByServiceForm(const QList<RuleEntry>& entries,
                                               const QList<RuleEntry>& earlier = {});

private:
    void logFallback(const QString& reason);

    Preview m_preview;
    LogLine m_log;
    int m_negotiated = 0;
    int m_fellBack = 0;
};

} // namespace vossik
