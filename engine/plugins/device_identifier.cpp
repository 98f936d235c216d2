/*
 * Publishes a plugin that asks the system for the machine's id on each call and keeps nothing; no
 * id gives an empty text.
 */
#include "engine/plugins/device_identifier.h"

#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include <QSysInfo>

namespace vossik {

namespace {

class SystemDeviceIdentifier final : public DeviceIdentifier {
public:
    QString machineIdentifier() const override { return QString::fromLatin1(QSysInfo::machineUniqueId()); }
};

} // namespace

void registerDeviceIdentifier(Registrar& registrar) {
    registrar.publish(std::make_unique<SystemDeviceIdentifier>());
}

} // namespace vossik
