// How the state of the service's policies is put for the user.
#pragma once

#include "bundles/bundle_status.h"
#include "l10n/ui_text.h"

namespace vossik {

// How long the client has worked without the service.
enum class BundleBannerLevel { none, info, warning, error };

BundleBannerLevel bundleBannerLevel(const BundleRuntimeStatus& status);
UiText bannerText(const BundleRuntimeStatus& status);
// "59m"
QString formatAge(std::int64_t seconds);

} // namespace vossik
