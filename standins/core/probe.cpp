#include "probe.h"
#include "outbound_form.h"

namespace standin {

struct Prober::Attempt {
    Loop loop;
    Dialler dialler{loop};
    asio::steady_timer limit{*loop};
    std::string node;
    std::chrono::milliseconds time;
    std::optional<Upstream> upstream;
};

namespace {
Json failed(const char* stage, const std::string& error) {
    return {{"ok", false},
            {"failure_kind", "transport_failed"},
            {"degraded", false},
            {"error", error},
            {"failure_stage", stage}};
}
} // namespace

Async<Json> Prober::run(std::shared_ptr<Attempt> attempt) {
    Target target;
    try {
        const Json node = decode(attempt->node);
        checkOutbound(node);
        target = serverOf(node).value();
    } catch (const Failure& failure) {
        co_return failed("build", failure.what());
    }
    attempt->limit.expires_after(attempt->time);
    attempt->limit.async_wait([attempt](const error_code& cancelled) {
        if (!cancelled) {
            attempt->dialler.cancel();
        }
    });
    // Once with the look-up of the name, once without.
    std::vector<int64_t> times;
    std::string error;
    bool isReached = false;
    try {
        for (int i = 0; i < 2; ++i) {
            const auto started = Clock::now();
            co_await attempt->dialler.connect(target, attempt->upstream);
            isReached = true;
            if (const auto node = standInNode(target); node && !attempt->upstream) {
                co_await attempt->dialler.greet(*node);
            }
            target.host = attempt->upstream
                              ? target.host
                              : attempt->dialler.socket().remote_endpoint().address().to_string();
            const auto taken = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - started);
            times.push_back(taken.count());
        }
    } catch (const std::exception& failure) {
        error = failure.what();
    }
    attempt->limit.cancel();
    attempt->dialler.cancel();
    if (times.empty()) {
        co_return failed(isReached ? "timeout" : "dial", error);
    }
    Json result = {{"ok", true},
                   {"returned_ms", times.back()},
                   {"cold_ms", times.front()},
                   {"target", target.host + ":" + std::to_string(target.port)},
                   {"target_label", "node"},
                   {"used_fallback_target", false},
                   {"used_cold_fallback", times.size() < 2}};
    if (times.size() == 2) {
        result["warm_ms"] = times.back();
    }
    co_return result;
}

Prober::Pending Prober::begin(const std::string& node, std::chrono::milliseconds limit,
                              std::optional<Upstream> upstream) {
    const auto attempt = std::make_shared<Attempt>(m_loop);
    attempt->node = node;
    attempt->time = limit;
    attempt->upstream = std::move(upstream);
    return {attempt, asio::co_spawn(*m_loop, run(attempt), asio::use_future).share()};
}

Json Prober::probe(const std::string& node, std::chrono::milliseconds limit,
                   std::optional<Upstream> upstream) {
    return begin(node, limit, std::move(upstream)).result.get();
}

int64_t Prober::start(const std::string& node, std::chrono::milliseconds limit,
                      std::optional<Upstream> upstream) {
    Pending pending = begin(node, limit, std::move(upstream));
    const std::scoped_lock lock(m_mutex);
    m_pending.emplace(++m_lastHandle, std::move(pending));
    return m_lastHandle;
}

std::optional<Json> Prober::poll(int64_t handle) {
    const std::scoped_lock lock(m_mutex);
    const auto found = m_pending.find(handle);
    if (found == m_pending.end()) {
        throw Failure("unknown probe");
    }
    const bool ready = found->second.result.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    return ready ? std::optional(found->second.result.get()) : std::nullopt;
}

bool Prober::cancel(int64_t handle) {
    const std::scoped_lock lock(m_mutex);
    const auto found = m_pending.find(handle);
    if (found == m_pending.end()) {
        return false;
    }
    asio::post(*m_loop, [attempt = found->second.attempt] { attempt->dialler.cancel(); });
    return true;
}

void Prober::forget(int64_t handle) {
    const std::scoped_lock lock(m_mutex);
    m_pending.erase(handle);
}

} // namespace standin
