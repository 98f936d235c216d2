#include "core_bridge/health_wait_worker.h"

#include "base/async/worker.h"
#include "core_bridge/core_library.h"

namespace vossik {

Task<> runHealthWaitWorker(QString libraryPath, std::stop_token stop, std::function<void()> fault) {
    return onWorker([libraryPath, stop, fault] {
        const auto wait = CoreLibrary(libraryPath)
                              .get<std::uint64_t(std::uint64_t, std::uint32_t)>({"vlk_tun_health_wait"});
        std::uint64_t generation = wait(0, 0);
        while (!stop.stop_requested()) {
            const std::uint64_t next = wait(generation, 5000);
            if (next == generation)
                continue;
            generation = next;
            post([stop, fault] {
                if (!stop.stop_requested())
                    fault();
            });
        }
    });
}

} // namespace vossik
