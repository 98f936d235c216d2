// Notices of the desktop, which the user sees although the window is hidden.
#pragma once

#include "engine/plugins/plugin.h"
#include <QString>

namespace vossik {

class LocalNotifications : public Plugin {
public:
    // The name under which notices appear.
    virtual void setUp(const QString& applicationName) = 0;
    // False when the desktop cannot show it.
    virtual bool notify(const QString& title, const QString& body) = 0;
};

} // namespace vossik
