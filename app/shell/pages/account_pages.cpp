#include "shell/pages/subjects.h"
#include "shell/plain_screens.h"

namespace vossik {

void addAccountPages(ShellPages& pages, PageSources sources) {
    pages[ShellTab::profile] = {
        .name = "Profile",
        .title = &AppLocalizations::profile,
        .make = [sources](Navigation&) { return makeAccountScreen(sources.services, sources.gate); },
        .offer = ShellPage::Offer::asTab,
        .key = "profile",
        .icon = Icon::user};
}

} // namespace vossik
