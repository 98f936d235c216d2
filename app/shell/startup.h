// The start of the client, in its order.
#pragma once

#include "shell/client_services.h"
#include "shell/client_window.h"
#include "shell/desktop_window.h"
#include "shell/device_registration.h"
#include "shell/error_handlers.h"
#include "shell/login_links.h"
#include "shell/shell_work.h"
#include "shell/startup_prerequisites.h"
#include "shell/tray_quit_controller.h"
#include "shell/tray_service.h"

namespace vossik {

class Engine;

class Startup {
public:
    Startup(Engine& engine, ClientServices& services);
    ~Startup();

    // Returns once the first screen is built. All later work goes on by itself.
    void run();

    AuthGate& gate() { return *m_gate; }
    // Ends the program once nothing of a connection is left. False when that does not come about, and the
    // program stays.
    Task<bool> quit();

    TaskScope& taskScope() { return m_scope; }

private:
    Task<> prepareHttp();
    Task<> finishWriting();
    Task<> quitInTime();
    void buildScreens();
    QWidget* makeSignInScreen(const UiText& remark);
    QWidget* makeShell();
    // Where the page has no title bar of its own.
    void showTitle(bool isVisible);
    ScopedTask initDesktopWindow();
    ScopedTask runPostFrameStartup();
    void initTrayAndNotifier();
    void listenForPowerEvents();
    void mark(const QString& stage, const QString& detail = {});

    Engine& m_engine;
    ClientServices& m_services;
    StartupReports m_reports{m_services};
    ErrorHandlers m_errorHandlers{m_services.storage.breadcrumbs, m_services.reports.crashes, [this] {
                                      return m_services.storage.settings.current().crashReport.value_or(true);
                                  }};
    StartupPrerequisites m_prerequisiteSteps{m_services, m_reports};
    std::optional<Task<>> m_prerequisites;
    DesktopWindow m_window;
    TrayQuitController m_trayQuit;
    RootApp* m_root = nullptr;  // the view owns it
    QWidget* m_title = nullptr; // this too
    std::unique_ptr<AuthGate> m_gate;
    std::unique_ptr<ShellWork> m_work;
    std::unique_ptr<ClientWindow> m_screens;
    std::unique_ptr<DeviceRegistration> m_deviceRegistration;
    Subscription m_serviceReturned;
    Subscription m_devicesWanted;
    Subscription m_accountReady;
    Subscription m_brandChange;
    std::unique_ptr<LoginLinks> m_loginLinks;
    TaskScope m_scope;
};

} // namespace vossik
