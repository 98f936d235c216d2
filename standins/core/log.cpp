#include "log.h"
#include "support.h"
#include <ctime>
#include <fstream>

namespace standin {

namespace {
constexpr std::uintmax_t largestFile = 8 * 1024 * 1024;

std::string timeText() {
    const int64_t now = unixMilliseconds();
    const std::time_t seconds = now / 1000;
    char text[32];
    const size_t length = std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", std::gmtime(&seconds));
    const std::string milliseconds = std::to_string(1000 + now % 1000).substr(1);
    return std::string(text, length) + "." + milliseconds + "Z";
}
} // namespace

void Log::setFolder(const std::filesystem::path& folder) {
    const std::scoped_lock lock(m_mutex);
    const std::filesystem::path path = folder / "logs" / "vlkcore.log";
    if (path == m_path) {
        return;
    }
    std::error_code ignored;
    std::filesystem::create_directories(path.parent_path(), ignored);
    m_path = path;
    append(Level::Notice, std::string("vlkcore ") + version +
                              " is a stand-in for development: it takes unsigned policy bundles, encrypts "
                              "nothing and must never be shipped");
}

void Log::setEnabled(bool on) {
    const std::scoped_lock lock(m_mutex);
    if (m_path.empty()) {
        throw Failure("runtime not initialized");
    }
    m_enabled = on;
}

void Log::setLevel(const std::string& name) {
    const std::scoped_lock lock(m_mutex);
    m_least = name == "debug"                        ? Level::Debug
              : name == "warning" || name == "error" ? Level::Warning
                                                     : Level::Info;
}

void Log::write(Level level, const std::string& text) {
    const std::scoped_lock lock(m_mutex);
    if (m_enabled && level >= m_least) {
        append(level, text);
    }
}

void Log::append(Level level, const std::string& text) {
    std::error_code missing;
    const auto size = std::filesystem::file_size(m_path, missing);
    const auto mode = !missing && size > largestFile ? std::ios::trunc : std::ios::app;
    static constexpr const char* names[] = {"debug", "info", "warning", "notice"};
    // Opened for each line, so that the folder can be cleared at any time.
    std::ofstream(m_path, mode | std::ios::binary)
        << timeText() + ' ' + names[static_cast<int>(level)] + ' ' + text + '\n';
}

} // namespace standin
