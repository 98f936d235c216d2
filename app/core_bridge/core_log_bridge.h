// Copies what the native core writes into its own log file to the client's log, while debug logging is on.
#pragma once

#include "base/async/clock.h"
#include "core_bridge/rust_ffi_bindings.h"

namespace vossik {

// What the bridge asks of the services around it.
class CoreLogBridgeHost {
public:
    virtual ~CoreLogBridgeHost() = default;
    virtual bool isDebugLoggingGranted() const = 0;
    virtual bool isCoreInitialized() const = 0;
    // Initialises the core, which also brings its file log to the present grant.
    virtual Task<bool> ensureCoreInitialized() = 0;
    // Each line before it is logged: some tell of trouble with the tunnel.
    virtual void onCoreLogLine(const QString& line) = 0;
};

class CoreLogBridge {
public:
    CoreLogBridge(RustFfiBindings& bindings, Clock& clock, CoreLogBridgeHost& host, LogLine log);

    void setCoreLogPath(QString path) { m_path = std::move(path); }

    // Where copying begins: after the last line that was copied, or with lines written from now on.
    enum class From { lastCopied, now };

    // Turns the core's file log on or off, and the copying with it. Never fails.
    Task<> syncCoreDebugLogging(bool isEnabled, From from = From::now);
    void startLogBridge(From from);
    void stopLogBridge();

private:
    void copyNewLines();
    void readNewLines();

    RustFfiBindings& m_bindings;
    Clock& m_clock;
    CoreLogBridgeHost& m_host;
    const LogLine m_log;
    QString m_path;
    Timer m_timer;
    qint64 m_offset = 0;
    QByteArray m_carry; // the start of a line whose end is not written yet
};

} // namespace vossik
