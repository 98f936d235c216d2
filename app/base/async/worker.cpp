#include "base/async/worker.h"

#include "base/error.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace vossik {

namespace {

class WorkerPool {
public:
    // Never destroyed: at the exit a worker may still be out.
    static WorkerPool& instance() {
        static WorkerPool& pool = *new WorkerPool;
        return pool;
    }

    void start(std::unique_ptr<WorkerJob> job) {
        const std::lock_guard lock(m_mutex);
        // No upper limit, because a worker that is stuck in a call must not hold up the others.
        if (m_idleThreads <= m_jobs.size())
            std::thread([this] { runJobs(); }).detach();
        m_jobs.push_back(std::move(job));
        ++jobsOut;
        m_jobCame.notify_one();
    }

    std::atomic<int> jobsOut = 0;

private:
    void runJobs() {
        std::unique_lock lock(m_mutex);
        for (;;) {
            ++m_idleThreads;
            const bool hasJob =
                m_jobCame.wait_for(lock, std::chrono::seconds(30), [this] { return !m_jobs.empty(); });
            --m_idleThreads;
            if (!hasJob)
                return;
            WorkerJob* const job = m_jobs.front().release();
            m_jobs.pop_front();
            lock.unlock();
            job->work();
            post([job] {
                const std::unique_ptr<WorkerJob> owned(job);
                owned->deliver();
            });
            --jobsOut;
            lock.lock();
        }
    }

    std::mutex m_mutex;
    std::condition_variable m_jobCame;
    std::deque<std::unique_ptr<WorkerJob>> m_jobs;
    std::size_t m_idleThreads = 0;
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
