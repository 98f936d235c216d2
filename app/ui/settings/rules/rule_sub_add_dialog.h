// Asks for the address of a rule list, shows what the service finds there, and subscribes to it.
#pragma once

#include "base/async/scoped_task.h"
#include "ui/common/dialogs.h"
#include "ui/settings/rules/rule_texts.h"

namespace vossik {

class AppButton;
class FormTextField;

class RuleSubAddDialog : public DialogSurface {
    Q_OBJECT

public:
    using Close = std::function<void(std::optional<RuleSubscription>)>;
    // What the user has typed and not added.
    struct Draft {
        QString url;
        QString name;
        QString previewedUrl;
        RuleAction defaultAction = RuleAction::direct; // chosen for it
    };

    RuleSubAddDialog(RuleScreenServices services, std::shared_ptr<Draft> draft, Close close,
                     QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    void show(const char* key, const UiText& title, const QList<QWidget*>& content,
              const QList<AppButton*>& buttons);
    AppButton* button(const UiText& label, bool isFilled, const char* key, std::function<void()> press);

    void showForm();
    void showWaiting(const UiText& title, const UiText& message, const UiText& remark);
    void showPreview();
    void showDirectImport();
    void showAdded(const RuleSubscription& subscription);
    void showFailed(const UiText& message);
    QWidget* chooseAction(const UiText& title, const UiText& about);

    ScopedTask preview();
    ScopedTask commit();
    ScopedTaskOf<RuleSubscription> add();

    RuleScreenServices m_services;
    const std::shared_ptr<Draft> m_draft;
    const Close m_close;
    QWidget* m_step = nullptr;
    std::optional<RulePreview> m_preview; // none where the service has no previews
    Timer m_closeTimer;
    TaskScope m_scope;
};

} // namespace vossik
