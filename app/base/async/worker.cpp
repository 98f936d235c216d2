#include "base/async/worker.h"

#include "base/error.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <list>
#include <mutex>
#include <thread>

namespace vossik {

namespace {

using Steady = std::chrono::steady_clock;

// Most of them wait for a file, a program or the network, so there are more than processors.
constexpr std::size_t mostThreads = 32;
// A call that lasts longer may never return, and is no longer counted.
constexpr auto longestCounted = std::chrono::seconds(1);

class WorkerPool {
public:
    // Never destroyed: at the exit a worker may still be out.
    static WorkerPool& instance() {
        static WorkerPool& pool = *new WorkerPool;
        return pool;
    }

    void start(std::unique_ptr<WorkerJob> job) {
        const std::lock_guard lock(m_mutex);
        m_jobs.push_back(std::move(job));
        ++jobsOut;
        addThread();
        m_jobCame.notify_one();
        if (!haveThreadForEachJob() && !m_isWatched) {
            m_isWatched = true;
            std::thread([this] { watchStuckThreads(); }).detach();
        }
    }

    std::atomic<int> jobsOut = 0;

private:
    bool haveThreadForEachJob() const { return m_startingThreads + m_idleThreads >= m_jobs.size(); }

    bool hasRoom() const {
        const auto longAgo = Steady::now() - longestCounted;
        const auto counted = std::ranges::count_if(m_startTimes, [=](auto start) { return start > longAgo; });
        return m_startingThreads + m_idleThreads + std::size_t(counted) < mostThreads;
    }

    void addThread() {
        if (haveThreadForEachJob() || !hasRoom())
            return;
        std::thread([this] { runJobs(); }).detach();
        ++m_startingThreads;
    }

    void runJobs() {
        std::unique_lock lock(m_mutex);
        --m_startingThreads;
        do {
            ++m_idleThreads;
            const bool hasJob =
                m_jobCame.wait_for(lock, std::chrono::seconds(30), [this] { return !m_jobs.empty(); });
            --m_idleThreads;
            if (!hasJob)
                return;
            WorkerJob* const job = m_jobs.front().release();
            m_jobs.pop_front();
            const auto startTime = m_startTimes.insert(m_startTimes.end(), Steady::now());
            lock.unlock();
            job->work();
            post([job] {
                const std::unique_ptr<WorkerJob> owned(job);
                owned->deliver();
            });
            --jobsOut;
            lock.lock();
            m_startTimes.erase(startTime);
        } while (hasRoom()); // else others have taken its place meanwhile
    }

    // Runs while jobs wait for a thread.
    void watchStuckThreads() {
        std::unique_lock lock(m_mutex);
        while (!m_jobs.empty()) {
            addThread();
            lock.unlock();
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            lock.lock();
        }
        m_isWatched = false;
    }

    std::mutex m_mutex;
    std::condition_variable m_jobCame;
    std::deque<std::unique_ptr<WorkerJob>> m_jobs;
    std::list<Steady::time_point> m_startTimes; // of the jobs that run
    std::size_t m_startingThreads = 0;
    std::size_t m_idleThreads = 0;
    bool m_isWatched = false;
};

} // namespace

void startOnWorker(std::unique_ptr<WorkerJob> job) {
    isEventLoopThread(); // or the first worker to deliver a result would be taken for the event loop
    WorkerPool::instance().start(std::move(job));
}

int workersOut() {
    return WorkerPool::instance().jobsOut;
}

bool closeWorkers() {
    closeRunQueueToOtherThreads();
    return workersOut() > 0;
}

} // namespace vossik
