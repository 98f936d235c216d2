#include "engine/engine.h"
#include "engine/plugins/deep_links.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include "engine/system.h"
#include <QCoreApplication>
#include <QDir>
#include <QSettings>

namespace vossik {

static constexpr ULONG_PTR linkMessage = 0x4B4E494C; // "LINK"
static constexpr DWORD longestLink = 16 * 1024;

void handOverLink(HWND runningInstance, const std::vector<std::string>& arguments) {
    const QByteArray link = linkAmong(arguments).toUtf8();
    if (link.isEmpty())
        return;
    constexpr UINT patienceMs = 30'000; // it has answered before, so it is only busy
    COPYDATASTRUCT data{linkMessage, DWORD(link.size()), const_cast<char*>(link.data())};
    DWORD_PTR answer = 0;
    SendMessageTimeoutW(runningInstance, WM_COPYDATA, 0, reinterpret_cast<LPARAM>(&data), SMTO_NORMAL,
                        patienceMs, &answer);
}

namespace {

class WindowsDeepLinks final : public DeepLinks {
public:
    explicit WindowsDeepLinks(Registrar& registrar)
        : m_launchLink(linkAmong(registrar.engine().project().entryArguments)) {
        registerScheme();
        // Otherwise a client with administrator's rights would get no link from a start without them.
        ChangeWindowMessageFilter(WM_COPYDATA, MSGFLT_ADD);
        registrar.setTopLevelWindowDelegate([this](HWND, UINT message, WPARAM, LPARAM lparam) {
            return message == WM_COPYDATA ? takeLink(*reinterpret_cast<const COPYDATASTRUCT*>(lparam))
                                          : std::nullopt;
        });
    }

    QString launchLink() const override { return m_launchLink; }

private:
    static void registerScheme() {
        QSettings scheme(QStringLiteral("HKEY_CURRENT_USER\\Software\\Classes\\tolvenarx"),
                         QSettings::NativeFormat);
        scheme.setValue(QStringLiteral("."), QStringLiteral("URL:tolvenarx"));
        scheme.setValue(QStringLiteral("URL Protocol"), QString());
        const QString program = QDir::toNativeSeparators(QCoreApplication::applicationFilePath());
        scheme.setValue(QStringLiteral("shell/open/command/."),
                        QStringLiteral("\"%1\" \"%2\"").arg(program, QStringLiteral("%1")));
    }

    std::optional<LRESULT> takeLink(const COPYDATASTRUCT& data) {
        if (data.dwData != linkMessage || data.cbData > longestLink)
            return std::nullopt;
        const QString link = linkAmong({std::string(static_cast<const char*>(data.lpData), data.cbData)});
        if (link.isEmpty())
            return std::nullopt;
        QMetaObject::invokeMethod(&m_deliveries, [this, link] { links.emit(link); }, Qt::QueuedConnection);
        return TRUE;
    }

    QString m_launchLink;
    QObject m_deliveries;
};

} // namespace

void registerDeepLinks(Registrar& registrar) {
    registrar.publish(std::make_unique<WindowsDeepLinks>(registrar));
}

} // namespace vossik
