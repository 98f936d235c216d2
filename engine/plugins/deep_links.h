// Links of the client's own scheme that the system hands to it, such as those that log in.
#pragma once

#include "base/async/notifier.h"
#include "engine/plugins/plugin.h"
#include <QString>
#include <string>
#include <vector>

namespace vossik {

class DeepLinks : public Plugin {
public:
    // The link that started the client, or an empty text.
    virtual QString launchLink() const = 0;

    // Links that arrive while the client runs. They come from outside and may hold anything.
    Stream<QString> links;
};

// The first argument that is such a link, or an empty text.
QString linkAmong(const std::vector<std::string>& arguments);

} // namespace vossik
