#include "shell/root_shell.h"

#include "shell/plain_screens.h"
#include "ui/common/dialogs.h"
#include "ui/home/connection_history_page.h"
#include "ui/home/home_screen.h"

#include <QVBoxLayout>

namespace vossik {

RootShell::RootShell(ClientServices& services, ShellWork& work, AuthGate& gate, WindowActions window,
                     QWidget* parent)
    : Localized(parent)
    , m_services(services)
    , m_work(work)
    , m_setTitleVisible(std::move(window.setTitleVisible)) {
    m_frame =
        new ShellFrame(pages(gate), {services.storage.settings, services.road.airport, services.branding,
                                     services.fetchImage, services.storage.breadcrumbs,
                                     services.plugins.windowManager, services.clock});
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(m_frame);
    connect(m_frame, &ShellFrame::takesPlaceOfTitle, this, [this](bool does) { m_setTitleVisible(!does); });
    connect(m_frame, &ShellFrame::subPageLeft, this, [this](ShellSubPage page) {
        if (page == ShellSubPage::checkout)
            reloadUserData();
    });

    services.connection.controller.setView(this);
    services.tray.init({.show = std::move(window.show),
                        .quit = std::move(window.quit),
                        .connect = [this] { m_services.connection.controller.toggle().detach(); },
                        .disconnect = [this] { m_services.connection.controller.disconnect().detach(); }});
    const auto showInTray = [this](const ShownConnection& shown) {
        m_services.tray.setConnected(shown.status == ConnectionStatus::connected);
    };
    showInTray(services.connection.controller.shown());
    m_changes.push_back(services.connection.controller.observe(showInTray));
    m_changes.push_back(work.notices.listen([this](const ShellNotice& notice) {
        showAppSnackBar(this, notice.text, notice.kind);
        // He may go on without a connection and not know it.
        if (m_services.plugins.windowManager.lifecycleState.value() == LifecycleState::Hidden)
            m_services.notifyDesktop(m_services.branding.displayName(), notice.text).detach();
    }));
    m_changes.push_back(services.storage.settings.hasUnsaved().observe([this](bool hasUnsaved) {
        if (hasUnsaved)
            showAppSnackBar(this,
                            {u"更改无法写入磁盘，退出后可能会丢失。请释放磁盘空间",
                             u"Your change cannot be written to the disk and may be lost when you quit. Free "
                             u"some space."},
                            SnackBarKind::warning);
    }));
    work.open();
}

RootShell::~RootShell() {
    m_changes.clear();
    m_setTitleVisible(true);
    m_services.connection.controller.setView(nullptr);
    m_services.tray.leaveAccount();
    m_work.close();
}

ShellPages RootShell::pages(AuthGate& gate) {
    ShellPages pages;
    pages.tabs[ShellTab::connect] = [this](Navigation& navigation) { return makeHomePage(navigation); };
    pages.tabs[ShellTab::profile] = [this, &gate](Navigation&) {
        return makeAccountScreen(m_services, gate);
    };
    pages.subPages[ShellSubPage::connectionHistory] = {
        &AppLocalizations::connectionHistoryTitle,
        [this](Navigation&) { return new ConnectionHistoryPage(m_services.storage.settings); }};
    return pages;
}

QWidget* RootShell::makeHomePage(Navigation& navigation) {
    ConnectionActions& actions = m_work.actions;
    auto* page = new HomeScreen(
        {m_services.storage.settings, m_services.road.airport, m_services.branding, m_services.fetchImage,
         m_work.speeds, m_services.clock},
        {m_services.connection.controller, m_work.connection, m_services.nodes.list,
         m_services.connection.routeMode, m_services.tunnel.latencyTest.isRunning()},
        {.toggleConnection = [this] { m_services.connection.controller.toggle().detach(); },
         .setRouteMode = [&actions](RouteMode mode) { actions.switchRouteMode(mode).detach(); },
         .selectNode = [&actions](const ServerNode& node) { actions.connectToNode(node).detach(); },
         .refreshNodes = [this] { m_work.nodeLoader.refreshAll().detach(); },
         .testLatency = [&actions] { actions.testLatency().detach(); },
         .smartConnect = [&actions] { actions.smartConnect().detach(); },
         .openHistory = [&navigation] { navigation.openSubPage(ShellSubPage::connectionHistory); }});
    const auto showUsage = [page](const ShownAccount& account) {
        const auto& known = account.subscription;
        if (!known)
            return page->setUsage({});
        page->setUsage(summaryOf({.planId = known->planId,
                                  .planName = known->planName.value_or(QString()),
                                  .allowanceBytes = double(known->total),
                                  .uploadedBytes = double(known->upload),
                                  .downloadedBytes = double(known->download),
                                  .expiresAt = known->expiresAt},
                                 account.planNames));
    };
    showUsage(m_work.account.shown());
    m_changes.push_back(m_work.account.observe(showUsage));
    m_changes.push_back(actions.latenciesChanged.listen([page](const auto&) { page->showNodes(); }));
    new StatusNotices(page, m_work.connection,
                      [this] { m_services.connection.controller.disconnect().detach(); });
    return page;
}

void RootShell::retranslate(const AppLocalizations& strings) {
    m_services.tray.setLabels({.show = m_services.branding.displayName(),
                               .connect = strings.connect(),
                               .disconnect = strings.disconnectLabel(),
                               .quit = UiText(u"退出", u"Quit").in(strings),
                               .connected = strings.statusConnected(),
                               .disconnected = strings.statusDisconnected()});
}

void RootShell::showNotice(Notice kind, UiText text) {
    showAppSnackBar(this, text,
                    kind == Notice::info      ? SnackBarKind::info
                    : kind == Notice::warning ? SnackBarKind::warning
                                              : SnackBarKind::error);
}

Task<bool> RootShell::askToConfirm(Question question) {
    return vossik::askToConfirm(this, {.title = question.title,
                                       .message = question.message,
                                       .confirmLabel = question.confirmLabel,
                                       .cancelLabel = question.cancelLabel});
}

void RootShell::reloadUserData() {
    m_work.account.load().detach();
}

} // namespace vossik
