// Makes this computer one of the account's devices, as soon as the service can be reached, and tells the user
// when the account has too many or when another one has taken its place.
#pragma once

#include "shell/auth_gate.h"

#include <QPointer>

namespace vossik {

class DeviceRegistration {
public:
    // Notices and dialogs appear in the window.
    DeviceRegistration(ClientServices& services, AuthGate& gate, StartupReports& reports, QWidget& window);
    ~DeviceRegistration();

    // Told when the service answers that could not be reached before.
    Stream<std::monostate> serviceReturned;
    // Told when the user wants to see his devices, because there are too many.
    Stream<std::monostate> devicesWanted;

    TaskScope& taskScope() { return m_scope; }

private:
    ScopedTask registerDevice();
    ScopedTaskOf<bool> request();
    void comeBackLater();
    void comeBack();
    Task<QString> resolveUserId();
    ScopedTask onDeviceKicked(QString reason);
    ScopedTask showDeviceLimitDialog(QString message);
    void mark(const char* stage, const QString& detail = {}) const;
    void log(const QString& line) const;

    ClientServices& m_services;
    AuthGate& m_gate;
    StartupReports& m_reports;
    QWidget& m_window;
    bool m_isDeviceLimitDialogShown = false;
    bool m_isServiceMissed = false;
    bool m_hasNetworkReturned = false; // since the last attempt that failed
    Timer m_nextAttempt;
    Subscription m_accountReady;
    Subscription m_connectivity;
    TaskScope m_scope;
};

} // namespace vossik
