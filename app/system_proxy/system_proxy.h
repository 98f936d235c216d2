// Points the system's proxy at the client's own ports while it is connected, and gives the user's settings
// back.
#pragma once

#include "base/async/flow.h"
#include "base/command_runner.h"
#include "foundation/preferences_store.h"
#include "system_proxy/windows_settings.h"

namespace vossik {

// Where the core takes connections of this computer's programs.
struct LocalPorts {
    int http = 21081;
    int socks = 21080;

    bool operator==(const LocalPorts&) const = default;
};

VOSSIK_ENUMERATION(SystemProxyState, healthy, mismatch, unknown)

// Programs go through the proxy, but not over some dial-up or VPN connection.
class ProxyPartlySet : public StateError {
public:
    using StateError::StateError;
};

class DesktopProxyState;

// What was there before is on the disk before anything changes, so that a later run can give it back when
// this one is killed. All requests run one after the other, in the order in which they came.
class SystemProxy {
public:
    struct Services {
        WindowsSettings* windows; // null elsewhere: then there is nothing to set
        CommandRunner& commands;
        PreferencesStore& preferences;
        QString recordCopyPath; // a file of the client's own, beside the preferences
        Clock& clock;
        std::function<QStringList()> apiUrls; // the service's own addresses never go through the proxy
        LogLine log;
        LogLine print; // to the console alone
        JournalLine journal;
    };

    explicit SystemProxy(Services services);
    ~SystemProxy();

    // Ends when the settings read back as written, else fails, with a ProxyPartlySet where that tells enough.
    // Then they may be ours in part: `disable` still has to follow.
    Task<> enable(LocalPorts ports);
    // Ends when the user has his settings again. What he changed meanwhile stays. After a failure the next
    // call tries again.
    Task<> disable(LocalPorts ports);
    // The same for what an earlier run left behind, to be called at the start before any `enable`; tells
    // whether there was something.
    Task<bool> recover(LocalPorts ports);
    // `disable` for the few seconds that the system grants before it ends the session. From here on `enable`
    // fails: nobody would be left to undo it.
    Task<> disableBeforeSessionEnds(LocalPorts ports);

    // `disable` for the last time, for a client that ends: true when the user has his settings and keeps
    // them. Else `enable` works again.
    Task<bool> leave(LocalPorts ports);

    // Whether the settings still are what the last `enable` wrote.
    Task<SystemProxyState> observe();

    // Dial-up and VPN entries that could not be given back and may still lead to our proxy; each is told
    // once.
    QStringList takeLostEntries();

private:
    template <class T>
    Task<T> queue(std::function<Task<T>()> step);

    Clock& m_clock;
    const LogLine m_log;
    const std::unique_ptr<DesktopProxyState> m_state;
    Serial m_requests;
    SingleFlight<> m_restoringAgain;
    const Timer m_timer;
    bool m_isSessionEnding = false;
    bool m_isLeaving = false;
};

} // namespace vossik
