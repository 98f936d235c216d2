#include "ui/account/profile_page.h"

#include "base/error.h"
#include "ui/common/loaded_page.h"

#include <QVBoxLayout>

namespace vossik {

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
    , m_page(new LoadedPage({.scenario = QStringLiteral("profile-load"), .key = QStringLiteral("profile")})) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(m_page);
    services.versions.load().detach();
    m_page->load([this] { return figuresOf(&m_overview); },
                 [services, actions](const AccountFigures& figures) {
                     return new ProfileContent(services, actions, figures);
                 });
}

void ProfilePage::showEvent(QShowEvent*) {
    // What is shown follows by itself, and stays when this fails.
    if (m_overview.figures())
        m_overview.load().ignoreFailure();
    else if (!m_page->isLoading())
        m_page->reload();
}

} // namespace vossik
