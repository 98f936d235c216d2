/*
 * Brings the client from an empty view to a running program and takes it down again. The run()
 * method builds the screens in one go and leaves the slow work to tasks that go on by themselves.
 * The prerequisite task in m_prerequisites ties them together: the gate's recovery of the tunnel
 * and the work after the first frame both wait for it. The window opens once the settings are read
 * or a time limit has passed. Closing the window, the tray and the pages lead to quit(), while the
 * window manager takes quitInTime(), which puts the system proxy and the files first.
 */
#include "shell/startup.h"

#include "engine/engine.h"
#include "engine/plugins/local_notifications.h"
#include "engine/view.h"
#include "shell/root_shell.h"
#include "shell/startup_stages.h"
#include "shell/title_strip.h"
#include "ui/account/auth_screen.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/title_bar.h"

#include <QVBoxLayout>

namespace vossik {

using namespace std::chrono_literals;

// Nothing goes on behind the screen, so the client ends with its window.
static bool waitsForUser(const AuthGateState& gate) {
    using enum AuthGate::Screen;
    // An issue screen counts only while the service is neither slow nor unreachable. With isSlow
    // set the answer is false, so closing the window may leave the client in the tray.
    return gate.screen == signIn || (gate.screen == issue && !gate.isSlow && !gate.isServerUnreachable);
}

// The callbacks given to m_trayQuit capture `this` before later members exist, so they must not be
// called during construction. They reach m_window, which is declared, and so built, before
// m_trayQuit.
Startup::Startup(Engine& engine, ClientServices& services)
    : m_engine(engine)
    , m_services(services)
    , m_window(services.plugins.windowManager, engine.messenger(), services.storage.preferences,
               services.assetFolder() + QStringLiteral("/icons/app_icon.ico"), services.clock, services.log)
    , m_trayQuit({.clock = services.clock,
                  .log = services.log,
                  .epoch = services.tunnel.epoch,
                  .disconnect =
                      [&services] {
                          // Set before the disconnect begins, so that whoever reads it meanwhile
                          // sees that the end was asked for. Showing the window again takes it
                          // back.
                          services.isEndAsked = true;
                          return services.connection.disconnect();
                      },
                  .awaitTeardownConfirmed =
                      [&services](std::chrono::milliseconds limit) {
                          return services.tunnel.coreService.awaitCleanupConfirmed(limit);
                      },
                  .leaveSystemProxy =
                      [&services] { return services.tunnel.systemProxy.leave(services.tunnel.localPorts()); },
                  .showWindow =
                      [this] {
                          m_services.isEndAsked = false; // it may not come about
                          m_window.showAndFocusWindow();
                      },
                  .finishWriting = [this] { return finishWriting(); },
                  .exitProcess = [this] { m_window.closeForGood(); }}) {}

Startup::~Startup() {
    // The view owns both widgets, but members such as m_work and m_gate go right after this body,
    // and the pages refer to them. Deleting a child takes it out of its parent, so the view does
    // not delete it again. Both are null if run() was never called, which delete allows.
    delete m_root;
    delete m_title;
    // Dialogs have closed with the page that they belong to, but may still refer to services.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

void Startup::run() {
    // The callback runs when the watchdog's time is up. StartupReports records this code once.
    m_services.storage.trace.begin([this] {
        m_reports
            .reportStartupIssue(QStringLiteral("startup_timeout"),
                                QStringLiteral("Startup did not complete before watchdog timeout"))
            .detach();
    });
    mark(QStringLiteral("main.enter"));
    mark(startupStage::toolkitReady);
    // Undone by releaseFirstFrame() in initDesktopWindow(), once the settings had their chance to
    // be read.
    m_engine.holdFirstFrame();
    m_errorHandlers.installErrorHandlers(m_engine);
    mark(QStringLiteral("startup.error_handlers.ready"));
    mark(QStringLiteral("http_overrides.init.schedule"));
    prepareHttp().detach();
    // Must come before buildScreens(), which dereferences m_prerequisites to build the gate.
    m_prerequisites = m_prerequisiteSteps.runStartupPrerequisites();
    // The task reports its own failure and keeps it for those who await it later. Until then
    // nobody is listening.
    m_prerequisites->ignoreFailure();
    buildScreens();
    mark(startupStage::screenBuilt);
    m_engine.afterNextFrame([this] {
        mark(startupStage::firstFrame);
        initDesktopWindow().detach();
        runPostFrameStartup().detach();
    });
}

// Two seconds decide only what the trace says. If the certificates take three, the error is marked
// after two, and httpReady still completes after three, because end() is awaited in both cases.
Task<> Startup::prepareHttp() {
    co_await nextTurn();
    const Task<QSslConfiguration> trust = m_services.road.trust.securityContext();
    try {
        if (!co_await LimitedAwaiter(m_services.clock, trust, 2s))
            throw TimeoutError(QStringLiteral("no answer within 2s"));
        // The task has ended by now. Awaiting it again throws its failure, if there is one, so
        // that "ready" is not marked for it.
        co_await trust;
        mark(QStringLiteral("http_overrides.init.ready"));
    } catch (const std::exception&) {
        mark(QStringLiteral("http_overrides.init.error"), errorText(std::current_exception()));
    }
    co_await trust.end();
    // Completed after a failure too, or those who wait for it would wait for good.
    m_services.road.httpReady.complete();
}

// The window works with the same preferences, so its saving ends before the storage finishes its
// own writing.
Task<> Startup::finishWriting() {
    co_await m_window.finishSaving();
    co_await m_services.storage.finishWriting();
}

void Startup::buildScreens() {
    QWidget& view = m_engine.view().root();
    m_root = new RootApp(m_services.storage.settings, m_services.road.airport, m_services.branding, &view);
    auto* layout = new QVBoxLayout(&view);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    m_title = new TitleStrip(m_services.plugins.windowManager);
    m_title->setFixedHeight(TitleStrip::usualHeight);
    layout->addWidget(m_title);
    layout->addWidget(m_root);
    QWidget& window = *view.window();
    setTitleBar(window, [this] { return new TitleStrip(m_services.plugins.windowManager); });
    showTitle(true);
    setErrorDisplay(window, m_services.reports.errorDisplay);
    // The services get their screen and both ways to quit before the gate and the objects after it
    // are built, as those receive the same services.
    m_services.screen = m_root;
    m_services.quit = [this] { return quit(); };
    m_services.plugins.windowManager.quit = [this] { return quitInTime(); };

    mark(QStringLiteral("auth_gate.init_state"));
    // The gate gets a task that ends after the prerequisites and the recovery of the tunnel, and
    // that fails if the prerequisites fail.
    m_gate = std::make_unique<AuthGate>(m_services, m_reports,
                                        m_prerequisiteSteps.recoverTunnel(*m_prerequisites));
    m_work = std::make_unique<ShellWork>(m_services, *m_gate);
    m_deviceRegistration = std::make_unique<DeviceRegistration>(m_services, *m_gate, m_reports, window);
    // The subscriptions are declared after m_work, m_gate and m_deviceRegistration, so they are
    // destroyed before them and no handler meets an object that is gone. Keep that order in the
    // header.
    m_serviceReturned =
        m_deviceRegistration->serviceReturned.listen([this](const auto&) { m_work->catchUp(); });
    m_devicesWanted = m_deviceRegistration->devicesWanted.listen(
        [this](const auto&) { m_work->pageWanted.emit(ShellSubPage::deviceManagement); });
    m_accountReady = m_gate->accountReady.listen([this](const auto&) {
        m_services.policies.follow().detach();
        m_services.tunnel.flowReports.runUploadCycle().detach();
    });
    // makeShell() dereferences m_work and m_gate, so both must exist before this object can ask
    // for a page.
    m_screens = std::make_unique<ClientWindow>(
        *m_root, m_services, *m_gate,
        ClientWindow::Screens{.signIn = [this](const UiText& remark) { return makeSignInScreen(remark); },
                              .shell = [this] { return makeShell(); },
                              .showTitle = [this] { showTitle(true); }});
    // After the screens, so that its question stands above the one that it belongs to.
    m_loginLinks = std::make_unique<LoginLinks>(m_services, *m_gate, window);
    m_loginLinks->listen(m_services.plugins.deepLinks);
    // Started after the listeners and screens are in place, so that an accountReady that comes
    // early is not missed.
    m_gate->checkAuth().detach();
    m_engine.afterNextFrame([this] {
        mark(QStringLiteral("auth_gate.frame_1"));
        mark(QStringLiteral("auth_gate.splash.remove"), QStringLiteral("first_frame"));
    });
}

// Builds a new screen at each call, with the session's capabilities as they are at that moment. No
// parent is passed, so the caller has to take the widget over.
QWidget* Startup::makeSignInScreen(const UiText& remark) {
    auto* screen = new AuthScreen({.api = m_services.account.auth,
                                   .qrLogin = m_services.account.qrLogin,
                                   .remembered = m_services.account.rememberedCredentials,
                                   .airport = m_services.road.airport,
                                   .capabilities = m_services.account.session.capabilities(),
                                   .clock = m_services.clock,
                                   .isLegacy = m_services.road.isLegacy},
                                  remark);
    // The screen is also the context of the connection, so Qt drops the handler together with the
    // screen.
    QObject::connect(screen, &AuthScreen::signedIn, screen, [this] { m_gate->completeLogin().detach(); });
    return screen;
}

QWidget* Startup::makeShell() {
    // The shell's quit drops the answer of quit(): if the end does not come about, the shell is
    // not told here.
    return new RootShell(m_services, *m_work, *m_gate,
                         {.show = [this] { m_window.showAndFocusWindow(); },
                          .quit = [this] { quit().detach(); },
                          .setTitleVisible = [this](bool isVisible) { showTitle(isVisible); }});
}

void Startup::showTitle(bool isVisible) {
    m_title->setVisible(isVisible);
    m_engine.view().root().layout()->activate(); // before anything is painted
    // Without the strip, the page's own header serves as title bar, so the window has to reckon
    // with that header's height.
    setTitleBarHeight(*m_title->window(), isVisible ? TitleStrip::usualHeight : ShellHeader::usualHeight);
}

// Comes in the user's own language and colours, at the place where it was. All else gets ready beside it.
ScopedTask Startup::initDesktopWindow() {
    // On a drive that hangs, the user is told so in a window like that of the first start.
    co_await LimitedAwaiter(m_services.clock, m_prerequisiteSteps.settingsRead(), 5s);
    // Reached after five seconds at the latest, whether or not the settings are there. A failed
    // read does not use up that time, because settingsRead() completes after a failure too.
    m_engine.releaseFirstFrame();
    mark(QStringLiteral("desktop_window.init.start"));
    // C++ allows no co_await inside a catch block, so the exception is carried out and reported
    // below.
    std::exception_ptr failure;
    try {
        listenForPowerEvents();
        co_await m_window.open(m_services.branding.displayName(), [this] {
            mark(QStringLiteral("desktop_window.shown"));
            // The user still sees the client's window go, and its icon stay.
            m_window.onClose([this] {
                // Decided anew at each close. Somebody signed in with a tray icon keeps the client
                // running; on the sign-in screen, or without a tray to bring the window back, the
                // same click quits.
                if (!waitsForUser(m_gate->state()) && m_services.plugins.tray.isAvailable())
                    m_window.hide().detach();
                else
                    quit().detach();
            });
        });
        initTrayAndNotifier();
        // Follows later changes of the brand; open() was given the name as it stood then.
        m_brandChange = m_services.branding.observe(
            [this] { m_services.plugins.windowManager.setTitle(m_services.branding.displayName()); });
        mark(QStringLiteral("desktop_window.init.ready"));
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (failure)
        co_await m_reports.reportStartupIssue(QStringLiteral("startup_desktop_window_failure"),
                                              QStringLiteral("Desktop window initialization failed"),
                                              failure);
    // Asked after the attempt to open the window, and also when that failed.
    if (m_services.storage.preferences.isInMemory())
        showAppSnackBar(
            m_root,
            {u"设置文件已损坏且无法替换：本次的更改在退出后会丢失",
             u"The file of your settings is damaged and cannot be replaced: what you change now is "
             u"lost when you quit."},
            SnackBarKind::warning);
}

ScopedTask Startup::runPostFrameStartup() {
    // failure() hands over the exception instead of throwing it. With a failed prerequisite the
    // subscriptions are not initialized at all.
    if (const std::exception_ptr failure = co_await m_prerequisites->failure()) {
        co_await m_reports.reportStartupIssue(QStringLiteral("startup_post_frame_prerequisite_failure"),
                                              QStringLiteral("Post-frame maintenance prerequisite failed"),
                                              failure);
        co_return;
    }
    mark(QStringLiteral("user_subscription.init.start"));
    const std::exception_ptr failure =
        co_await m_services.nodes.userSubscriptions.ensureInitialized().failure();
    if (failure)
        co_await m_reports.reportStartupIssue(QStringLiteral("startup_user_subscription_init_failure"),
                                              QStringLiteral("UserSubscriptionService.init failed"), failure);
    else
        mark(QStringLiteral("user_subscription.init.ready"));
}

void Startup::initTrayAndNotifier() {
    m_services.plugins.localNotifications.setUp(m_services.branding.displayName());
    m_services.tray.initAtStart(
        {.onShow = [this] { m_window.showAndFocusWindow(); }, .onQuit = [this] { quit().detach(); }});
}

// Covers two events: waking up, which comes over a method channel, and the end of the system's
// session, which the window manager tells.
void Startup::listenForPowerEvents() {
    MethodChannel(m_engine.messenger(), "com.tolvenarx.app/desktop_power")
        .setMethodCallHandler([this](const MethodCall& call, MethodResult& result) {
            if (call.method == "systemDidWake") {
                // What was known before the sleep may no longer hold, so the core is probed early
                // and the pool of entries begins anew. Other method names are answered with
                // success and do nothing.
                m_services.tunnel.coreService.requestExpeditedLivenessProbe();
                m_services.tunnel.entryPool.startAfresh();
            }
            result.success();
        });
    m_services.plugins.windowManager.beforeSessionEnds = [this] {
        // Not awaited, so that leaving the system starts at once. The session's end waits for
        // neither the tray nor quit().
        m_window.finishSaving().detach();
        return m_services.leaveSystem();
    };
}

Task<bool> Startup::quit() {
    // Only `exited` gives true; any other outcome means that the program stays.
    co_return co_await m_trayQuit.quitFromTray() == TrayQuitOutcome::exited;
}

// Nobody waits for a core that stops slowly: by then the user has his settings.
Task<> Startup::quitInTime() {
    // The quit is under way while the next lines put the proxy and the files in order, so a slow
    // disconnect does not hold them up.
    const Task<bool> quitting = quit();
    // A failure may come while the lines below still wait for something else. It is thrown at the
    // last co_await.
    quitting.ignoreFailure();
    co_await m_services.tunnel.systemProxy.leave(m_services.tunnel.localPorts());
    co_await finishWriting();
    co_await quitting;
}

void Startup::mark(const QString& stage, const QString& detail) {
    m_services.storage.trace.markStartupStage(stage, detail);
}

} // namespace vossik
