// Talks to the native core's local daemon, which tells how much traffic runs through each outbound.
#pragma once

#include "base/async/clock.h"
#include "base/async/scoped_task.h"
#include "core_bridge/core_capabilities.h"
#include "foundation/failures.h"

#include <QNetworkAccessManager>

namespace vossik {

struct TrafficSnapshot {
    struct Bytes {
        std::int64_t uploaded = 0;
        std::int64_t downloaded = 0;
    };

    double snapshotAtUnix = 0; // seconds
    Bytes total;
    std::map<QString, Bytes> perTag;

    // Fails with a FormatError for anything but a JSON object.
    static TrafficSnapshot parse(QByteArrayView text);
};

class TrafficStream;

class CoredClient {
public:
    // Requests are signed with the secret in TOLVENAR_CORED_HMAC_SECRET, or not at all without one.
    CoredClient(RustFfiBindings& bindings, CoreCapabilities& capabilities, Clock& clock, LogLine log);

    bool isEmbeddedSupported();
    // Starts the daemon or takes up one that runs. Fails with a CoredFailure.
    void start();
    void stop();
    // Fails with a CoredFailure.
    Task<TrafficSnapshot> fetchSnapshot();

private:
    friend class TrafficStream;
    using Headers = QList<QPair<QByteArray, QByteArray>>;

    Headers signedHeaders(const QByteArray& path) const;
    void log(const QString& line) const { m_log(QStringLiteral("[CoredClient] ") + line); }

    RustFfiBindings& m_bindings;
    CoreCapabilities& m_capabilities;
    Clock& m_clock;
    const LogLine m_log;
    const QByteArray m_secret;
    bool m_isStarted = false;
    int m_port = -1;
    QNetworkAccessManager m_network;
};

// Snapshots as they come: pushed by the daemon, or fetched once a second when that fails. Dropping it ends
// it, also from inside its own calls.
class TrafficStream {
public:
    struct Observer {
        std::function<void(const TrafficSnapshot&)> snapshot;
        std::function<void(std::exception_ptr)> failed; // the last call
    };

    TrafficStream(CoredClient& client, Observer observer);
    TaskScope& taskScope() { return m_scope; }

private:
    // What came of one connection to the daemon; without trouble when it was closed in good order.
    struct Pushes {
        bool hasSnapshot = false;
        QString trouble;
    };
    ScopedTask run(CoredClient& client, Observer observer);
    ScopedTaskOf<Pushes> receive(CoredClient& client, Observer observer);
    ScopedTask poll(CoredClient& client, Observer observer);

    TaskScope m_scope;
};

} // namespace vossik
