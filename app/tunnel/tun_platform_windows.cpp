#include "base/succession.h"
#include "tunnel/tun_platform.h"

#include <QDir>
#include <windows.h>

#include <shellapi.h>
#include <shlobj.h>

namespace vossik {

namespace {

const wchar_t* wide(const QString& text) {
    return reinterpret_cast<const wchar_t*>(text.utf16());
}

struct CloseService {
    using pointer = SC_HANDLE;
    void operator()(SC_HANDLE handle) const { CloseServiceHandle(handle); }
};
using ServiceHandle = std::unique_ptr<SC_HANDLE, CloseService>;

class WindowsTunPlatform final : public TunPlatform {
public:
    bool isArm64Host() override {
        // Older versions of Windows lack it, and there are none of them for this processor.
        const auto isWow64Process2 = reinterpret_cast<BOOL(WINAPI*)(HANDLE, USHORT*, USHORT*)>(
            reinterpret_cast<void*>(GetProcAddress(GetModuleHandleW(L"kernel32.dll"), "IsWow64Process2")));
        USHORT process = 0;
        USHORT machine = 0;
        return isWow64Process2 && isWow64Process2(GetCurrentProcess(), &process, &machine) &&
               machine == 0xAA64;
    }

    bool isAdministrator() override { return IsUserAnAdmin(); }

    bool isWintunServiceRegistered() override {
        const ServiceHandle manager(OpenSCManagerW(nullptr, nullptr, SC_MANAGER_CONNECT));
        return manager && ServiceHandle(OpenServiceW(manager.get(), L"Wintun", SERVICE_QUERY_STATUS));
    }

    ElevatedRestartOutcome startElevated(const QString& program, const QString& arguments) override {
        m_succession.emplace();
        const bool hasCom = SUCCEEDED(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED));
        const QString path = QDir::toNativeSeparators(program);
        const auto result = reinterpret_cast<INT_PTR>(
            ShellExecuteW(nullptr, L"runas", wide(path), wide(arguments), L"", SW_SHOWNORMAL));
        if (hasCom)
            CoUninitialize();
        if (result > 32)
            return ElevatedRestartOutcome::spawned;
        return result == SE_ERR_ACCESSDENIED ? ElevatedRestartOutcome::cancelled
                                             : ElevatedRestartOutcome::failed;
    }
    void stay() override { m_succession.reset(); }

private:
    std::optional<Succession> m_succession;
};

} // namespace

TunPlatform& systemTunPlatform() {
    static WindowsTunPlatform platform;
    return platform;
}

} // namespace vossik
