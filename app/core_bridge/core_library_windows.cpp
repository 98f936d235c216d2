#include "core_bridge/core_library.h"

#include <QDir>
#include <windows.h>

namespace vossik {

namespace {

const wchar_t* wide(const QString& text) {
    return reinterpret_cast<const wchar_t*>(text.utf16());
}

} // namespace

CoreLibrary::CoreLibrary(const QString& path)
    // What the library itself needs may lie beside it, but never in the working folder.
    : m_handle(LoadLibraryExW(wide(QDir::toNativeSeparators(path)), nullptr,
                              LOAD_LIBRARY_SEARCH_DLL_LOAD_DIR | LOAD_LIBRARY_SEARCH_DEFAULT_DIRS)) {
    if (!m_handle)
        throw SystemError(qt_error_string(int(GetLastError())));
}

void* CoreLibrary::address(const char* name) const {
    return reinterpret_cast<void*>(GetProcAddress(static_cast<HMODULE>(m_handle), name));
}

std::shared_ptr<void> holdUnchanged(const QString& path) {
    const HANDLE file = CreateFileW(wide(QDir::toNativeSeparators(path)), GENERIC_READ, FILE_SHARE_READ,
                                    nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr);
    if (file == INVALID_HANDLE_VALUE)
        throw SystemError(qt_error_string(int(GetLastError())));
    return {file, CloseHandle};
}

QStringList systemLibraryFolders() {
    // Not PATH, into whose folders other programs and users may write.
    wchar_t folder[MAX_PATH];
    const UINT length = GetSystemDirectoryW(folder, MAX_PATH);
    return {length < MAX_PATH ? QString::fromWCharArray(folder, int(length)) : QString()};
}

} // namespace vossik
