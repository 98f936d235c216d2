// Which root certificates the client trusts when it opens a TLS connection.
#pragma once

#include "base/async/task.h"
#include "base/log_line.h"
#include "foundation/product_settings.h"

#include <QSslConfiguration>
#include <optional>

namespace vossik {

// Those of the system; on Windows also what Windows Update would add to them.
class SecureSocketContextProvider {
public:
    explicit SecureSocketContextProvider(LogLine log);
#ifdef VOSSIK_DEVELOPMENT
    // Trusts one more, given as PEM, so that a service on this machine can be reached.
    SecureSocketContextProvider(LogLine log, QByteArray additionalRoot);
#endif

    // Read on a worker the first time.
    Task<QSslConfiguration> securityContext();

private:
    Task<QSslConfiguration> load();

    const LogLine m_log;
    std::optional<Task<QSslConfiguration>> m_configuration;
};

} // namespace vossik
