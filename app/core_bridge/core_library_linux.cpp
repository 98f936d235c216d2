/*
 * Opens the library with dlopen and finds functions with dlsym; holdUnchanged takes no lock here,
 * and its null result is no failure.
 */
#include "core_bridge/core_library.h"

#include <QDir>
#include <dlfcn.h>

namespace vossik {

// RTLD_NOW makes unresolved functions fail here, not at their first call.
CoreLibrary::CoreLibrary(const QString& path)
    : m_handle(dlopen(path.toLocal8Bit().constData(), RTLD_NOW | RTLD_LOCAL)) {
    if (!m_handle)
        throw SystemError(QString::fromLocal8Bit(dlerror()));
}

void* CoreLibrary::address(const char* name) const {
    return dlsym(m_handle, name);
}

std::shared_ptr<void> holdUnchanged(const QString&) {
    return {};
}

QStringList systemLibraryFolders() {
    return qEnvironmentVariable("LD_LIBRARY_PATH").split(QDir::listSeparator());
}

} // namespace vossik
