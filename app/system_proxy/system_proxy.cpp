#include "system_proxy/system_proxy.h"

#include "system_proxy/desktop_proxy_state.h"

namespace vossik {

SystemProxy::SystemProxy(Services services)
    : m_log(services.log)
    , m_state(std::make_unique<DesktopProxyState>(services)) {}

SystemProxy::~SystemProxy() = default;

template <class T>
Task<T> SystemProxy::queue(std::function<Task<T>()> step) {
    struct Counted {
        explicit Counted(int& count)
            : m_count(++count) {}
        ~Counted() { --m_count; }
        int& m_count;
    };
    const Counted counted(m_pendingRequests);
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

Task<SystemProxyState> SystemProxy::observe() {
    return m_state->observe();
}

} // namespace vossik
