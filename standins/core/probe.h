// Measures how long a node's server takes to accept a TCP connection, whatever protocol it speaks.
#pragma once

#include "dialler.h"
#include <future>
#include <map>
#include <mutex>

namespace standin {

class Prober {
public:
    explicit Prober(const Loop& loop)
        : m_loop(loop) {}

    // Blocks until the answer is known, at most for the time given.
    Json probe(const std::string& node, std::chrono::milliseconds limit, std::optional<Upstream> upstream);

    int64_t start(const std::string& node, std::chrono::milliseconds limit, std::optional<Upstream> upstream);
    std::optional<Json> poll(int64_t handle);
    bool cancel(int64_t handle);
    void forget(int64_t handle);

private:
    struct Attempt;
    struct Pending {
        std::shared_ptr<Attempt> attempt;
        std::shared_future<Json> result;
    };
    Pending begin(const std::string& node, std::chrono::milliseconds limit, std::optional<Upstream> upstream);
    static Async<Json> run(std::shared_ptr<Attempt> attempt);

    const Loop m_loop;
    std::mutex m_mutex;
    std::map<int64_t, Pending> m_pending;
    int64_t m_lastHandle = 0;
};

} // namespace standin
