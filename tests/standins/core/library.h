// Loads a built core library and gives its functions, as the client does.
#pragma once

#include "standins/core/vlkcore.h"
#include <QTemporaryDir>
#include <fstream>
#include <nlohmann/json.hpp>
#include <stdexcept>
#include <thread>
#ifdef _WIN32
#include <windows.h>
#else
#include <dlfcn.h>
#endif

using PlainJson = nlohmann::json;

// library.VLK(begin)(text) calls vlk_begin of that library.
#define VLK(name) function<decltype(::vlk_##name)>("vlk_" #name)

class Library {
public:
    explicit Library(const char* file) {
#ifdef _WIN32
        m_handle = reinterpret_cast<void*>(LoadLibraryA(file));
#else
        m_handle = dlopen(file, RTLD_NOW | RTLD_LOCAL);
#endif
        if (!m_handle)
            throw std::runtime_error(std::string("can't load ") + file);
    }

    bool has(const char* name) const { return find(name) != nullptr; }

    template <class Signature>
    Signature* function(const char* name) const {
        return reinterpret_cast<Signature*>(find(name));
    }

    // Takes over a text result.
    std::string text(char* result) const {
        const std::string copy = result ? result : "";
        VLK(frs)(result);
        return copy;
    }
    PlainJson json(char* result) const { return PlainJson::parse(text(result), nullptr, false); }
    std::string lastError() const { return text(VLK(last_error)()); }

private:
    void* find(const char* name) const {
#ifdef _WIN32
        return reinterpret_cast<void*>(GetProcAddress(static_cast<HMODULE>(m_handle), name));
#else
        return dlsym(m_handle, name);
#endif
    }
    void* m_handle;
};

// False when it does not come to hold in three minutes, however busy the machine is.
template <class Condition>
bool soon(Condition condition) {
    for (int i = 0; i < 18'000 && !condition(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return condition();
}

// An outbound as the client makes it.
inline PlainJson nodeAt(int port, const PlainJson& more = PlainJson::object()) {
    const PlainJson user = {{"i", "5f0c7f1e-3a52-4c0b-9d2e-0a4b7c9d1e2f"}, {"en", "none"}};
    PlainJson node = {
        {"c", "a2"}, {"s", {{"vn", {{{"a", "127.0.0.1"}, {"p", port}, {"us", {user}}}}}}}, {"t", "p0"}};
    node.update(more);
    return node;
}

// A library with a data folder of its own, whose engine is stopped at the end.
class Core : public Library {
public:
    explicit Core(const char* file = VLKCORE_full)
        : Library(file) {
        if (VLK(setup)(folder().c_str()) != 0)
            throw std::runtime_error(lastError());
    }
    ~Core() {
        control(PlainJson::object());
        VLK(end)();
        if (has("vlk_cored_stop"))
            VLK(cored_stop)();
    }

    std::string folder() const { return m_folder.path().toStdString(); }
    void control(const PlainJson& script) const {
        const std::string file = folder() + "/standin-control.json";
        std::ofstream(file + ".new") << script;
        std::filesystem::rename(file + ".new", file);
    }

    // Starts the engine on free ports and gives them by the inbounds' tags.
    std::map<std::string, int> begin(const PlainJson& changes = PlainJson::object()) const {
        PlainJson configuration = {
            {"L", {{"lv", "info"}}},
            {"I",
             {{{"t", "b1"},
               {"p", 0},
               {"l", "127.0.0.1"},
               {"c", "mixed"},
               {"s", {{"au", "noauth"}, {"u", true}}}},
              {{"t", "b2"}, {"p", 0}, {"l", "127.0.0.1"}, {"c", "b2"}, {"s", PlainJson::object()}}}},
            {"O",
             {nodeAt(443), {{"c", "b3"}, {"t", "d0"}, {"s", {{"ds", "ui"}}}}, {{"c", "b4"}, {"t", "x0"}}}},
            {"R", {{"ds", "as"}, {"rl", PlainJson::array()}}},
            {"observability", {{"connection_session_id", "session-0"}}}};
        configuration.merge_patch(changes);
        if (VLK(begin)(configuration.dump().c_str()) != 0)
            throw std::runtime_error(lastError());
        std::map<std::string, int> ports;
        const PlainJson capabilities = json(VLK(capabilities)());
        for (const PlainJson& listener : capabilities["inbound_family"]["active_listeners"])
            ports[listener["tag"]] = listener["port"];
        return ports;
    }

private:
    QTemporaryDir m_folder;
};
