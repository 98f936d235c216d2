/*
 * Turns calls on rule subscriptions into requests to the service and reads the answers. The public
 * methods build Json parameters and pass them to call(), which sends them through ServiceCalls and
 * gives failures with a code from 4201 to 4299 a type of their own. Where the answer is a single
 * subscription, callForOne() unwraps it. Methods that take a RuleScope build their parameters on a
 * worker and check the scope before anything is sent. The class holds no state beyond a reference
 * to ServiceCalls, which has to outlive it.
 */
#include "rule_subscriptions/rule_subscription_api.h"

#include "base/async/worker.h"
#include "base/error_as.h"
#include "base/record_members.h"
#include "base/regex.h"
#include "base/text.h"

namespace vossik {

namespace {

// The code that the failure carries counts first. Without one, the first number of three to five
// digits in round brackets is taken from the text: "Refused (4210)" gives 4210, while "(42)" is
// passed over.
std::optional<std::int64_t> extractServiceErrorCode(const std::exception_ptr& failure) {
    if (const auto* error = errorAs<EncryptedHttpException>(failure))
        return error->code();
    static const QRegularExpression inBrackets = regex(u"\\((\\d{3,5})\\)");
    return parseInteger(inBrackets.match(errorText(failure)).captured(1));
}

// With the versions of the binary packs that this client reads.
Json forPacks(Json parameters) {
    parameters["accept_rlrb_versions"] = {1, 2};
    return parameters;
}

// Lists that are empty are left out, so an edit that adds two rules and removes none has an add
// key but no remove or update.
Json mutationParameters(const PendingRuleMutation& mutation) {
    Json parameters = forPacks({{"id", mutation.subscriptionId}});
    if (!mutation.operationId.isEmpty())
        parameters["operation_id"] = mutation.operationId;
    if (!mutation.changes.add.isEmpty())
        parameters["add"] = entriesToJson(mutation.changes.add);
    if (!mutation.changes.remove.isEmpty())
        parameters["remove"] = mutation.changes.remove;
    if (!mutation.changes.update.isEmpty())
        parameters["update"] = entriesToJson(mutation.changes.update);
    return parameters;
}

// Unlike an edit, a creation sends its operation id and its entries even when they are empty.
Json creationParameters(const PendingRuleCreation& creation) {
    Json parameters = forPacks({{"operation_id", creation.operationId},
                                {"name", creation.name},
                                {"default_action", defaultActionWord(creation.defaultAction)}});
    parameters["entries"] = entriesToJson(creation.entries);
    return parameters;
}

} // namespace

// --- What the service says ---

RuleSubscriptionException::RuleSubscriptionException(std::int64_t code, QString message)
    : Error(std::move(message))
    , m_code(code) {}

QString RuleSubscriptionException::text() const {
    return QStringLiteral("RuleSubscriptionException(%1): %2").arg(m_code).arg(message());
}

bool isUnknownActionError(const std::exception_ptr& failure) {
    if (const auto* error = errorAs<EncryptedHttpException>(failure); error && !error->isBusinessError)
        return false; // outside a sealed answer the number means that a message could not be opened
    // What remains is searched as text: a business error, or a failure of another type whose
    // message has the service's wording or the number 1004 in brackets.
    const QString text = errorText(failure);
    return text.contains(u"未知的 Action") || text.contains(u"(1004)");
}

RulePreview RulePreview::fromJson(const Json& answer) {
    const RecordMembers members(answer);
    const QString action = members.text("recommended_default_action");
    // source_format is read only where firstMember() finds no format. A name that no
    // RuleSourceFormat has becomes unknown instead of failing the preview.
    const QString format = members.text(firstMember(answer, {"format"}) ? "format" : "source_format");
    return {.id = members.text("preview_id"),
            .format = valueNamed<RuleSourceFormat>(format.toLower()).value_or(RuleSourceFormat::unknown),
            .totalEntries = asInt(member(answer, "total_entries")).value_or(0),
            .actions = ActionBreakdown::fromJson(member(answer, "action_breakdown")),
            .size = asInt(member(answer, "size_bytes")).value_or(0),
            .isTruncated = members.flag("truncated", false),
            .recommendedAction = action.isEmpty() ? std::nullopt : std::optional(defaultActionOf(action))};
}

RuleEntryPage RuleEntryPage::fromJson(const Json& answer) {
    RuleEntryPage page{.entries = entriesFromJson(member(answer, "entries"))};
    // So the service keeps addresses and GeoIP sets: "ip:10.0.0.0/8", "ip:geoip:cn".
    for (RuleEntry& entry : page.entries)
        if (entry.host.startsWith(u"ip:"))
            entry.host.remove(0, 3);
    // Without a total the entries of this page are counted, so a page of 50 reports 50 even when
    // more follow.
    page.total = asInt(firstMember(answer, {"total_entries", "total"})).value_or(page.entries.size());
    // A cursor of a wrong type fails the page. Taking it for no cursor would end the listing
    // early, as none means the last page.
    const Json* cursor = firstMember(answer, {"next_cursor"});
    if (cursor && !cursor->is_string())
        throw FormatError(QStringLiteral("Unknown rule entry page next_cursor: ") + textForm(*cursor));
    page.nextCursor = readOptionalText(cursor);
    return page;
}

// --- RuleSubscriptionApi ---

Task<Json> RuleSubscriptionApi::call(QString action, Json parameters) {
    // The request has to be awaited within the try block, or its failure would pass by the
    // handler. 4210 becomes a RuleSubscriptionException, while 4200, 4300 and a failure without a
    // code, which counts as 0, go on unchanged. The bare throw keeps their type for
    // isUnknownActionError().
    try {
        co_return co_await m_calls.request(std::move(action), std::move(parameters));
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        const std::int64_t code = extractServiceErrorCode(failure).value_or(0);
        if (code < 4201 || code > 4299)
            throw;
        throw RuleSubscriptionException(code, errorText(failure));
    }
}

Task<RuleSubscription> RuleSubscriptionApi::callForOne(QString action, Json parameters) {
    const Json answer = co_await call(std::move(action), std::move(parameters));
    // The subscription may stand under its own key or be the whole answer.
    const Json* subscription = firstMember(answer, {"subscription"});
    co_return RuleSubscription::fromJson(subscription ? *subscription : answer);
}

Task<RuleMetadataResponse> RuleSubscriptionApi::listRuleSubscriptions() {
    co_return RuleMetadataResponse::fromJson(
        co_await call(QStringLiteral("user.list_rule_subscriptions"), forPacks(Json::object())));
}

Task<RulePreview> RuleSubscriptionApi::previewRuleSubscription(QString url) {
    co_return RulePreview::fromJson(
        co_await call(QStringLiteral("user.preview_rule_subscription"), forPacks({{"url", url}})));
}

Task<RuleSubscription> RuleSubscriptionApi::addRuleSubscription(QString url, RuleAction defaultAction,
                                                                QString name, QString previewId) {
    Json parameters = {{"url", url}, {"default_action", defaultActionWord(defaultAction)}, {"name", name}};
    if (!previewId.isEmpty())
        parameters["preview_id"] = previewId;
    // The task of callForOne() is handed on without a coroutine here; it owns its parameters, as
    // they are passed by value.
    return callForOne(QStringLiteral("user.add_rule_subscription"), forPacks(std::move(parameters)));
}

Task<> RuleSubscriptionApi::removeRuleSubscription(QString id) {
    co_await call(QStringLiteral("user.remove_rule_subscription"), {{"id", id}});
}

Task<RefreshedRules> RuleSubscriptionApi::refreshRuleSubscriptions(QStringList ids) {
    const Json answer =
        co_await call(QStringLiteral("user.refresh_rule_subscriptions"), forPacks({{"ids", ids}}));
    RefreshedRules refreshed{.metadata = RuleMetadataResponse::fromJson(answer)};
    // A record without was_updated counts as unchanged, and an answer without the array leaves
    // updated empty.
    if (const Json* subscriptions = member(answer, "subscriptions");
        subscriptions && subscriptions->is_array())
        for (const Json& subscription : *subscriptions)
            if (boolOf(member(subscription, "was_updated")).value_or(false))
                refreshed.updated.insert(readOptionalText(member(subscription, "id")).value_or(QString()));
    co_return refreshed;
}

Task<RuleSubscription> RuleSubscriptionApi::forkRuleSubscription(QString id) {
    return callForOne(QStringLiteral("user.fork_rule_subscription"), forPacks({{"id", id}}));
}

Task<RuleSubscription> RuleSubscriptionApi::forkDefaultRuleGroup(QString groupId) {
    return callForOne(QStringLiteral("user.fork_default_rule_group"), forPacks({{"group_id", groupId}}));
}

Task<RuleSubscription> RuleSubscriptionApi::createRuleSubscriptionFromEntries(RuleScope scope,
                                                                              PendingRuleCreation creation) {
    // The entries are turned into Json off the calling thread. Meanwhile the account or airport
    // may change, so the scope is checked after the wait and right before the request. With an
    // earlier check, rules of one account could be sent for another.
    Json parameters =
        co_await onWorker([creation = std::move(creation)] { return creationParameters(creation); });
    scope.ensureCurrent();
    co_return co_await callForOne(QStringLiteral("user.create_rule_subscription_from_entries"),
                                  std::move(parameters));
}

Task<RuleSubscription> RuleSubscriptionApi::updateRuleEntries(RuleScope scope, PendingRuleMutation mutation) {
    Json parameters =
        co_await onWorker([mutation = std::move(mutation)] { return mutationParameters(mutation); });
    scope.ensureCurrent();
    co_return co_await callForOne(QStringLiteral("user.update_rule_entries"), std::move(parameters));
}

// Shares its action with setPriority(); each sends just the id and the field that it changes.
Task<RuleSubscription> RuleSubscriptionApi::setEnabled(QString id, bool isEnabled) {
    return callForOne(QStringLiteral("user.update_rule_subscription"),
                      forPacks({{"id", id}, {"enabled", isEnabled}}));
}

Task<RuleSubscription> RuleSubscriptionApi::setPriority(QString id, std::int64_t priority) {
    return callForOne(QStringLiteral("user.update_rule_subscription"),
                      forPacks({{"id", id}, {"priority", priority}}));
}

Task<> RuleSubscriptionApi::setDefaultRuleGroupEnabled(QString groupId, bool isEnabled) {
    co_await call(QStringLiteral("user.set_default_rule_group_enabled"),
                  {{"group_id", groupId}, {"enabled", isEnabled}});
}

Task<RuleEntryPage> RuleSubscriptionApi::listRuleEntries(PageRequest page) {
    Json parameters = {{"id", page.id}};
    // An empty cursor is treated like a missing one and not sent.
    if (page.cursor && !page.cursor->isEmpty())
        parameters["cursor"] = *page.cursor;
    if (page.limit)
        parameters["limit"] = *page.limit;
    if (page.action)
        parameters["action"] = wireText(*page.action);
    co_return RuleEntryPage::fromJson(
        co_await call(QStringLiteral("user.list_rule_entries"), std::move(parameters)));
}

Task<Json> RuleSubscriptionApi::previewRuleEntries(RuleScope scope, QStringList hosts) {
    Json parameters = co_await onWorker([hosts = std::move(hosts)] { return Json{{"entries", hosts}}; });
    scope.ensureCurrent();
    co_return co_await call(QStringLiteral("user.preview_rule_entries"), std::move(parameters));
}

} // namespace vossik
