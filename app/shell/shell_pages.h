// The pages of the client for somebody who is signed in, and how the navigation offers them.
#pragma once

#include "ui/common/icons.h"
#include "ui/common/navigation.h"
#include "ui/common/ui_text.h"

#include <map>
#include <variant>

namespace vossik {

struct ShellPage {
    enum class Offer {
        byPages, // only other pages lead to it
        asTab,
        asButton, // in the header of a wide window
    };

    const char* name = ""; // for those who read what the user did
    UiText title;
    // A tab is made when it is first opened and kept from then on, a sub-page anew each time.
    std::function<QWidget*(Navigation&)> make;
    Offer offer = Offer::byPages;
    const char* key = ""; // ends the object names of all that belongs to a tab or button
    Icon icon = Icon::none;
    // Of a sub-page; asked again whenever the airport's configuration changes.
    std::function<bool()> isOffered = [] { return true; };
};

// In the order in which the navigation offers them. What is not here is not offered anywhere.
using PagePlace = std::variant<ShellSubPage, ShellTab>;
using ShellPages = std::map<PagePlace, ShellPage>;

} // namespace vossik
