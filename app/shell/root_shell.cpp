/*
 * Puts the signed-in client together: the frame with its pages, the tray icon, and the messages
 * shown for background work. The constructor connects these to the services and opens the shell's
 * work last; the destructor undoes the connections and closes the work. In between, the shell is
 * the connection controller's view, through which the controller shows notices, asks questions and
 * has user data reloaded.
 */
#include "shell/root_shell.h"

#include "shell/pages/subjects.h"
#include "ui/common/dialogs.h"

#include <QVBoxLayout>

namespace vossik {

RootShell::RootShell(ClientServices& services, ShellWork& work, AuthGate& gate, WindowActions window,
                     QWidget* parent)
    : Localized(parent)
    , m_services(services)
    , m_work(work)
    , m_updates({services.policies.updates, services.plugins.urlLauncher, services.reports.errorDisplay,
                 services.clock},
                this) {
    // The pages keep a reference to `m_updates`, so that member has to be built before the frame
    // is.
    m_frame = new ShellFrame(allPages({services, work, gate, m_updates}),
                             {services.storage.settings, services.road.airport, services.branding,
                              services.fetchImage, services.storage.breadcrumbs,
                              services.plugins.windowManager, services.clock});
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(m_frame);
    // The sense is turned round: when the frame takes the place of the title, the window's own
    // title is hidden.
    connect(m_frame, &ShellFrame::takesPlaceOfTitle, this,
            [setTitleVisible = std::move(window.setTitleVisible)](bool does) { setTitleVisible(!does); });
    // A purchase may have changed the account, so its data is read again whenever the checkout is
    // left, whether or not anything was bought.
    connect(m_frame, &ShellFrame::subPageLeft, this, [this](ShellSubPage page) {
        if (page == ShellSubPage::checkout)
            reloadUserData();
    });

    // The controller keeps this pointer until the destructor sets it back to null.
    services.connection.controller.setView(this);
    services.tray.init({.onShow = std::move(window.show),
                        .onQuit = std::move(window.quit),
                        .onConnect = [this] { m_services.connection.controller.toggleConnection().detach(); },
                        .onDisconnect = [this] { m_services.connection.controller.disconnect().detach(); }});
    // Ignores its argument and reads both states afresh. That lets one lambda observe two sources
    // of different types, and the tray is always set from the pair.
    const auto showInTray = [this](const auto&) {
        const ConnectionState& core = m_work.connection.value();
        const bool isConnected =
            m_services.connection.controller.shown().status == ShellConnectionState::connected;
        // The second value is also true while the core waits to reconnect or holds traffic back. A
        // dropped connection with a reconnect pending thus gives false and true, not false and
        // false.
        m_services.tray.setConnection(isConnected,
                                      isConnected || core.autoReconnectPending || core.isHoldingTraffic);
    };
    showInTray(services.connection.controller.shown());
    m_changes.push_back(services.connection.controller.observe(showInTray));
    m_changes.push_back(work.connection.observe(showInTray));
    m_changes.push_back(work.notices.listen([this](const ShellNotice& notice) {
        showAppSnackBar(this, notice.text, notice.kind);
        // He may go on without a connection and not know it. The rest is as he likes it.
        const bool isUrgent = notice.kind == SnackBarKind::warning || notice.kind == SnackBarKind::error;
        // With the window hidden, a warning or error goes to the desktop even if notifications are
        // off, while an info notice respects the setting. With the window in view, the snack bar
        // is enough.
        if (m_services.plugins.windowManager.lifecycleState.value() == LifecycleState::Hidden &&
            (isUrgent || m_services.storage.settings.current().notifications))
            m_services.showDesktopNotification(m_services.branding.displayName(), notice.text).detach();
    }));
    m_changes.push_back(
        work.pageWanted.listen([this](const ShellSubPage& page) { m_frame->openSubPage(page); }));
    m_changes.push_back(services.storage.settings.hasUnsaved().observe([this](bool hasUnsaved) {
        // Everything is on disk again, so the retries stop.
        if (!hasUnsaved)
            return m_savingAgain.cancel();
        // Tries to write once a minute until the settings are saved. The warning below stands
        // outside the timer, so the retries do not repeat it.
        m_savingAgain = m_services.clock.every(
            std::chrono::minutes(1), [this] { m_services.storage.settings.finishWriting().detach(); });
        showAppSnackBar(this,
                        {u"更改无法写入磁盘，退出后可能会丢失。请释放磁盘空间",
                         u"Your change cannot be written to the disk and may be lost when you quit. Free "
                         u"some space."},
                        SnackBarKind::warning);
    }));
    m_changes.push_back(services.branding.observe([this] {
        // There may be no strings to be had yet; the labels are then left as they are.
        if (const AppLocalizations* strings = appStringsOf(this))
            retranslate(*strings); // the tray's menu has the name
    }));
    // Comes last, when the listeners above are in place, so notices or page requests raised while
    // the work opens are not lost.
    work.open();
}

RootShell::~RootShell() {
    // The observers go first: they capture `this` and would otherwise still be called while the
    // tray and the work below are being shut down.
    m_changes.clear();
    m_services.connection.controller.setView(nullptr);
    m_services.tray.leaveAccount();
    m_work.close();
}

// Besides a change of language, a change of branding calls this too, because the entry that shows
// the window bears the product's name.
void RootShell::retranslate(const AppLocalizations& strings) {
    m_services.tray.setLabels({.show = m_services.branding.displayName(),
                               .connect = strings.connect(),
                               .disconnect = strings.disconnectLabel(),
                               .quit = strings.quit(),
                               .connected = strings.statusConnected(),
                               .disconnected = strings.statusDisconnected()});
}

// Whatever is neither info nor warning is shown as an error.
void RootShell::showNotice(Notice kind, UiText text) {
    showAppSnackBar(this, text,
                    kind == Notice::info      ? SnackBarKind::info
                    : kind == Notice::warning ? SnackBarKind::warning
                                              : SnackBarKind::error);
}

Task<bool> RootShell::askToConfirm(Question question) {
    return showConfirmDialog(this, {.title = question.title,
                                    .message = question.message,
                                    .confirmLabel = question.confirmLabel,
                                    .cancelLabel = question.cancelLabel});
}

// Starts the reload and returns at once; `refreshAccess` instead hands its task to the caller, who
// can wait for it.
void RootShell::reloadUserData() {
    m_work.account.preloadUserData().detach();
}

Task<> RootShell::refreshAccess() {
    return m_work.refreshAccess();
}

} // namespace vossik
