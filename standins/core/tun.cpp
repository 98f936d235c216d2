#include "tun.h"
#include "dialler.h"
#include <algorithm>
#include <thread>

namespace standin {

namespace {
Json readBypass(const Json& list) {
    if (!list.is_array()) {
        throw Failure("the bypass list is no list", -2);
    }
    for (const Json& entry : list) {
        const auto address = entry.is_string() ? parseAddress(entry) : std::nullopt;
        if (!address || !address->is_v4()) {
            throw Failure("the bypass list holds " + encode(entry) + ", which is no IPv4 address", -2);
        }
    }
    return list;
}
} // namespace

void Tun::start(const std::string& bypass) {
    Json list = readBypass(decode(bypass));
    const std::scoped_lock lock(m_mutex);
    m_bypass = std::move(list);
    m_running = true;
}

void Tun::stop() {
    const std::scoped_lock lock(m_mutex);
    m_running = false;
    m_bypass = Json::array();
}

void Tun::updateBypass(const std::string& bypass) {
    const Json update = decode(bypass);
    const std::scoped_lock lock(m_mutex);
    if (!m_running) {
        throw Failure("the native TUN is not running");
    }
    if (!update.is_object()) {
        m_bypass = readBypass(update);
        return;
    }
    const Json removed = readBypass(update.value("remove", Json()));
    Json list = readBypass(update.value("add", Json()));
    for (const Json& address : m_bypass) {
        if (std::ranges::find(removed, address) == removed.end()) {
            list.push_back(address);
        }
    }
    m_bypass = std::move(list);
}

Json Tun::status() const {
    const std::scoped_lock lock(m_mutex);
    return {{"schema_version", 1}, {"state", m_running ? "running" : "inactive"}, {"bypass", m_bypass}};
}

int64_t Tun::startTask(const std::string& bypass) {
    std::string error;
    try {
        start(bypass);
    } catch (const Failure& failure) {
        error = failure.what();
    }
    const std::scoped_lock lock(m_mutex);
    m_tasks[++m_lastTask] = error;
    return m_lastTask;
}

int Tun::taskStatus(int64_t task) const {
    const std::scoped_lock lock(m_mutex);
    const auto found = m_tasks.find(task);
    if (found == m_tasks.end()) {
        return -2;
    }
    if (!found->second.empty()) {
        throw Failure(found->second);
    }
    return 1;
}

void Tun::forgetTask(int64_t task) {
    const std::scoped_lock lock(m_mutex);
    m_tasks.erase(task);
}

uint64_t Tun::waitForFault(uint64_t last, std::chrono::milliseconds limit,
                           const std::function<uint64_t()>& faults) {
    const auto end = Clock::now() + limit;
    for (;;) {
        const uint64_t generation = 1 + faults();
        const auto left = end - Clock::now();
        if (generation != last || left <= left.zero()) {
            return generation;
        }
        std::this_thread::sleep_for(std::min<Clock::duration>(left, std::chrono::milliseconds(50)));
    }
}

} // namespace standin
