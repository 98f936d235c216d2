// What the user reads when a connection cannot be made.
#pragma once

#include "l10n/ui_text.h"
#include "tunnel/connect_diagnosis.h"

namespace vossik {

// The reason and what helps, then the code that support asks for.
QString connectFailureMessage(const AppLocalizations& strings, const ConnectDiagnosis& diagnosis);
UiText connectFailureMessage(const QString& error);

// Why the service has stopped this client.
struct ServicePause {
    QString userMessage;
    QString reasonCode;
    bool needsCoreUpdate = false; // only a newer core can end it
    QString onlyNode;             // "<host>:<port>" when he may connect to any other
};
UiText killSwitchRefusalText(const ServicePause& pause);

// With a last line that holds the trace identifier of the failure.
UiText withTraceIdLine(const UiText& message, const QString& traceId);

} // namespace vossik
