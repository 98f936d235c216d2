/*
 * Asks the service how it would treat a batch of hosts, checks the answer against that batch, and
 * filters the entries by it. negotiate fetches the answer and has parsePlan turn it into a plan,
 * which applyPlan then uses on the entries. A plan knows entries only by position, so it carries
 * its host list and holds for that exact list alone. Without a plan that fits, dedupByServiceForm
 * compares the entries on this device. The two counters serve the log.
 */
#include "routing_rules/rule_normalization.h"

#include "base/error.h"
#include "base/text.h"
#include "routing_rules/rule_entry_validator.h"

#include <QSet>
#include <QStringBuilder>
#include <algorithm>

namespace vossik {

namespace {

// None unless `value` is an index of the batch.
std::optional<qsizetype> readIndex(const Json* value, qsizetype count) {
    // In a batch of 3, the indexes 0 to 2 pass while -1 and 3 give none, so the plan never holds a
    // position outside the batch.
    const auto index = intOf(value);
    return index && *index >= 0 && *index < count ? std::optional<qsizetype>(*index) : std::nullopt;
}

// One unreadable index spoils the whole list. An empty list is passed on, and the callers differ
// there: readRejection takes it, readFold does not.
std::optional<QList<qsizetype>> readIndexes(const Json& object, qsizetype count) {
    const Json* list = member(object, "indexes");
    if (!list || !list->is_array())
        return std::nullopt;
    QList<qsizetype> indexes;
    for (const Json& element : *list) {
        const auto index = readIndex(&element, count);
        if (!index)
            return std::nullopt;
        indexes += *index;
    }
    return indexes;
}

// Runs `read` over the elements of an optional list; false when it is no list or one cannot be read.
template <class Read>
bool readEach(const Json* list, Read read) {
    // A null list counts as an empty one. A failure may leave the plan half filled, so parsePlan
    // must drop it then.
    return !list || (list->is_array() && std::all_of(list->begin(), list->end(), read));
}

bool readRejection(const Json& rejection, NormalizationPlan& plan) {
    const auto indexes = readIndexes(rejection, plan.hosts.size());
    const Json* text = firstMember(rejection, {"message"});
    if (!indexes || (text && !text->is_string()))
        return false;
    QString message = text ? trimmed(textForm(*text)) : QString();
    // A blank message would tell the user nothing, so a text with the code, or a general one,
    // takes its place.
    if (message.isEmpty()) {
        const auto code = intOf(member(rejection, "code"));
        message = code ? QStringLiteral("服务端拒收（%1）").arg(*code) : QStringLiteral("服务端拒收");
    }
    for (const qsizetype index : *indexes) {
        // This also catches a repetition within one list: [2, 2] fails at its second element.
        if (plan.rejected.contains(index))
            return false;
        plan.rejected.insert(index, message);
    }
    return true;
}

bool readFold(const Json& fold, NormalizationPlan& plan) {
    const auto into = readIndex(member(fold, "into"), plan.hosts.size());
    const auto indexes = readIndexes(fold, plan.hosts.size());
    if (!into || !indexes || indexes->isEmpty())
        return false;
    for (const qsizetype index : *indexes) {
        // The target must come before all that is folded into it, so the first entry of a group
        // stays: into 1 with indexes [3, 4] keeps 1. An index that is already refused or folded
        // would be counted twice.
        if (index <= *into || plan.excludes(index))
            return false;
        plan.folded.insert(index, *into);
    }
    return true;
}

QStringList hostsOf(const QList<RuleEntry>& entries) {
    QStringList hosts;
    hosts.reserve(entries.size());
    for (const RuleEntry& entry : entries)
        hosts += entry.host;
    return hosts;
}

} // namespace

Task<std::optional<NormalizationPlan>> RuleNormalization::negotiate(QStringList hosts) {
    // Holds for an answer that arrived but gave no plan; an exception puts its own text in its
    // place.
    QString reason =
        QStringLiteral("响应缺字段或不满足不变式（该 action 未上线 / web 通道未放行时即为此形态）");
    try {
        const Json answer = co_await m_preview(hosts);
        if (auto plan = parsePlan(answer, hosts))
            co_return plan;
    } catch (const std::exception&) {
        reason = errorText(std::current_exception());
    }
    logFallback(reason);
    co_return std::nullopt;
}

std::optional<NormalizationPlan> RuleNormalization::parsePlan(const Json& answer, const QStringList& hosts) {
    const auto entryCount = intOf(member(answer, "entry_count"));
    const auto acceptedCount = intOf(member(answer, "accepted_count"));
    // An empty optional is unequal to any number, so a missing count fails here too.
    if (entryCount != hosts.size() || !acceptedCount)
        return std::nullopt;
    NormalizationPlan plan{.hosts = hosts};
    const auto readAll = [&answer, &plan](std::string_view name, auto read) {
        return readEach(firstMember(answer, {name}),
                        [&](const Json& element) { return read(element, plan); });
    };
    // Rejections go first: readFold looks for indexes that were refused, while readRejection does
    // not look for folded ones.
    if (!readAll("reject", readRejection) || !readAll("fold", readFold))
        return std::nullopt;
    // Can be checked only when all folds are read, since a later one may take out an earlier
    // target. With 1 into 0 and 2 into 1, entry 2 would lean on an entry that is not uploaded.
    if (std::any_of(plan.folded.begin(), plan.folded.end(),
                    [&plan](qsizetype into) { return plan.excludes(into); }))
        return std::nullopt;
    // Of 10 hosts with 2 refused and 3 folded, the service must have accepted 5.
    if (*acceptedCount != hosts.size() - plan.rejectedCount() - plan.foldedCount())
        return std::nullopt;
    return plan;
}

QList<RuleEntry> RuleNormalization::applyPlan(const QList<RuleEntry>& entries,
                                              const std::optional<NormalizationPlan>& plan) {
    // No log here, since negotiate writes one whenever it gives no plan.
    if (!plan)
        return dedupByServiceForm(entries);
    // The same hosts in another order differ too, as the indexes would then take out the wrong
    // entries.
    if (plan->hosts != hostsOf(entries)) {
        logFallback(QStringLiteral("协商结果与本批条目不对齐（planHosts=%1 batch=%2）")
                        .arg(plan->hosts.size())
                        .arg(entries.size()));
        return dedupByServiceForm(entries);
    }
    QList<RuleEntry> kept;
    for (qsizetype i = 0; i < entries.size(); ++i) {
        if (!plan->excludes(i))
            kept += entries[i];
    }
    ++m_negotiated;
    return kept;
}

// Only hosts are compared, so of two entries with the same host and different actions the earlier
// one stays.
QList<RuleEntry> RuleNormalization::dedupByServiceForm(const QList<RuleEntry>& entries,
                                                       const QList<RuleEntry>& earlier) {
    QSet<QString> seen;
    // A test with a side effect: it remembers the entry, and the set grows only if the text was
    // new.
    const auto isNew = [&seen](const RuleEntry& entry) {
        const UploadCheck check = RuleEntryValidator::checkHost(entry.host);
        const qsizetype known = seen.size();
        // A host that cannot be uploaded has no service form to go by and is known by its own
        // text.
        seen.insert(check.isUploadable() ? check.serviceForm : entry.host);
        return seen.size() > known;
    };
    // The result does not matter here; the call only fills the set.
    for (const RuleEntry& entry : earlier)
        isNew(entry);
    QList<RuleEntry> kept;
    std::ranges::copy_if(entries, std::back_inserter(kept), isNew);
    return kept;
}

void RuleNormalization::logFallback(const QString& reason) {
    ++m_fellBack;
    m_log(u"[RuleNormalization] 归一化协商不可用，回落到客户端镜像去重：" % reason % u" (negotiated=" %
          QString::number(m_negotiated) % u" fellBack=" % QString::number(m_fellBack) %
          u") —— 含中文域名 / IPv6 等价写法的规则文件在此模式下仍可能被服务端判为重复而整单 4201");
}

} // namespace vossik
