/*
 * Finds by trial starts which regular expressions the core refuses, and keeps them out of later
 * configurations. `haveChanged` runs after a refused start, halves the list of expressions until
 * single ones are left and adds those to `m_unreadable`. `of` then strips that list from the
 * configuration it is given, unless a blocking rule depends on it. The list only grows, and each
 * growth makes a notice due.
 */
#include "tunnel/readable_rules.h"

#include "base/async/worker.h"
#include "base/regex.h"
#include "proxy_config/rule_expressions.h"
#include "tunnel/connect_error.h"

namespace vossik {

namespace {

struct Trial {
    QStringList expressions;
    QString without; // the configuration without any of them
    Json bare;       // without any rule
};

Trial trialOf(const QString& configuration) {
    Json json = parseJsonOrThrow(configuration.toUtf8());
    Json& routing = json["R"];
    Trial trial{.expressions = expressionsIn(routing)};
    removeExpressions(routing, trial.expressions);
    // Written out before the rules are emptied, since both forms come from the same object.
    trial.without = jsonText(json);
    routing["rl"] = Json::array();
    trial.bare = std::move(json);
    return trial;
}

QString withOnly(Json bare, const QStringList& expressions) {
    bare["R"]["rl"].push_back({{"tp", "f"}, {"do", expressions}, {"ot", "d0"}});
    return jsonText(bare);
}

const QString noticeStart =
    QStringLiteral("The core cannot read these rules, so they have no effect until you quit the app: ");

} // namespace

Task<QString> ReadableRules::of(QString configuration, QList<UserRuleGroup> groups) {
    const QStringList unreadable = m_unreadable;
    if (unreadable.isEmpty())
        co_return configuration;
    const std::optional<QString> blocking =
        co_await onWorker([unreadable, groups] { return blockingAmong(unreadable, groups); });
    if (blocking)
        throw ConnectError(
            QStringLiteral("routing_regex_unsupported"),
            QStringLiteral("routing_regex_unsupported: the core cannot read the blocking rule “%1”")
                .arg(*blocking));
    co_return co_await onWorker([configuration, unreadable] {
        Json readable = parseJsonOrThrow(configuration.toUtf8());
        removeExpressions(readable["R"], unreadable);
        return jsonText(readable);
    });
}

Task<bool> ReadableRules::haveChanged(QString configuration, ConnectWish wish) {
    if (!isConfigurationRefused())
        co_return false;
    const Trial trial = co_await onWorker([configuration] { return trialOf(configuration); });
    // An answer of none counts as no here: unless the rest is known to start, the expressions
    // cannot be blamed.
    if (trial.expressions.isEmpty() || !(co_await areTaken(trial.without, wish)).value_or(false))
        co_return false; // something else is wrong
    QStringList found;
    // The whole list is never tried on its own, so a single expression is found guilty without a
    // further start.
    QList<QStringList> refused = {trial.expressions}; // each as a whole
    while (!refused.isEmpty()) {
        const QStringList part = refused.takeLast();
        if (part.size() == 1) {
            found += part;
            continue;
        }
        // Five expressions become halves of 2 and 3, each tried with no other rule present. A
        // refused half goes back on the list; when both are taken, that part adds nothing to
        // `found`.
        for (const QStringList& half : {part.first(part.size() / 2), part.sliced(part.size() / 2)}) {
            const std::optional<bool> isTaken = co_await areTaken(withOnly(trial.bare, half), wish);
            if (!isTaken)
                co_return false;
            if (!*isTaken)
                refused += half;
        }
    }
    if (found.isEmpty())
        found = trial.expressions; // it refuses them only together
    m_services.log(QStringLiteral("[NativeCore] The core cannot read %1 regular expression(s) of %2")
                       .arg(found.size())
                       .arg(trial.expressions.size()));
    m_unreadable += found;
    m_isNoticeDue = true;
    co_return true;
}

// None when the core cannot tell, or nobody wants to know any more.
Task<std::optional<bool>> ReadableRules::areTaken(QString configuration, ConnectWish wish) {
    if (!wish.isWanted())
        co_return std::nullopt;
    const std::optional<int> status = co_await m_services.core.start(configuration);
    // A failed start speaks against the expressions only if the core calls the configuration
    // fatal; after another failure the answer stays open.
    if (status && *status != 0)
        co_return isConfigurationRefused() ? std::optional(false) : std::nullopt;
    const int stop = co_await m_services.core.stopWithinLimit();
    if (!status || !m_services.core.confirmsStop(stop))
        co_return std::nullopt;
    co_return true;
}

bool ReadableRules::isConfigurationRefused() const {
    const std::optional<Json> status = m_services.capabilities.runtimeStatus();
    return status && textOf(member(*status, "last_error_class")) == QStringLiteral("fatal_config");
}

std::optional<QString> ReadableRules::takeNotice() {
    if (!std::exchange(m_isNoticeDue, false))
        return std::nullopt;
    // Five rules give the first three and an ellipsis; the count is of the whole list, not of the
    // latest finds.
    QStringList rules = m_unreadable.first(std::min<qsizetype>(m_unreadable.size(), 3));
    if (m_unreadable.size() > 3)
        rules += QStringLiteral("…");
    return noticeStart + rules.join(QStringLiteral(", "));
}

QString unreadableRuleIn(const QString& error) {
    // Has to match the text thrown by `of`. The greedy group runs to the last closing quote, so a
    // rule that contains one stays whole.
    static const QRegularExpression form = regex(u"cannot read the blocking rule “(.*)”");
    return form.match(error).captured(1);
}

QString unreadableRulesIn(const QString& notice) {
    return notice.startsWith(noticeStart) ? notice.sliced(noticeStart.size()) : QString();
}

} // namespace vossik
