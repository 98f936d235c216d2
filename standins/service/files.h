// Small files that hold what must outlive the service.
#pragma once

#include <filesystem>
#include <string>

namespace standin {

// Empty when there is no such file.
std::string contentOf(const std::filesystem::path& path);
// The old content or the new one is there, whenever the process ends. Only the owner may read the file.
void writeFile(const std::filesystem::path& path, const std::string& content);

} // namespace standin
