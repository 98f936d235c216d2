#include "api/connection_pool.h"

#include "base/async/flow.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr int mostConnections = 4;
constexpr std::chrono::seconds mostIdle = 30s;
constexpr auto longestLoan = 60s;

} // namespace

struct ConnectionPool::Loan {
    ConnectionPool& pool;
    QString server;
    std::shared_ptr<HttpConnection> connection;
    Timer end;
    bool hasEnded = false;
};

ConnectionPool::Lease::~Lease() {
    if (m_loan)
        m_loan->pool.end(*m_loan, 0s);
}

HttpConnection& ConnectionPool::Lease::connection() const {
    return *m_loan->connection;
}

void ConnectionPool::Lease::release(std::chrono::seconds longestIdle) {
    m_loan->pool.end(*m_loan, std::min(longestIdle, mostIdle));
}

ConnectionPool::ConnectionPool(Connect connect, Clock& clock, LogLine log)
    : m_connect(std::move(connect))
    , m_clock(clock)
    , m_log(std::move(log)) {}

ConnectionPool::~ConnectionPool() = default;

Task<ConnectionPool::Lease> ConnectionPool::checkout(QUrl url, RequestDeadline deadline) {
    const QString server = serverOf(url);
    const auto waiter = std::make_shared<Waiter>(Waiter{url, deadline, {}});
    Task<Lease> lease = waiter->lease.task();
    if (!deadline.hasPassed()) {
        m_servers[server].waiting.push_back(waiter);
        serve(server);
        if (co_await LimitedAwaiter(m_clock, lease, deadline.leftForTimer()))
            co_return co_await std::move(lease);
    }
    waiter->isGone = true;
    std::erase(m_servers[server].waiting, waiter);
    throw TimeoutError(QStringLiteral("Connection checkout deadline expired"));
}

bool ConnectionPool::isLending() const {
    return std::ranges::any_of(m_servers, [](const auto& known) {
        return known.second.openConnections > int(known.second.idle.size());
    });
}

void ConnectionPool::closeIdle() {
    for (const auto& [name, server] : m_servers)
        closeIdle(name);
}

void ConnectionPool::closeIdle(const QString& name) {
    Server& server = m_servers[name];
    server.openConnections -= static_cast<int>(server.idle.size());
    server.idle.clear();
    serve(name);
}

// Gives waiting requests what there is for them.
void ConnectionPool::serve(const QString& name) {
    Server& server = m_servers[name];
    while (!server.waiting.empty()) {
        if (!server.idle.empty()) {
            const Idle idle = server.idle.front();
            server.idle.pop_front();
            if (m_clock.steady() > idle.end || !idle.connection->isReusable()) {
                --server.openConnections;
                continue;
            }
            const std::shared_ptr<Waiter> waiter = server.waiting.front();
            server.waiting.pop_front();
            waiter->lease.complete(lend(name, idle.connection));
        } else if (server.openConnections < mostConnections) {
            const std::shared_ptr<Waiter> waiter = server.waiting.front();
            server.waiting.pop_front();
            ++server.openConnections;
            openFor(name, waiter).detach();
        } else {
            return;
        }
    }
}

Task<> ConnectionPool::openFor(QString server, std::shared_ptr<Waiter> waiter) {
    try {
        std::shared_ptr<HttpConnection> connection = co_await m_connect(waiter->url, waiter->deadline);
        if (!waiter->isGone) {
            waiter->lease.complete(lend(server, std::move(connection)));
            co_return;
        }
    } catch (...) {
        if (!waiter->isGone)
            waiter->lease.fail(std::current_exception());
    }
    --m_servers[server].openConnections;
    serve(server);
}

ConnectionPool::Lease ConnectionPool::lend(const QString& server,
                                           std::shared_ptr<HttpConnection> connection) {
    const auto loan = std::make_shared<Loan>(Loan{*this, server, std::move(connection)});
    loan->end = m_clock.after(longestLoan, [this, loan = std::weak_ptr(loan)] {
        const std::shared_ptr<Loan> late = loan.lock();
        if (!late || late->hasEnded)
            return;
        log(QStringLiteral(
                "orphaned lease auto-evicted for %1 (consumer never called release/evictAfterError "
                "within 60s)")
                .arg(late->server));
        late->connection->fail(
            std::make_exception_ptr(TimeoutError(QStringLiteral("Connection was held too long"))));
        end(*late, 0s);
    });
    return Lease(loan);
}

// The first end of a loan counts.
void ConnectionPool::end(Loan& loan, std::chrono::seconds longestIdle) {
    if (loan.hasEnded)
        return;
    loan.hasEnded = true;
    loan.end.cancel();
    loan.connection->rest();
    Server& server = m_servers[loan.server];
    if (longestIdle > 0s && loan.connection->isReusable())
        server.idle.push_back({loan.connection, m_clock.steady() + longestIdle});
    else
        --server.openConnections;
    serve(loan.server);
}

QString serverOf(const QUrl& url) {
    return QStringLiteral("%1://%2:%3").arg(url.scheme(), url.host()).arg(portOf(url));
}

quint16 portOf(const QUrl& url) {
    return quint16(url.port(usualPortOf(url)));
}

quint16 usualPortOf(const QUrl& url) {
    return url.scheme() == u"https" ? 443 : 80;
}

} // namespace vossik
