#include "engine/engine.h"
#include "engine/plugins/deep_links.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"

namespace vossik {

namespace {

class LinuxDeepLinks final : public DeepLinks {
public:
    explicit LinuxDeepLinks(const std::vector<std::string>& arguments)
        : m_launchLink(linkAmong(arguments)) {}

    QString launchLink() const override { return m_launchLink; }

private:
    QString m_launchLink;
};

} // namespace

void registerDeepLinks(Registrar& registrar) {
    registrar.publish(std::make_unique<LinuxDeepLinks>(registrar.engine().project().entryArguments));
}

} // namespace vossik
