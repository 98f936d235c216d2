#include "engine/plugins/url_launcher.h"

#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include <QDesktopServices>

namespace vossik {

namespace {

class SystemUrlLauncher final : public UrlLauncher {
public:
    bool open(const QUrl& link) override { return QDesktopServices::openUrl(link); }
};

} // namespace

void registerUrlLauncher(Registrar& registrar) {
    registrar.publish(std::make_unique<SystemUrlLauncher>());
}

} // namespace vossik
