// The pages of the client for somebody who is signed in, and how the navigation calls them.
#pragma once

#include "ui/common/icons.h"
#include "ui/common/navigation.h"
#include "ui/common/ui_text.h"

#include <map>

namespace vossik {

// What has no page here is not offered anywhere.
struct ShellPages {
    using Make = std::function<QWidget*(Navigation&)>;
    struct SubPage {
        UiText title;
        Make make;
    };

    std::map<ShellTab, Make> tabs;            // made when they are first opened, kept from then on
    std::map<ShellSubPage, SubPage> subPages; // made anew each time

    bool has(ShellTab tab) const { return tabs.contains(tab); }
    bool has(ShellSubPage page) const { return subPages.contains(page); }
};

struct ShellTabLook {
    ShellTab tab;
    const char* key;  // ends the object names of all that belongs to the tab
    const char* name; // for those who read what the user did
    UiText title;
    Icon icon;
};
// In the order in which they are offered.
const QList<ShellTabLook>& shellTabLooks();

} // namespace vossik
