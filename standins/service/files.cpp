#include "files.h"
#include "support.h"
#include <fstream>
#include <sstream>

namespace standin {

std::string contentOf(const std::filesystem::path& path) {
    std::ostringstream content;
    if (std::ifstream file(path, std::ios::binary); file) {
        content << file.rdbuf();
    }
    return content.str();
}

void writeFile(const std::filesystem::path& path, const std::string& content) {
    std::filesystem::path next = path;
    next += ".new";
    {
        std::ofstream file(next, std::ios::binary | std::ios::trunc);
        std::error_code ignored;
        std::filesystem::permissions(
            next, std::filesystem::perms::owner_read | std::filesystem::perms::owner_write, ignored);
        file << content;
        if (!file.flush()) {
            throw Failure("cannot write " + path.string());
        }
    }
    std::filesystem::rename(next, path);
}

} // namespace standin
