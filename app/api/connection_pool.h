// Keeps the connections to servers open between requests, and lends each to one request at a time.
#pragma once

#include "api/http_connection.h"
#include "api/request_deadline.h"
#include "base/log_line.h"

#include <QUrl>
#include <deque>

namespace vossik {

// "https://api.example:443": requests with the same one can share their connections.
QString serverOf(const QUrl& url);
quint16 portOf(const QUrl& url);
quint16 usualPortOf(const QUrl& url); // of its scheme

// At most four connections to one server; who comes fifth waits for the next that is free.
class ConnectionPool {
    struct Loan;

public:
    // Opens a connection to the server of the URL, or fails before the deadline is long past.
    using Connect = std::function<Task<std::shared_ptr<HttpConnection>>(QUrl url, RequestDeadline deadline)>;

    // A connection that is lent. Unless it is given back for reuse it is closed, at the latest after a
    // minute.
    class Lease {
    public:
        Lease(Lease&&) noexcept = default;
        Lease& operator=(Lease&&) = delete;
        ~Lease();

        HttpConnection& connection() const;
        // For reuse within this time, or half a minute when that is shorter.
        void release(std::chrono::seconds longestIdle);

    private:
        friend class ConnectionPool;
        explicit Lease(std::shared_ptr<Loan> loan)
            : m_loan(std::move(loan)) {}

        std::shared_ptr<Loan> m_loan;
    };

    ConnectionPool(Connect connect, Clock& clock, LogLine log);
    ~ConnectionPool();

    // Fails with a TimeoutError, or with what `connect` fails with.
    Task<Lease> checkout(QUrl url, RequestDeadline deadline);
    // Whether a request is under way.
    bool isLending() const;
    // Closes those that wait for a next request, to this server or, after a change of the network, to any.
    void closeIdle(const QUrl& url) { closeIdle(serverOf(url)); }
    void closeIdle();

private:
    struct Waiter {
        QUrl url;
        RequestDeadline deadline;
        Completer<Lease> lease;
        bool isGone = false;
    };
    struct Idle {
        std::shared_ptr<HttpConnection> connection;
        std::chrono::nanoseconds end;
    };
    struct Server {
        std::deque<Idle> idle; // the oldest first
        std::deque<std::shared_ptr<Waiter>> waiting;
        int openConnections = 0; // lent, idle and those that are being opened
    };

    void closeIdle(const QString& server);
    void serve(const QString& server);
    Task<> openFor(QString server, std::shared_ptr<Waiter> waiter);
    Lease lend(const QString& server, std::shared_ptr<HttpConnection> connection);
    void end(Loan& loan, std::chrono::seconds longestIdle);
    void log(const QString& line) const { m_log(QStringLiteral("[ConnectionPool] ") + line); }

    const Connect m_connect;
    Clock& m_clock;
    const LogLine m_log;
    std::map<QString, Server> m_servers;
};

} // namespace vossik
