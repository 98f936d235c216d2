/*
 * Builds the shell's whole table of pages by letting the function for each subject add its own
 * entries.
 */
#include "shell/pages/subjects.h"

namespace vossik {

ShellPages allPages(PageSources sources) {
    ShellPages pages;
    addAccountPages(pages, sources);
    addHomePages(pages, sources);
    addRulePages(pages, sources);
    addSettingsPages(pages, sources);
    addShopPages(pages, sources);
    addSupportPages(pages, sources);
    return pages;
}

} // namespace vossik
