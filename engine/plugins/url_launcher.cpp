#include "engine/plugins/url_launcher.h"

#include "base/command_runner.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include <QDesktopServices>

namespace vossik {

namespace {

class SystemUrlLauncher final : public UrlLauncher {
public:
    // The system gives the program that it starts our whole environment.
    bool open(const QUrl& link) override {
        const QByteArray secret = qgetenv(coreSecretVariable);
        qunsetenv(coreSecretVariable);
        const bool isOpened = QDesktopServices::openUrl(link);
        if (!secret.isNull())
            qputenv(coreSecretVariable, secret);
        return isOpened;
    }
};

} // namespace

void registerUrlLauncher(Registrar& registrar) {
    registrar.publish(std::make_unique<SystemUrlLauncher>());
}

} // namespace vossik
