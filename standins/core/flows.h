// Keeps the records of closed connections until the client has uploaded them.
#pragma once

#include "support.h"
#include <deque>
#include <mutex>

namespace standin {

class FlowLog {
public:
    void add(const Json& record);

    // Both give JSON texts, oldest first.
    std::string recent(size_t limit) const;
    std::string pending(size_t limit) const;
    // Gives the number of records named; one that is gone already counts too.
    int acknowledge(const Json& keys);

private:
    struct Flow {
        std::string id;
        std::string text;
        bool acknowledged = false;
    };
    static constexpr size_t capacity = 4096;

    mutable std::mutex m_mutex;
    std::deque<Flow> m_flows;
    int64_t m_dropped = 0;
};

} // namespace standin
