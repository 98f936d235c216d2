// What all rule pages share: how they name things, what they need of the client, and what they say when
// something fails.
#pragma once

#include "foundation/settings_service.h"
#include "rule_subscriptions/rule_subscriptions.h"
#include "ui/common/choice_group.h"
#include "ui/common/icons.h"

namespace vossik {

// What became of a request to give the running connection the present rules.
enum class RoutingRulesApplyOutcome { notConnected, applied, deferredUntilReconnect };

struct RuleScreenServices {
    RuleSubscriptions& rules;
    SettingsService& settings;
    std::function<Task<QString>()> chooseFile; // empty when the user chose none
    std::function<Task<RoutingRulesApplyOutcome>()> reload;
    Clock& clock;
    LogLine log;
};

UiText actionLabel(RuleAction action);
// For texts that are Chinese in every language.
QString actionName(RuleAction action);
PaletteColor actionColor(RuleAction action);
Icon actionIcon(RuleAction action);
// One of the three, in the order of the enumeration.
ChoiceGroup* actionChoice(const UiText& name, RuleAction chosen);

// Why the service refused a subscription; `otherwise` for anything else.
UiText refusalText(const std::exception_ptr& failure, const UiText& otherwise);
// Why a change on this device was not made, where the client can tell the user.
UiText localFailureText(const std::exception_ptr& failure, const UiText& otherwise);

// Tells nothing when only the account or the airport has changed meanwhile.
void showRuleFailure(const QWidget* context, const std::exception_ptr& failure, QStringView scenario,
                     const UiText& message);

void tellRefreshed(const QWidget* context, bool isUpdated);

// In global mode only some of the rules count; `where` names which.
QWidget* globalModeBanner(const QString& where);

} // namespace vossik
