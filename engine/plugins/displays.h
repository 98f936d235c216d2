// The screen that shows the client, and whether the user wants programs to be dark.
#pragma once

#include "base/async/notifier.h"
#include "engine/plugins/plugin.h"
#include <QSize>

namespace vossik {

class Displays : public Plugin {
public:
    // Of the screen that holds the window, in physical pixels.
    virtual QSize resolution() const = 0;

    Notifier<bool> prefersDarkTheme;
};

} // namespace vossik
