// Plays the native TUN for the client: it keeps the state and the bypass list, and touches no adapter or
// route.
#pragma once

#include "support.h"
#include <functional>
#include <map>
#include <mutex>

namespace standin {

class Tun {
public:
    void start(const std::string& bypass);
    void stop();
    // Takes the whole new list, or what is to "add" and to "remove".
    void updateBypass(const std::string& bypass);
    Json status() const;

    int64_t startTask(const std::string& bypass);
    // Throws the failure of a task that failed.
    int taskStatus(int64_t task) const;
    void forgetTask(int64_t task);

    // Blocks until the generation, which grows with every fault, differs from the last one seen.
    static uint64_t waitForFault(uint64_t last, std::chrono::milliseconds limit,
                                 const std::function<uint64_t()>& faults);

private:
    mutable std::mutex m_mutex;
    bool m_running = false;
    Json m_bypass = Json::array();
    std::map<int64_t, std::string> m_tasks; // with the error of those that failed
    int64_t m_lastTask = 0;
};

} // namespace standin
