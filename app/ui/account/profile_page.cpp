/*
 * Joins the account's content to a loading page that fetches the figures while none are known, and
 * asks for them anew when the page is shown.
 */
#include "ui/account/profile_page.h"

#include "base/error.h"
#include "ui/common/loaded_page.h"

#include <QVBoxLayout>

namespace vossik {

// Loads if the overview has no figures, then reads them from there. A load that brings none
// becomes a failure, so the loading page does not take it for a success.
static Task<AccountFigures> figuresOf(AccountOverview* overview) {
    if (!overview->figures())
        co_await overview->load();
    const std::optional<AccountFigures> figures = overview->figures();
    if (!figures)
        throw FormatError(QStringLiteral("The service tells nothing about the account."));
    co_return *figures;
}

ProfilePage::ProfilePage(const ProfileServices& services, const ProfileActions& actions, QWidget* parent)
    : QWidget(parent)
    , m_overview(services.overview)
    , m_loading(
          new LoadedPage({.scenario = QStringLiteral("profile-load"), .key = QStringLiteral("profile")})) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(new ProfileContent(services, actions, m_loading));
    services.versions.load().detach();
    // The page shows the figures as soon as they are there.
    m_loading->load([this] { return figuresOf(&m_overview); },
                    [](const AccountFigures&) { return new QWidget; });
}

void ProfilePage::showEvent(QShowEvent*) {
    // What is shown follows by itself, and stays when this fails.
    if (m_overview.figures())
        m_overview.load().ignoreFailure();
    else if (!m_loading->isLoading())
        m_loading->reload();
}

} // namespace vossik
