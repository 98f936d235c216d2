// Finds the addresses of servers: with the airport's own DNS servers when it names some, else with the
// system's.
#pragma once

#include "base/log_line.h"
#include "base/random.h"
#include "foundation/airport_config.h"

#include <QHostAddress>
#include <map>

namespace vossik {

class NameResolver {
public:
    using SystemLookup = std::function<Task<QList<QHostAddress>>(QString host)>;

    NameResolver(AirportConfig& airport, Clock& clock, RandomSource& random, LogLine log,
                 SystemLookup systemLookup = lookUpWithSystem, quint16 dnsPort = 53);

    // Empty when nothing is known. Never fails.
    Task<QStringList> resolve(QString host);
    // What is known or on its way may come from another network, or from one that lied until the user had
    // signed in there.
    void forget();

    static Task<QList<QHostAddress>> lookUpWithSystem(QString host);

private:
    struct Known {
        QString key;
        QStringList addresses;
        std::chrono::nanoseconds end;
    };

    Task<QStringList> lookUp(QStringList servers, QString host);
    Task<QStringList> askAll(QStringList servers, QString host);
    Task<QStringList> ask(QString server, QString host);
    QStringList combine(const QList<QStringList>& answers, const QString& host) const;
    void remember(const QString& key, const QStringList& addresses);
    void log(const QString& line) const { m_log(QStringLiteral("[NameResolver] ") + line); }

    AirportConfig& m_airport;
    Clock& m_clock;
    RandomSource& m_random;
    const LogLine m_log;
    const SystemLookup m_systemLookup;
    const quint16 m_dnsPort;
    std::vector<Known> m_known; // the oldest first
    std::map<QString, Task<QStringList>> m_running;
    int m_network = 0; // grows with each one
};

} // namespace vossik
