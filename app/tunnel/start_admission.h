// Lets a connect begin only when nothing of the former connection is left.
#pragma once

#include "tunnel/connection_cleanup.h"

namespace vossik {

class StartAdmission {
public:
    StartAdmission(ConnectionControl& control, CoreRuntime& core, ConnectionCleanup& cleanup, LogLine log);

    // Whether a connect can begin at once.
    bool isClear() const { return look(m_core.lifecycleState()).isClear; }
    // Begins a clean-up where one is due and waits for it. When that takes too long, the state's last error
    // tells it.
    Task<bool> admit(TunnelMode requestedMode);

private:
    struct Finding {
        bool isClear = false;
        bool needsCleanup = false;
    };
    Finding look(std::optional<int> lifecycle) const;
    void log(const QString& line) const { m_log(QStringLiteral("[NativeCore] connect(): ") + line); }

    ConnectionControl& m_control;
    CoreRuntime& m_core;
    ConnectionCleanup& m_cleanup;
    const LogLine m_log;
};

} // namespace vossik
