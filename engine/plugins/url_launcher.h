// Opens links in the program that the user has chosen for them.
#pragma once

#include "engine/plugins/plugin.h"
#include <QUrl>

namespace vossik {

class UrlLauncher : public Plugin {
public:
    virtual bool open(const QUrl& link) = 0;
};

} // namespace vossik
