#include "base/succession.h"

#include <QString>
#include <windows.h>

namespace vossik {

// Of this session alone, and by the program's file name, wherever it lies.
static std::wstring signName() {
    wchar_t path[32768];
    const auto length = int(GetModuleFileNameW(nullptr, path, DWORD(std::size(path))));
    const QString program = QString::fromWCharArray(path, length).section(u'\\', -1).toLower();
    return L"Local\\Succession_" + program.toStdWString();
}

Succession::Succession()
    : m_sign(CreateEventW(nullptr, TRUE, FALSE, signName().c_str())) {}

Succession::~Succession() {
    if (m_sign)
        CloseHandle(m_sign);
}

bool Succession::isUnderWay() {
    const HANDLE sign = OpenEventW(SYNCHRONIZE, FALSE, signName().c_str());
    if (!sign)
        return GetLastError() == ERROR_ACCESS_DENIED;
    CloseHandle(sign);
    return true;
}

} // namespace vossik
