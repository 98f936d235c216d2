// The connection as the screens show it.
#pragma once

#include "base/enumeration.h"
#include "l10n/ui_text.h"
#include "tunnel/connect_diagnosis.h"

#include <chrono>

namespace vossik {

// Why the client was last without a connection that it should have had; support asks for it.
struct LastConnectFailure {
    ConnectDiagnosis diagnosis;
    QString detail; // fit to be sent
    QString node;
    std::chrono::system_clock::time_point time;
};

VOSSIK_ENUMERATION(ShellConnectionState, disconnected, connecting, connected, disconnecting, error);

struct ShownConnection {
    ShellConnectionState status = ShellConnectionState::disconnected;
    UiText text = &AppLocalizations::statusDisconnected; // the line below the status
    // The user can neither connect nor disconnect now.
    bool isBusy = false;
    // Why the last attempt failed; none from the next one on.
    std::optional<ConnectDiagnosis> failure;
    QString failureTraceId;
    std::optional<std::chrono::system_clock::time_point> connectedSince;
};

} // namespace vossik
