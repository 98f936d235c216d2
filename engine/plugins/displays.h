// The screen that shows the client, and how the user wants things shown.
#pragma once

#include "base/async/notifier.h"
#include "engine/plugins/plugin.h"
#include <QSize>

namespace vossik {

struct DisplayPreferences {
    bool darkTheme = false;
    bool reducedMotion = false;
    bool operator==(const DisplayPreferences&) const = default;
};

class Displays : public Plugin {
public:
    // Of the screen that holds the window, in physical pixels.
    virtual QSize resolution() const = 0;

    Notifier<DisplayPreferences> preferences;
};

} // namespace vossik
