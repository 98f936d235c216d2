/*
 * Builds a bare page that names the account and has one button to sign out.
 */
#include "shell/plain_screens.h"

#include "shell/client_services.h"
#include "ui/common/app_button.h"
#include "ui/common/page_column.h"
#include "ui/common/text_label.h"

namespace vossik {

QWidget* makeAccountScreen(ClientServices& services, AuthGate& gate) {
    auto* page = new PageColumn;
    const Json* user = services.account.session.cachedUserInfo();
    // The cached user data may be missing or have no email; the page then shows the account id
    // instead.
    const std::optional<QString> email = user ? textOf(member(*user, "email")) : std::nullopt;
    page->add(new TextLabel(appTextTheme::titleLarge, email.value_or(services.account.session.accountId())));
    auto* leave = new AppButton(ButtonKind::outlined, &AppLocalizations::logout);
    // `page` is the context object, so the connection ends with it; `gate` must outlive the page.
    QObject::connect(leave, &AppButton::clicked, page, [&gate] { gate.logout().detach(); });
    page->add(leave);
    return page;
}

} // namespace vossik
