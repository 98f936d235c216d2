#include "system_proxy/system_proxy.h"

#include "system_proxy/desktop_proxy_state.h"

namespace vossik {

SystemProxy::SystemProxy(Services services)
    : m_clock(services.clock)
    , m_log(services.log)
    , m_state(std::make_unique<DesktopProxyState>(services))
    , m_timer(m_clock.every(std::chrono::seconds(30), [this] {
        m_restoringAgain.run([this] { return m_requests.add([this] { return m_state->restoreAgain(); }); })
            .ignoreFailure();
    })) {}

SystemProxy::~SystemProxy() = default;

template <class T>
Task<T> SystemProxy::queue(std::function<Task<T>()> step) {
    try {
        co_return co_await m_requests.add(std::move(step));
    } catch (const TimeoutError& error) {
        m_log(QStringLiteral("[OrmicCore] Set system route timed out: ") + error.text());
        throw;
    } catch (const std::exception&) {
        m_log(QStringLiteral("[OrmicCore] Set system route error: ") + errorText(std::current_exception()));
        throw;
    }
}

Task<> SystemProxy::enable(LocalPorts ports) {
    return queue<void>([this, ports] {
        if (m_isSessionEnding)
            throw StateError(QStringLiteral("The system ends the session"));
        if (m_isLeaving)
            throw StateError(QStringLiteral("The client ends"));
        return m_state->enable(ports);
    });
}

Task<> SystemProxy::disable(LocalPorts ports) {
    co_await recover(ports);
}

Task<bool> SystemProxy::recover(LocalPorts ports) {
    return queue<bool>([this, ports] { return m_state->restore(ports); });
}

Task<> SystemProxy::disableBeforeSessionEnds(LocalPorts ports) {
    m_isSessionEnding = true;
    m_state->stopNotifying();
    return disable(ports);
}

Task<bool> SystemProxy::leave(LocalPorts ports) {
    m_isLeaving = true;
    const Task<> disabling = disable(ports);
    disabling.ignoreFailure();
    bool isDone = false;
    try {
        isDone = co_await waitAtMost(m_clock, disabling, std::chrono::seconds(5));
    } catch (const std::exception&) {
        // Its reason stands in the log.
    }
    m_isLeaving = isDone;
    co_return isDone;
}

Task<SystemProxyState> SystemProxy::observe() {
    co_await m_requests.add(afterOthers);  // what changes it comes first
    co_return co_await m_state->observe(); // it may never end, and holds up nobody
}

QStringList SystemProxy::takeLostEntries() {
    return m_state->takeLostEntries();
}

} // namespace vossik
