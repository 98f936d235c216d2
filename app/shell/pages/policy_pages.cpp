/*
 * Registers the sub page that shows the policies delivered by the service and how they stand.
 * `make` runs when the page is wanted and takes its first status from the runtime at that moment.
 */
#include "shell/pages/subjects.h"
#include "ui/settings/bundle_status_panel.h"

namespace vossik {

void addPolicyPages(ShellPages& pages, PageSources sources) {
    pages[ShellSubPage::bundleRuntimeDetails] = {
        .name = "BundleRuntimeDetails",
        .title = {u"订阅运行时详情", u"Bundle Runtime Details"},
        .make = [sources](Navigation&) {
            PolicyServices& policies = sources.services.policies;
            return new BundleStatusPanel(
                {.status = policies.runtime.status(),
                 .refresh =
                     [&policies] {
                         // Shows the state already known first, then starts a fetch that nobody
                         // waits for.
                         policies.runtime.refreshStatus();
                         policies.fetcher.tickNow().detach();
                     },
                 .payloadKinds = policies.fetcher.supportedPayloadKinds().value_or(QStringList()),
                 .clock = sources.services.clock});
        }};
}

} // namespace vossik
