#include "engine/plugins/url_launcher.h"

#include "base/command_runner.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include <QDesktopServices>
#ifdef _WIN32
#include <windows.h>
// These need windows.h before them.
#include <exdisp.h>
#include <shldisp.h>
#include <shlguid.h>
#include <shlobj.h>
#include <wrl/client.h>
#endif

namespace vossik {

#ifdef _WIN32
// Has Windows Explorer open the link, with the rights of the user. What an administrator's program opens
// itself gets the rights of an administrator.
static bool openByExplorer(const QUrl& link) {
    using Microsoft::WRL::ComPtr;
    ComPtr<IShellWindows> windows;
    ComPtr<IDispatch> desktop, folder, application;
    ComPtr<IServiceProvider> services;
    ComPtr<IShellBrowser> browser;
    ComPtr<IShellView> view;
    ComPtr<IShellFolderViewDual> folderView;
    ComPtr<IShellDispatch2> shell;
    VARIANT place{}, none{};
    place.vt = VT_I4;
    place.lVal = CSIDL_DESKTOP;
    long window = 0;
    if (FAILED(CoCreateInstance(CLSID_ShellWindows, nullptr, CLSCTX_LOCAL_SERVER, IID_PPV_ARGS(&windows))) ||
        windows->FindWindowSW(&place, &none, SWC_DESKTOP, &window, SWFO_NEEDDISPATCH, &desktop) != S_OK ||
        FAILED(desktop.As(&services)) ||
        FAILED(services->QueryService(SID_STopLevelBrowser, IID_PPV_ARGS(&browser))) ||
        FAILED(browser->QueryActiveShellView(&view)) ||
        FAILED(view->GetItemObject(SVGIO_BACKGROUND, IID_PPV_ARGS(&folder))) ||
        FAILED(folder.As(&folderView)) || FAILED(folderView->get_Application(&application)) ||
        FAILED(application.As(&shell)))
        return false;
    AllowSetForegroundWindow(ASFW_ANY); // else the browser stays behind our window
    const BSTR address =
        SysAllocString(reinterpret_cast<const wchar_t*>(QString::fromLatin1(link.toEncoded()).utf16()));
    const bool isOpened = SUCCEEDED(shell->ShellExecute(address, none, none, none, none));
    SysFreeString(address);
    return isOpened;
}
#endif

namespace {

class SystemUrlLauncher final : public UrlLauncher {
public:
    bool open(const QUrl& link) override {
#ifdef _WIN32
        if (IsUserAnAdmin())
            return openByExplorer(link);
#endif
        // The system gives the program that it starts our whole environment.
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
