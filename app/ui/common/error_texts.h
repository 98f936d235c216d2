// Short localized texts for failures, chosen by what the failure's own text says.
#pragma once

#include "foundation/breadcrumbs.h"
#include "l10n/app_localizations.h"

#include <exception>
#include <optional>

namespace vossik {

// None for a failure that does not look like one of the network or of the service's answer.
std::optional<QString> knownNetworkError(const std::exception_ptr& error, const AppLocalizations& strings);
QString networkErrorMessage(const std::exception_ptr& error, const AppLocalizations& strings);
// The same, but tells first when the user has to sign in again.
QString sessionAwareErrorMessage(const std::exception_ptr& error, const AppLocalizations& strings);

// Without the core, which a virus scanner may have taken away, nothing that the service answers can be
// checked.
bool isOfMissingCore(QStringView message);

// The first `units` UTF-16 units and "…", or the text when it is not longer.
QString ellipsize(const QString& text, qsizetype units);
QString shortErrorText(const std::exception_ptr& error);

// For failures of the network that nobody has to see.
void recordNetworkEvent(Breadcrumbs& diagnostics, const QString& text);

// Whether a failure nobody handled only tells that the network was away for a moment.
bool isTransientNetworkError(const std::exception_ptr& error);

} // namespace vossik
