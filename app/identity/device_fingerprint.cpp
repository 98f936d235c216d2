#include "identity/device_fingerprint.h"

#include "base/error.h"
#include "foundation/crypto.h"
#include "foundation/windows_version.h"

#include <QLocale>
#include <QRegularExpression>
#include <QTimeZone>
#include <algorithm>

namespace vossik {

DeviceFingerprint::DeviceFingerprint(std::function<Task<MachineFacts>()> readMachine, Platform platform,
                                     LogLine log)
    : m_readMachine(std::move(readMachine))
    , m_platform(std::move(platform))
    , m_log(std::move(log)) {}

Task<InstallationIdentifier::MachineIds> DeviceFingerprint::machineIds() {
    co_return InstallationIdentifier::MachineIds{(co_await machine()).firmwareUuid, machineIdHash()};
}

Task<QString> DeviceFingerprint::getDeviceName() {
    static const QRegularExpression windows(QStringLiteral("Windows\\s+\\d+"));
    QString name;
    try {
        const QString product = (co_await systemName()).product;
        const QString host = (co_await machine()).hostName;
        const QRegularExpressionMatch match = windows.match(product);
        QStringList parts = {match.hasMatch() ? match.captured() : product,
                             host == u"localhost" ? QString() : host};
        parts.removeAll(QString());
        name = parts.join(u' ');
    } catch (const std::exception&) {
        m_log(QStringLiteral("[DeviceManager] Failed to get device name: ") +
              errorText(std::current_exception()));
    }
    co_return name.isEmpty() ? QStringLiteral("Windows PC") : name;
}

Task<Json> DeviceFingerprint::fingerprintMembers() {
    const SystemName system = co_await systemName();
    Json members = Json::object();
    const auto put = [&members](const char* name, const QString& text) {
        if (!text.isEmpty())
            members[name] = text;
    };
    put("device_hardware_id", machineIdHash());
    put("device_os_version",
        system.build.isEmpty() ? system.product : system.product + QStringLiteral(" Build ") + system.build);
    members["device_timezone"] = QTimeZone::systemTimeZone().abbreviation(QDateTime::currentDateTime());
    const QLocale locale = QLocale::system();
    members["device_language"] =
        locale.language() == QLocale::C ? QStringLiteral("en") : locale.name().section(u'_', 0, 0);
    const QSize screen = ask(m_platform.screenResolution, "screen resolution").value_or(QSize());
    if (!screen.isEmpty())
        put("screen_resolution", QStringLiteral("%1x%2").arg(screen.width()).arg(screen.height()));
    members["is_emulator"] = false;
    members["is_rooted"] = false;
    co_return members;
}

Json DeviceFingerprint::networkMembers() const {
    const auto kinds = ask(m_platform.networkKinds, "network type");
    if (!kinds)
        return Json::object();
    const auto has = [&kinds](NetworkKind kind) { return std::ranges::find(*kinds, kind) != kinds->end(); };
    const char* type = "unknown";
    if (kinds->empty() || has(NetworkKind::none))
        type = "none";
    else if (has(NetworkKind::vpn))
        type = "vpn";
    else if (has(NetworkKind::wifi))
        type = "wifi";
    else if (has(NetworkKind::mobile))
        type = "cellular";
    else if (has(NetworkKind::ethernet))
        type = "ethernet";
    return {{"network_type", type}};
}

Task<MachineFacts> DeviceFingerprint::machine() {
    if (!m_machine)
        m_machine = m_readMachine();
    return *m_machine;
}

Task<DeviceFingerprint::SystemName> DeviceFingerprint::systemName() {
    static const QRegularExpression windows(QStringLiteral("^\"([^\"]*)\".*\\(Build (\\d+)\\)$"));
    const QString text = (co_await machine()).operatingSystemVersion;
    const QRegularExpressionMatch match = windows.match(text);
    if (!match.hasMatch())
        co_return SystemName{text, {}};
    // Windows 11 still calls itself "Windows 10" there.
    static const QRegularExpression number(QStringLiteral("Windows [\\d.]+"));
    co_return SystemName{match.captured(1).replace(number, windowsVersionOf(text).name()), match.captured(2)};
}

QString DeviceFingerprint::machineIdHash() const {
    const QString identifier = ask(m_platform.machineIdentifier, "hardware ID").value_or(QString());
    return identifier.isEmpty() ? QString() : CryptoService::sha256Text(identifier.toUtf8());
}

template <class F>
std::optional<std::invoke_result_t<F>> DeviceFingerprint::ask(const F& function, const char* what) const {
    try {
        return function();
    } catch (const std::exception&) {
        m_log(QStringLiteral("[DeviceFingerprint] Failed to get %1: %2")
                  .arg(QLatin1StringView(what), errorText(std::current_exception())));
        return std::nullopt;
    }
}

} // namespace vossik
