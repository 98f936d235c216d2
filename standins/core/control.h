// Scripts faults for tests from one JSON file, which is read afresh at every call.
#pragma once

#include "support.h"
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>

namespace standin {

class Control {
public:
    // What the file says about one call of one function.
    struct Step {
        std::chrono::milliseconds delay{0};
        Json result; // answers in the function's place; null lets it run
        std::string error;
        std::string end; // "before" or "after": the process ends there
    };

    // The built-in text holds as long as there is no file.
    explicit Control(const char* builtIn);

    void setFolder(const std::filesystem::path& folder);
    Json setting(const char* key);
    Step next(const std::string& function);
    bool isHeld(const std::string& function); // its calls stay where they are

private:
    void refresh();
    Json scriptOf(const std::string& function);

    std::mutex m_mutex;
    const std::string m_builtIn;
    const std::filesystem::path m_named;
    std::filesystem::path m_file;
    std::optional<std::filesystem::file_time_type>
        m_readTime; // that of the file as last read, once it rested
    std::string m_text;
    Json m_document = Json::object();
    std::map<std::string, size_t> m_taken;
};

} // namespace standin
