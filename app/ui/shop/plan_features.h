// What a plan offers, as the lines of its card.
#pragma once

#include "commerce/plan_record.h"
#include "l10n/app_localizations.h"

namespace vossik {

// The lines in a plan's description, which is JSON, HTML or plain text.
QStringList parsePlanContent(const std::optional<QString>& content);
// These, and the limits that the service tells apart from them.
QStringList planFeatures(const PlanRecord& plan, const AppLocalizations& strings);

} // namespace vossik
