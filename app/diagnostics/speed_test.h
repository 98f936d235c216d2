// How fast this computer downloads now, through the connection when there is one.
#pragma once

#include "base/async/clock.h"
#include "base/async/scoped_task.h"
#include "base/enumeration.h"

#include <QSslConfiguration>
#include <QUrl>

namespace vossik {

VOSSIK_ENUMERATION(SpeedTestMode, quick, standard, accurate);

struct SpeedTestResult {
    QString host; // that served the test
    qint64 bytes = 0;
    double seconds = 0;

    double mbps() const { return double(bytes) * 8 / seconds / 1'000'000; }
};

// Ends its download with itself.
class SpeedTest {
public:
    struct Services {
        Clock& clock;
        std::function<Task<QSslConfiguration>()> tls;
        // Servers that serve a large file. The first is asked for as many bytes as the mode needs.
        QList<QUrl> origins;
        // Where the connection takes HTTP; none while there is no connection.
        std::function<std::optional<quint16>()> proxyPort;
    };
    // What goes wrong with a source, in the user's words.
    struct Texts {
        std::function<QString(int status)> refused;
        QString noData;
    };
    explicit SpeedTest(Services services);

    // The first source that works. Fails with an Error that says what was wrong with each of them.
    ScopedTaskOf<SpeedTestResult> run(SpeedTestMode mode, Texts texts);

    TaskScope& taskScope() { return m_scope; }

private:
    struct Limits;
    ScopedTaskOf<SpeedTestResult> download(QUrl source, Limits limits, Texts texts);

    const Services m_services;
    TaskScope m_scope;
};

} // namespace vossik
