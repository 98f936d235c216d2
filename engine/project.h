// Tells the engine which application to run: where it lies and what it is started with.
#pragma once

#include <string>
#include <vector>

namespace vossik {

struct EngineProject {
    // A relative folder is looked for beside the program, never in the working folder.
    explicit EngineProject(const std::wstring& folder);

    std::wstring assetPath;
    std::wstring icuDataPath;
    std::wstring applicationLibraryPath;
    std::string entryPoint;
    std::vector<std::string> entryArguments;
};

} // namespace vossik
