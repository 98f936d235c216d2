// The core's text log, <data folder>/logs/vlkcore.log, which the client tails.
#pragma once

#include <filesystem>
#include <mutex>
#include <string>

namespace standin {

class Log {
public:
    enum class Level { Debug, Info, Warning, Notice };

    // Writes the first line, which says what this library is, whether the log is on or not.
    void setFolder(const std::filesystem::path& folder);
    void setEnabled(bool on);
    void setLevel(const std::string& name);
    void write(Level level, const std::string& text);

private:
    void append(Level level, const std::string& text);

    std::mutex m_mutex;
    std::filesystem::path m_path;
    bool m_enabled = false;
    Level m_least = Level::Info;
};

} // namespace standin
