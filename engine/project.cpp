#include "engine/project.h"

#include "base/asset_folder.h"

#include <filesystem>
#ifdef _WIN32
#include <windows.h>
#endif

namespace vossik {

static std::filesystem::path programFolder() {
#ifdef _WIN32
    std::wstring path(32768, L'\0');
    path.resize(GetModuleFileNameW(nullptr, path.data(), DWORD(path.size())));
    return std::filesystem::path(path).parent_path();
#else
    return std::filesystem::read_symlink("/proc/self/exe").parent_path();
#endif
}

EngineProject::EngineProject(const std::wstring& folder) {
    const std::filesystem::path root = programFolder() / folder;
    assetPath = (root / assetFolderName).wstring();
    icuDataPath = (root / "icudtl.dat").wstring();
    applicationLibraryPath = (root / "app.so").wstring();
    entryPoint = "vossikMain";
}

} // namespace vossik
