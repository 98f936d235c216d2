// What all rule pages share: how they name things, what they need of the client, and what they say when
// something fails.
#pragma once

#include "foundation/settings_service.h"
#include "l10n/text_parts.h"
#include "routing_rules/rule_file_parse.h"
#include "rule_subscriptions/rule_subscriptions.h"
#include "ui/common/app_button.h"
#include "ui/common/choice_group.h"
#include "ui/common/icons.h"

namespace vossik {

// What became of a request to give the running connection the present rules.
enum class RoutingRulesApplyOutcome { notConnected, applied, deferredUntilReconnect };

struct RuleScreenServices {
    RuleSubscriptions& rules;
    SettingsService& settings;
    std::function<bool()> isGlobalMode;        // also where the core has no rules in TUN mode
    std::function<Task<QString>()> chooseFile; // empty when the user chose none
    std::function<Task<RoutingRulesApplyOutcome>()> reload;
    Clock& clock;
    LogLine log;
};

UiText actionLabel(RuleAction action);
PaletteColor actionColor(RuleAction action);
Icon actionIcon(RuleAction action);
// One of the three, in the order of the enumeration.
ChoiceGroup* actionChoice(const UiText& name, RuleAction chosen);

UiText nameOf(const RuleSubscription& subscription);
// "12 entries"
UiText entryCountText(std::int64_t count);
// Each of these with the reason why it stays on this device.
QList<UiText> localOnlyTexts(const QList<LocalOnlyRule>& rules);
UiText troubleText(LocalRuleTrouble trouble);

// Why the service refused a subscription; `otherwise` for anything else.
UiText refusalText(const std::exception_ptr& failure, const UiText& otherwise);
// Why a change on this device was not made, where the client can tell the user.
UiText localFailureText(const std::exception_ptr& failure, const UiText& otherwise);

// Tells nothing when only the account or the airport has changed meanwhile.
void showRuleFailure(const QWidget* context, const std::exception_ptr& failure, QStringView scenario,
                     const UiText& message);

// Whether one of these has got new rules. A source that failed is told only when none has.
void tellRefreshed(const QWidget* context, bool isUpdated, const RuleSubscriptionList& subscriptions);

// Keeps a button busy, and has it say with what, for as long as it lives.
class [[nodiscard]] AtWork {
public:
    AtWork(AppButton* button, const UiText& work, UiText label)
        : m_busy(button)
        , m_button(button)
        , m_label(std::move(label)) {
        button->setText(work);
    }
    ~AtWork() {
        if (m_button)
            m_button->setText(m_label);
    }
    Q_DISABLE_COPY_MOVE(AtWork)

private:
    const Busy<AppButton> m_busy;
    const QPointer<AppButton> m_button;
    const UiText m_label;
};

// In global mode only some of the rules count; `where` names which.
QWidget* globalModeBanner(const UiText& where);

} // namespace vossik
