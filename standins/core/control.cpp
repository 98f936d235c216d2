#include "control.h"
#include <cstdlib>
#include <fstream>
#include <sstream>

namespace standin {

namespace {
std::filesystem::path namedFile() {
    const char* name = std::getenv("VLK_STANDIN_CONTROL");
    return name ? std::filesystem::path(name) : std::filesystem::path();
}
} // namespace

Control::Control(const char* builtIn)
    : m_builtIn(builtIn)
    , m_named(namedFile())
    , m_file(m_named) {}

void Control::setFolder(const std::filesystem::path& folder) {
    const std::scoped_lock lock(m_mutex);
    if (m_named.empty()) {
        m_file = folder / "standin-control.json";
        m_readTime.reset();
    }
}

void Control::refresh() {
    // Two changes within a moment may have the same time.
    std::error_code missing;
    const auto time = std::filesystem::last_write_time(m_file, missing);
    const bool hasRested =
        !missing && std::filesystem::file_time_type::clock::now() - time > std::chrono::seconds(1);
    if (hasRested && time == m_readTime) {
        return;
    }
    m_readTime = hasRested ? std::optional(time) : std::nullopt;
    std::string text = m_builtIn;
    if (std::ifstream file(m_file, std::ios::binary); !m_file.empty() && file) {
        std::ostringstream content;
        content << file.rdbuf();
        text = content.str();
    }
    if (text == m_text) {
        return;
    }
    // A file that is just being written does not parse yet: the last one holds until it does.
    Json document = Json::parse(text, nullptr, false);
    if (document.is_object()) {
        m_text = text;
        m_document = std::move(document);
        m_taken.clear();
    }
}

Json Control::setting(const char* key) {
    const std::scoped_lock lock(m_mutex);
    refresh();
    return m_document.value(key, Json());
}

Json Control::scriptOf(const std::string& function) {
    refresh();
    const Json calls = m_document.value("calls", Json());
    return calls.is_object() ? calls.value(function, Json()) : Json();
}

bool Control::isHeld(const std::string& function) {
    const std::scoped_lock lock(m_mutex);
    const Json script = scriptOf(function);
    return script.is_object() && script.value("held", false);
}

Control::Step Control::next(const std::string& function) {
    const std::scoped_lock lock(m_mutex);
    Step step;
    const Json script = scriptOf(function);
    if (!script.is_object()) {
        return step;
    }
    step.delay = std::chrono::milliseconds(numberOf(script, "delay_ms"));
    step.error = textOf(script, "error");
    step.end = textOf(script, "end");
    step.result = script.value("result", Json());
    if (const Json results = script.value("results", Json()); results.is_array() && !results.empty()) {
        size_t& taken = m_taken[function];
        step.result = results[std::min(taken, results.size() - 1)];
        ++taken;
    }
    return step;
}

} // namespace standin
