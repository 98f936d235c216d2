// Each file of this folder adds the pages of one subject. A new one gets a line here and one in `allPages`.
#pragma once

#include "shell/shell_pages.h"
#include "shell/shell_work.h"
#include "shell/update_offers.h"

namespace vossik {

// What pages are made of.
struct PageSources {
    ClientServices& services;
    ShellWork& work;
    AuthGate& gate;
    UpdateOffers& updates;
};

void addAccountPages(ShellPages& pages, PageSources sources);
void addHomePages(ShellPages& pages, PageSources sources);
void addRulePages(ShellPages& pages, PageSources sources);
void addSettingsPages(ShellPages& pages, PageSources sources);
void addShopPages(ShellPages& pages, PageSources sources);
void addSupportPages(ShellPages& pages, PageSources sources);

ShellPages allPages(PageSources sources);

} // namespace vossik
