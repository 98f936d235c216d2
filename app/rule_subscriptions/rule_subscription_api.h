// The service's actions around the rules that people subscribe to.
#pragma once

#include "foundation/failures.h"
#include "foundation/service_calls.h"
#include "rule_subscriptions/pending_rule_changes.h"
#include "rule_subscriptions/rule_metadata.h"
#include "rule_subscriptions/rule_subscription_state.h"

namespace vossik {

// The service refused a rule subscription for a reason of its own; the codes lie from 4201 to 4299.
class RuleSubscriptionException : public Error {
public:
    RuleSubscriptionException(std::int64_t code, QString message);
    QString typeName() const override { return QStringLiteral("RuleSubscriptionException"); }
    QString text() const override;
    std::int64_t code() const { return m_code; }

private:
    std::int64_t m_code;
};

constexpr std::int64_t rulePreviewExpired = 4210;

// Whether the service does not know the action at all: an older one.
bool isUnknownActionError(const std::exception_ptr& failure);

// What the service found at the address of a rule list.
struct RulePreview {
    QString id;
    RuleSourceFormat format = RuleSourceFormat::unknown;
    std::int64_t totalEntries = 0;
    ActionBreakdown actions;
    std::int64_t size = 0; // bytes
    bool isTruncated = false;
    std::optional<RuleAction> recommendedAction;

    static RulePreview fromJson(const Json& answer);
};

struct RuleEntryPage {
    QList<RuleEntry> entries;
    std::int64_t total = 0;
    std::optional<QString> nextCursor; // none on the last page

    static RuleEntryPage fromJson(const Json& answer);
};

struct RefreshedRules {
    RuleMetadataResponse metadata;
    QSet<QString> updated; // the subscriptions whose source had something new
};

// Each fails as ServiceCalls does, or with a RuleSubscriptionException.
class RuleSubscriptionApi {
public:
    explicit RuleSubscriptionApi(ServiceCalls& calls)
        : m_calls(calls) {}

    Task<RuleMetadataResponse> listRuleSubscriptions();
    Task<RulePreview> previewRuleSubscription(QString url);
    // A preview is named by its identifier, which is empty where there was none.
    Task<RuleSubscription> addRuleSubscription(QString url, RuleAction defaultAction, QString name,
                                               QString previewId);
    Task<> removeRuleSubscription(QString id);
    // All of them without identifiers.
    Task<RefreshedRules> refreshRuleSubscriptions(QStringList ids);
    Task<RuleSubscription> forkRuleSubscription(QString id);
    Task<RuleSubscription> forkDefaultRuleGroup(QString groupId);
    // These get ready on a worker, and fail with a RuleScopeChanged when another account is there by then.
    Task<RuleSubscription> createRuleSubscriptionFromEntries(RuleScope scope, PendingRuleCreation creation);
    Task<RuleSubscription> updateRuleEntries(RuleScope scope, PendingRuleMutation mutation);
    // What the service would do with these rules.
    Task<Json> previewRuleEntries(RuleScope scope, QStringList hosts);

    Task<RuleSubscription> setEnabled(QString id, bool isEnabled);
    Task<RuleSubscription> setPriority(QString id, std::int64_t priority);
    Task<> setDefaultRuleGroupEnabled(QString groupId, bool isEnabled);

    struct PageRequest {
        QString id;
        std::optional<QString> cursor;
        std::optional<int> limit; // as the service likes without one
        std::optional<RuleAction> action;
    };
    Task<RuleEntryPage> listRuleEntries(PageRequest page);

private:
    Task<Json> call(QString action, Json parameters);
    Task<RuleSubscription> callForOne(QString action, Json parameters);

    ServiceCalls& m_calls;
};

} // namespace vossik
